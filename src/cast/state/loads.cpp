#include "src/cast/state/loads.h"

#include "net/on_pool.h"
#include "src/media/disk_wait.h"

namespace qv::cast {

using net::Task;

namespace {

Result<ServedItem> open_item(const std::shared_ptr<CastCache>& cache, const std::string& path,
                             bool is_playlist, bool hidden) {
    return is_playlist ? package_item(*cache, local_file(path)) : file_item(*cache, local_file(path), hidden);
}

Task<Result<>> serve_and_load(std::shared_ptr<CastState> state, LoadTicket ticket, ServedItem item,
                              std::optional<std::string> segment_format, LoadOptions options) {
    const auto session = state->receiver.session();
    if (!session) co_return fail(session.error());
    const auto device = IpAddress::parse(session->device.ip);
    if (!device) co_return fail("bad device ip");
    QV_CO_TRY(const auto turn, co_await ticket.wait_for_turn());
    const ConversionWatch conversion(item);
    QV_CO_TRY(conversion.check(*state));

    Load load{.segment_format = std::move(segment_format),
              .content_type = item.content_type,
              .position = options.position};
    if (!options.hidden) load.title = std::move(options.title);
    QV_CO_TRY(const ServedAddress served, state->server.serve_to_device(ticket, *device, std::move(item)));
    // A stop or a newer load may come from another thread at any moment.
    QV_CO_TRY(conversion.check(*state));
    if (const auto now = state->receiver.session(); !now || now->commands != session->commands) {
        state->server.stop_serving_if_current(served.id);
        co_return fail("session ended");
    }
    QV_CO_TRY(ticket.check());
    load.url = served.url;
    QV_CO_TRY(session->load(std::move(load)));
    co_return conversion.check(*state);
}

}  // namespace

ConversionWatch::ConversionWatch(const ServedItem& item) {
    if (const auto* conversion = std::get_if<ServedConversion>(&item.source)) job_ = conversion->job;
}

Result<> ConversionWatch::check(CastState& state) const {
    if (!job_) return {};
    const auto running = state.conversions.current();
    if (!running || running->job != job_ || job_->progress().failure == "canceled") return fail("canceled");
    return {};
}

Task<Result<>> load_file_on_receiver(std::shared_ptr<CastState> state, LoadTicket ticket, std::string path,
                                     std::optional<std::string> segment_format, LoadOptions options) {
    auto opening = net::on_pool(open_item, state->cache, path, segment_format.has_value(), options.hidden);
    auto is_wanted = [ticket] { return ticket.check(); };
    QV_CO_TRY(ServedItem item, co_await media::answer_in_time(std::move(opening), std::move(is_wanted)));
    QV_CO_TRY(ticket.check());
    co_return co_await serve_and_load(state, ticket, std::move(item), std::move(segment_format),
                                      std::move(options));
}

Task<Result<>> load_conversion_on_receiver(std::shared_ptr<CastState> state, LoadTicket ticket,
                                           LoadOptions options) {
    const auto conversion = state->conversions.current();
    if (!conversion) co_return fail("no conversion");
    if (conversion->status.target != ConvertTarget::hls)
        co_return fail("not a conversion for this transport");
    ServedItem item = conversion_item(*conversion, std::string(hls_content_type));
    co_return co_await serve_and_load(state, ticket, std::move(item), "ts", std::move(options));
}

Task<Result<std::string>> serve_without_loading(std::shared_ptr<CastState> state, LoadTicket ticket,
                                                IpAddress device, ServedItem item) {
    QV_CO_TRY(const auto turn, co_await ticket.wait_for_turn());
    QV_CO_TRY(ServedAddress served, state->server.serve_to_device(ticket, device, std::move(item)));
    co_return std::move(served.url);
}

}  // namespace qv::cast
