#include <utility>

#include "net/on_pool.h"
#include "src/cast/commands/cast_commands.h"
#include "src/cast/commands/status_answer.h"
#include "src/cast/state/cast_state.h"

namespace qv::cast {

using Answer = net::Task<Result<Json>>;
using Text = const std::string&;

namespace {

// Where the system's picker of receivers would open.
struct Anchor {
    double x = 0;
    double y = 0;
    double w = 0;
    double h = 0;

    static constexpr bool json_or_array = true;
    static constexpr JsonField json[] = {json_field<&Anchor::x>("x"), json_field<&Anchor::y>("y"),
                                         json_field<&Anchor::w>("w"), json_field<&Anchor::h>("h")};
};

Answer answer(Result<Json> result) { co_return result; }

Result<Json> refusal() { return fail("AirPlay is macOS only"); }

Result<Json> refusal_at(const Json& anchor) {
    QV_TRY(from_json<Anchor>(anchor));
    return refusal();
}

Result<Json> open_airplay(const std::shared_ptr<CastCache>& cache, const Json& anchor) {
    cache->report_undeleted_prepared_copies();
    return anchor.is_null() ? refusal() : refusal_at(anchor);
}

Json idle_status() {
    Json status = to_json(StatusAnswer());
    status.object().append("peer", Json());
    status.object().append("model", Json());
    return status;
}

}  // namespace

void add_airplay_commands(commands::Commands& commands, const std::shared_ptr<CastState>& state) {
    commands.implement("cast", "airplayDetect", [](bool) { return answer(Json()); });
    commands.implement("cast", "airplayRoutes", [] { return answer(Json(false)); });
    commands.implement("cast", "airplayStatus", [] { return answer(idle_status()); });
    commands.implement("cast", "airplayDisconnect", [] { return answer(Json(0)); });
    commands.implement("cast", "airplayReplace", [](Text, double, bool, bool) { return answer(refusal()); });
    commands.implement("cast", "airplayControl",
                       [](Text, std::optional<double>) { return answer(refusal()); });
    commands.implement("cast", "airplaySelect", [](double, double) { return answer(refusal()); });
    commands.implement("cast", "airplayProbe", [](const Json& anchor) { return answer(refusal_at(anchor)); });
    commands.implement("cast", "airplayOpen", [cache = state->cache](Text, double, bool, Json anchor) {
        return net::on_pool(open_airplay, cache, std::move(anchor));
    });
}

}  // namespace qv::cast
