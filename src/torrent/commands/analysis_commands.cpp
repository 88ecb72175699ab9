#include "base/text.h"
#include "net/on_pool.h"
#include "src/commands/registry/record_argument.h"
#include "src/torrent/analysis/skip_search.h"
#include "src/torrent/analysis/track_probe.h"
#include "src/torrent/commands/torrent_commands.h"

namespace qv::torrent {
namespace {

net::Task<Result<Json>> find_skip(std::shared_ptr<SkipSearch> search, std::string kind, Json file,
                                  Json others, double duration, bool ahead) {
    SkipRequest request{.duration = duration, .ahead = ahead};
    QV_CO_TRY(request.file, commands::read_record<FileRef>(file, "file"));
    QV_CO_TRY(request.others, commands::read_record<std::vector<FileRef>>(others, "others"));
    if (!is_one_of(kind, "intro", "credits")) co_return fail("no search " + kind, ErrorKind::invalid_input);
    if (kind == "credits") request.sound = media::SoundWindow::ending;
    QV_CO_TRY(const auto found, co_await search->find(request));
    co_return media::serialize_time_range(found);
}

}  // namespace

void add_analysis_commands(commands::Commands& commands, const std::shared_ptr<TorrentModuleState>& module,
                           std::shared_ptr<media::MediaServices> media) {
    commands.implement("torrents", "torrentProbe", [module](std::string url) {
        return net::on_pool(probe_stream_tracks, std::move(url), module->stream_port());
    });
    commands.implement("torrents", "torrentSkipFind",
                       [search = std::make_shared<SkipSearch>(module->torrents(), std::move(media))](
                           std::string kind, Json file, Json others, double duration, bool ahead) {
                           return find_skip(search, std::move(kind), std::move(file), std::move(others),
                                            duration, ahead);
                       });
}

}  // namespace qv::torrent
