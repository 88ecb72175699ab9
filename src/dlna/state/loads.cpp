#include "src/dlna/state/loads.h"

#include <algorithm>

#include "base/numbers.h"
#include "net/on_pool.h"
#include "src/dlna/renderer/media_types.h"
#include "src/dlna/state/captions.h"
#include "src/media/disk_wait.h"

namespace qv::dlna {

using net::Task;
using State = std::shared_ptr<DlnaState>;

namespace {

constexpr double min_conversion_seconds = 1;

struct Load {
    SharedSession session;
    MediaResource media;
    std::optional<std::string> subtitle;
    std::string film;  // its file, if it is one
};

struct OpenedFile {
    cast::ServedItem item;
    std::uint64_t size = 0;
};

Result<OpenedFile> open_file(const State& state, const std::string& path, bool hidden) {
    QV_TRY(auto item, cast::file_item(*state->casting->cache, cast::local_file(path), hidden));
    QV_TRY(const auto info, std::get<cast::ServedFile>(item.source).file->info());
    return OpenedFile{std::move(item), info.size};
}

Task<Result<>> caption_and_load(State state, DlnaTicket ticket, Load load) {
    load.media.captions_url =
        co_await prepare_dlna_captions(state->casting, ticket, load.subtitle, load.film, load.media.url);
    QV_CO_TRY(ticket.check());
    QV_CO_TRY(const SharedSession session, state->current_dlna_renderer());
    if (session->renderer.control_url() != load.session->renderer.control_url()) {
        co_return fail("the renderer changed during the load");
    }
    co_return co_await load_on_renderer(session, ticket, std::move(load.media));
}

Task<Result<>> serve_and_load(State state, DlnaTicket ticket, cast::ServedItem item, Load load) {
    const auto device = IpAddress::parse(load.session->device.get().ip);
    if (!device) co_return fail("bad device address");
    item.content_type = load.media.mime;
    cast::MediaServer& server = state->casting->server;
    const cast::ConversionWatch conversion(item);
    QV_CO_TRY(conversion.check(*state->casting));
    QV_CO_TRY(const auto served, server.serve_to_device(ticket, *device, std::move(item)));
    QV_CO_TRY(conversion.check(*state->casting));
    load.media.url = served.url;
    const auto loaded = co_await caption_and_load(state, ticket, std::move(load));
    if (!loaded && !state->current_dlna_renderer()) server.stop_serving_if_current(served.id);
    co_return loaded;
}

}  // namespace

Task<Result<>> load_url(State state, DlnaTicket ticket, Args args) {
    QV_CO_TRY(const auto turn, co_await ticket.wait_for_turn());
    Load load{.subtitle = args.subtitle};
    QV_CO_TRY(load.session, state->current_dlna_renderer());
    load.media = {
        .url = args.url,
        .mime = choose_dlna_mime(load.session->device.get().mimes, url_extension(args.url), args.mime),
        .title = args.title,
        .size = to_integer<std::uint64_t>(args.size.value_or(0)),
        .duration = std::max(0.0, args.duration)};
    state->casting->server.set_announced_type(args.url, load.media.mime);
    co_return co_await caption_and_load(state, ticket, std::move(load));
}

Task<Result<>> load_file(State state, DlnaTicket ticket, std::string path,
                         std::optional<std::string> subtitle, cast::LoadOptions options) {
    auto opening = net::on_pool(open_file, state, path, options.hidden);
    auto is_wanted = [ticket] { return ticket.check(); };
    QV_CO_TRY(OpenedFile file, co_await media::answer_in_time(std::move(opening), std::move(is_wanted)));
    QV_CO_TRY(const auto turn, co_await ticket.wait_for_turn());
    Load load{.subtitle = std::move(subtitle), .film = path};
    QV_CO_TRY(load.session, state->current_dlna_renderer());
    load.media.mime = choose_dlna_mime(load.session->device.get().mimes, path_extension(file.item.file_name),
                                       file.item.content_type);
    load.media.size = file.size;
    if (!options.hidden) load.media.title = options.title;
    co_return co_await serve_and_load(state, ticket, std::move(file.item), std::move(load));
}

Task<Result<std::string>> load_conversion(State state, DlnaTicket ticket, cast::LoadOptions options) {
    Load load;
    QV_CO_TRY(load.session, state->current_dlna_renderer());
    const auto conversion = state->casting->conversions.current();
    if (!conversion) co_return fail("no conversion");
    const cast::ConversionStatus& status = conversion->status;
    if (status.target != cast::ConvertTarget::ts) co_return fail("not a conversion for this transport");
    QV_CO_TRY(const auto turn, co_await ticket.wait_for_turn());

    const std::string mime = choose_conversion_mime(load.session->device.get().mimes);
    load.media = {.mime = mime,
                  .duration = std::max(min_conversion_seconds, status.duration - status.start),
                  .converted = true};
    if (!options.hidden) load.media.title = options.title;
    QV_CO_TRY(
        co_await serve_and_load(state, ticket, cast::conversion_item(*conversion, mime), std::move(load)));
    co_return mime;
}

}  // namespace qv::dlna
