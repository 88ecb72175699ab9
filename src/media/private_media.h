// What the viewer wants nobody to see or remember.
//
// The interface sets one list (private_list.h) for the whole process; a function that takes a list judges by
// that one instead.
// Any thread. Ask
//
//     is_private_media         before anything of a film is kept, shown or told: in doubt it is private
//     is_known_as_private      before something is deleted that the viewer may need: in doubt it is not
//     may_play_private_media   before a log or picture of mpv's is passed on: the film may show others
//     forgotten_source_filter  for what is to go when the viewer hides something
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files.h"
#include "src/media/private_list.h"

namespace qv::media {

void set_private_media(PrivateMediaList list);
PrivateMediaList private_media();

// A torrent's film lies on the disk, and interfaces know the address at which the player streams it as
// "torrent:INFO_HASH/FILE". `find` returns the other names of the films and folders that it is given, and is
// set before any other thread asks about a film. It is asked only while some are private, by any thread, and
// must not wait for a silent disk.
using FindOtherNames = std::function<std::vector<std::string>(const std::vector<std::string>& names)>;
void set_torrent_names(FindOtherNames find);

// Keeps there, for later runs, where allowed folders lead (src/media/folder_links.h). Likewise set before any
// other thread asks.
void set_folder_links_file(std::filesystem::path file);

// The file on this machine that a film is read from: also that of a torrent, and an archive. Of several the
// first.
std::optional<std::filesystem::path> file_of_source(std::string_view source);

// The paths of the list, and the other names of those films and folders: where links lead, and in torrents.
std::vector<std::string> private_names();

// Whether the source is private as it is written, or the file that it leads to is: through symbolic links, in
// the source or in the list's folders, or as a relative path. Asks the disk for that while the list names any
// folder, and waits a second at most for an answer (src/media/real_paths.h); a file whose disk is silent
// counts as private. With `Links::keep` only the list's folders are resolved.
bool is_private_media(std::string_view source, platform::Links links = platform::Links::follow);

// The same for what is to be deleted: what a silent disk hides is not private, and no disk is asked where the
// source's own name tells. A source that was noted as indirect (see below) is private while anything is. An
// allowed folder whose disk was silent or away ever since may lead anywhere, and so hold any film; for what
// is to be kept anew, it holds none.
enum class UnseenFolders { hold_any_film, hold_nothing };
bool is_known_as_private(std::string_view source, UnseenFolders unseen = UnseenFolders::hold_any_film);
// That by the source's own name alone. Asks a disk only whether folders that differ in letter case are two.
bool is_private_by_name(std::string_view source);
// Whether is_known_as_private can see where all folders of the list lie. A silent disk may hide that an
// allowed one is a link.
bool knows_private_folders();

// What is kept for this run of each film that mpv opens, as it may become private later. The hooks of mpv's
// core do that (src/windows/playback/load_hooks.cpp), in this order:
//
//     note_opened_source, home::hide_in_mpv_logs_if_private      before mpv opens it
//     note_indirect_source, home::hide_in_mpv_logs_if_private    if it turns out to be made of other files
//     note_where_source_lies, note_open_film (moved_films.h)     when it is open, as its disk answers then

// Keep for this run that mpv is about to open a source, and that it took a source's pictures from files that
// it does not name (src/media/indirect_sources.h). While any file is private, those may be.
void note_opened_source(std::string source);
void note_indirect_source(std::string source);
bool was_noted_as_opened(std::string_view source);
bool was_noted_as_indirect(std::string_view source);
// Keeps where the links in an open source lead, for is_known_as_private: its disk may fall silent later. Asks
// the disk.
void note_where_source_lies(std::string_view source);
// The sources noted as opened that are private now by their names. Asks no disk but for the folders of the
// list.
std::vector<std::string> opened_private_media();
// Whether any source was opened and anything is private: all that can be said without asking the disk.
bool may_have_opened_private_media();

// Whether mpv may have shown or logged something private for the source: it is private, was noted as
// indirect, or was opened and may lead to private media, even if it did not load. Blocks on the disk.
bool may_play_private_media(std::string_view source, platform::Links links = platform::Links::follow);

// Whether the source is a list of other files, or wraps one, while `list` names anything. Waits for the disk
// then, as is_private_media does. A file that is not read in time is a list to hide, but none to delete.
enum class SilentFile { is_list, is_no_list };
bool may_list_private_media(std::string_view source, const PrivateMediaList& list,
                            SilentFile silent = SilentFile::is_list);

// The same for what mpv would show and tell of the source: it also follows the chapters of a film to others.
bool may_lead_to_private_media(std::string_view source, const PrivateMediaList& list);

// That rule for many sources, seeing through symbolic links as is_known_as_private does.
std::function<bool(std::string_view)> private_source_filter(PrivateMediaList list);

// Picks what is not to be kept any longer: what the list names, and lists of it. That everything is private
// for the time being (`all`) picks nothing. Null when the list names nothing. With `Links::keep` it goes by
// the names alone and asks no disk.
std::function<bool(std::string_view)> forgotten_source_filter(
    PrivateMediaList list, platform::Links links = platform::Links::follow);

}  // namespace qv::media
