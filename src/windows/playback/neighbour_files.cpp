#include "src/windows/playback/neighbour_files.h"

#include "base/text.h"
#include "platform/interruptible.h"
#include "platform/log.h"
#include "src/media/indirect_sources.h"
#include "src/media/media_source.h"
#include "src/media/private_media.h"
#include "src/windows/playback/opening_errors.h"
#include "src/windows/playback/places_disk.h"

namespace qv::windows {

namespace {

constexpr const char* for_this_film = "file-local-options/";
constexpr const char* no_servers = "protocol_whitelist=file,crypto,data";

bool is_in_archive(const std::string& film) { return film.starts_with("archive://"); }

bool must_reach_no_server(const std::string& film) {
    const auto file = media::path_of_source(film);
    if ((!is_in_archive(film) && !file) || !media::is_private_media(film)) return false;
    if (!file || !media::was_noted_as_opened(lossy_utf8(film))) return true;
    // The viewer's own: adverts.h leaves out all others.
    const auto names_links = [file] { return media::is_list_of_links(*file); };
    return !platform::run_with_timeout("neighbour-files", places_disk_patience, names_links).value_or(false);
}

void change(const Mpv& mpv, const std::string& list, const char* action, const char* entry) {
    const int code = mpv.command({"change-list", list.c_str(), action, entry});
    if (code < 0) platform::log_warn("mpv", "{} stays as it is: {}", list, mpv.lib().error_text(code));
}

void allow_files_alone(const Mpv& mpv, const std::string& scope) {
    const auto is_link = [&](const char* option) { return mpv.text(option).value_or("").contains("://"); };
    // The viewer may open the film with subtitles from a link.
    if (!is_link("sub-files") && !is_link("audio-files") && !is_link("external-files"))
        change(mpv, scope + "stream-lavf-o", "append", no_servers);
    // Without the viewer's own options, FFmpeg's lists on the disk lead to no server.
    if (!mpv.text("demuxer-lavf-o").value_or("").empty())
        change(mpv, scope + "demuxer-lavf-o", "append", no_servers);
}

}  // namespace

void keep_from_servers(const Mpv& mpv) {
    const std::string film = mpv.raw_text("path").value_or("");
    if (!must_reach_no_server(film)) return;
    const auto set = [&](const char* option, const char* value) {
        mpv.set_property(std::string(for_this_film) + option, value);
    };
    allow_files_alone(mpv, for_this_film);
    // The viewer may add a list later, and believe that it is what its name says.
    set("sub-demuxer", "lavf");
    set("audio-demuxer", "lavf");
    set("prefetch-playlist", "no");  // mpv would open the next film before that is judged
    // Links in a list of films are films of their own. What is named as such a list, adverts.h has judged.
    if (is_in_archive(film) && !is_named_as_list(film)) set("access-references", "no");
}

void let_viewer_add_links(const Mpv& mpv) {
    // A list opens some of its files only when they are played.
    if (media::was_noted_as_indirect(mpv.text("path").value_or(""))) return;
    if (mpv.text("stream-lavf-o").value_or("").contains(no_servers))
        change(mpv, std::string(for_this_film) + "stream-lavf-o", "remove", "protocol_whitelist");
}

void keep_core_from_servers(const Mpv& mpv, const std::string& film) {
    if (must_reach_no_server(film)) allow_files_alone(mpv, "");
}

}  // namespace qv::windows
