#include "src/update/commands/announcement_commands.h"

namespace qv::update {

namespace {

net::Task<Result<Json>> as_json(net::Task<Result<AnnouncementView>> work) {
    QV_CO_TRY(AnnouncementView view, co_await std::move(work));
    co_return std::move(view).into_json();
}

}  // namespace

void add_announcement_commands(commands::Commands& commands, const Announcements& announcements) {
    commands.implement("catalog", "announceCached", [announcements](std::string version) {
        return as_json(announcements.read_cached_announcements(std::move(version)));
    });
    commands.implement_in_call_order("catalog", "announceFetch", [announcements](std::string version) {
        return as_json(announcements.fetch_announce_feed(std::move(version)));
    });
    commands.implement("catalog", "announceMedia", [announcements](std::string url, std::string digest) {
        return announcements.fetch_announce_media(std::move(url), std::move(digest));
    });
}

}  // namespace qv::update
