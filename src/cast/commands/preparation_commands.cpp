#include <utility>

#include "base/numbers.h"
#include "net/on_pool.h"
#include "src/cast/commands/cast_commands.h"
#include "src/cast/state/cast_state.h"
#include "src/media/media_source.h"

namespace qv::cast {

namespace fs = std::filesystem;
using media::PrepareTicket;
using State = std::shared_ptr<CastState>;

namespace {

Json path_answer(const std::optional<fs::path>& path) {
    return path ? Json(media::source_of_file(*path)) : Json();
}

// Does a preparation with the interface's record of what it needs.
template <class Args, auto work>
Result<Json> prepare(const State& state, PrepareTicket ticket, const Json& record) {
    QV_TRY(auto args, with_context(from_json<Args>(record), "prepare"));
    QV_TRY(const auto made, (state->preparations.*work)(std::move(args), ticket));
    return path_answer(made);
}

Result<Json> prepare_airplay_hls(const State& state, PrepareTicket ticket, const std::string& path,
                                 const Json& record, double duration) {
    QV_TRY(const auto plan, with_context(from_json<HlsPlan>(record), "plan"));
    QV_TRY(const auto made, state->preparations.segment_hls_for_airplay(path, plan, duration, ticket));
    return path_answer(made);
}

// Tickets are taken, and canceled, in the calls: a cancel ends what was asked for before it, and nothing
// later.
void add_prepare_commands(commands::Commands& commands, const State& state) {
    for (const auto& [name, preparation] :
         {std::pair{"castPrepare", &prepare<PrepareArgs, &Preparations::prepare_copy>},
          {"castPrepareTracks", &prepare<TracksArgs, &Preparations::prepare_tracks>},
          {"castHlsPrepare", &prepare<PrepareArgs, &Preparations::segment_hls_for_cast>}}) {
        commands.implement_in_call_order("cast", name, [state, work = preparation](Json args) {
            return net::on_pool(work, state, state->preparations.slot.take_ticket(), std::move(args));
        });
    }
    commands.implement_in_call_order(
        "cast", "airplayHlsPrepare", [state](std::string path, Json plan, double duration) {
            return net::on_pool(prepare_airplay_hls, state, state->preparations.slot.take_ticket(),
                                std::move(path), std::move(plan), duration);
        });
    commands.implement_in_two_steps("cast", "castPrepareCancel", [state] {
        return [child = state->preparations.slot.end_prepare_child()] {
            if (child) child->wait_before(media::killed_ffmpeg_timeout);
            return Json();
        };
    });
    commands.implement(
        "cast", "castPrepareCached",
        [state](std::string path, double audio_index, bool transcode_audio, const Json& sound) {
            return path_answer(state->preparations.find_prepared_copy(
                {.path = std::move(path),
                 .audio_index = to_integer<std::int64_t>(audio_index),
                 .transcode_audio = transcode_audio,
                 .sound = from_json<std::optional<SoundOut>>(sound).value_or(std::nullopt)}));
        });
}

net::Task<Result<ConversionStatus>> start_conversion(const State& state, const Json& record) {
    auto args = with_context(from_json<ConvertArgs>(record), "convert");
    // A request that cannot be read leaves the running conversion alone.
    Conversions::Turn turn = args ? state->conversions.supersede() : Conversions::Turn();
    return net::on_pool(
        [state, args = std::move(args), turn = std::move(turn)]() mutable -> Result<ConversionStatus> {
            if (!args) return fail(args.error());
            return state->conversions.run_conversion_job(*args, std::move(turn));
        });
}

void add_conversion_commands(commands::Commands& commands, const State& state) {
    commands.implement("cast", "castConvertEncoder", [state] {
        return net::on_pool([state] { return state->conversions.probe_encoder(); });
    });
    commands.implement_in_call_order("cast", "castConvertStart",
                                     [state](const Json& args) { return start_conversion(state, args); });
    commands.implement("cast", "castConvertStatus", [state] {
        const auto conversion = state->conversions.current();
        const auto progress = conversion ? conversion->job->progress() : media::JobProgress();
        JsonObject status{{"info", conversion ? to_json(conversion->status) : Json()},
                          {"speed", progress.speed},
                          {"running", progress.running}};
        if (const auto& error = progress.failure ? progress.failure : progress.shortfall)
            status.set("error", *error);
        return status;
    });
    commands.implement_in_two_steps("cast", "castConvertStop", [state] {
        return [turn = state->conversions.supersede()]() mutable {
            turn.clean_up();
            return Json();
        };
    });
}

void add_cache_commands(commands::Commands& commands, const std::shared_ptr<CastCache>& cache) {
    commands.implement("cast", "castForgetPrepared",
                       [cache](const std::string& path) { return cache->forget_prepared(local_file(path)); });
    commands.implement("cast", "castCacheSize", [cache] { return cache->size(); });
    commands.implement("cast", "castClearCache", [cache] { return cache->clear(); });
}

}  // namespace

void add_preparation_commands(commands::Commands& commands, const State& state) {
    state->preparations.slot.set_progress_sink(
        [](double fraction) { host::emit_module_event("cast", "prepare", fraction); });
    add_prepare_commands(commands, state);
    add_conversion_commands(commands, state);
    add_cache_commands(commands, state->cache);
}

}  // namespace qv::cast
