#include "engine/torrent/session/file_selection.h"

#include <fmt/core.h>
#include <re2/re2.h>

#include <algorithm>
#include <ranges>

#include "base/text.h"
#include "engine/torrent/session/session_log.h"
#include "platform/paths.h"

namespace qv::engine {
namespace {

Result<std::vector<std::size_t>> files_matching(const InfoDictionary& info, const std::string& pattern) {
    const RE2 regex(pattern, RE2::Quiet);
    if (!regex.ok()) {
        return fail(
            Error(regex.error(), ErrorKind::invalid_input).with_context("filename regex is incorrect"));
    }
    std::vector<std::size_t> selected;
    for (std::size_t index = 0; index < info.files.size(); ++index) {
        std::string path = info.files[index].relative_path.native();
        std::ranges::replace(path, '/', '\\');
        if (RE2::PartialMatch(path, regex)) selected.push_back(index);
    }
    if (selected.empty()) return fail("none of the filenames match the given regex", ErrorKind::not_found);
    return selected;
}

// A stranger's text as a relative path, with "/" and "\" as separators on every system.
Result<std::filesystem::path> confined_path(std::string text) {
    std::ranges::replace(text, '\\', '/');
    std::filesystem::path path;
    for (const auto part : std::views::split(text, '/')) {
        const std::string_view name(part.begin(), part.end());
        if (!path.empty() && is_one_of(name, "", ".")) continue;
        if (!platform::is_plain_name(name)) {
            return fail("path traversal in torrent name detected", ErrorKind::invalid_input);
        }
        path /= shorten_name(std::string(name));
    }
    return path;
}

Result<std::filesystem::path> default_torrent_subfolder(const InfoDictionary& info,
                                                        const std::optional<std::string>& magnet_name) {
    if (info.name) return confined_path(*info.name);
    if (magnet_name && !magnet_name->empty()) return confined_path(*magnet_name);
    const auto last_first = info.files | std::views::reverse;
    const auto stem = std::ranges::max_element(last_first, {}, &TorrentFile::length)->relative_path.stem();
    // The stem of "...mkv" is "..".
    if (!platform::is_plain_name(stem.native())) {
        return fail("can't determine longest filename", ErrorKind::invalid_input);
    }
    return stem;
}

}  // namespace

Result<std::optional<std::vector<std::size_t>>> select_torrent_files(const InfoDictionary& info,
                                                                     const TorrentAddOptions& options) {
    if (options.only_files && options.only_files_regex) {
        return fail("only_files and only_files_regex are mutually exclusive", ErrorKind::invalid_input);
    }
    if (options.only_files) {
        for (const std::size_t index : *options.only_files) {
            if (index >= info.files.size()) {
                return fail(fmt::format("file id {} is out of range", index), ErrorKind::invalid_input);
            }
        }
    }
    if (!options.only_files_regex) return options.only_files;

    QV_TRY(auto selected, files_matching(info, *options.only_files_regex));
    if (!options.list_only) {
        for (const std::size_t index : selected) {
            platform::log_info(session_log_target, "will download filename={}",
                               qv::quoted(info.files[index].relative_path.native()));
        }
    }
    return selected;
}

Result<std::filesystem::path> choose_output_folder(const std::filesystem::path& session_folder,
                                                   const InfoDictionary& info,
                                                   const std::optional<std::string>& magnet_name,
                                                   const TorrentAddOptions& options) {
    if (options.output_folder && options.sub_folder) {
        return fail("you can't provide both output_folder and sub_folder", ErrorKind::invalid_input);
    }
    if (options.output_folder) return *options.output_folder;
    if (options.sub_folder) return session_folder / *options.sub_folder;
    if (info.files.size() < 2) return session_folder;
    QV_TRY(const auto subfolder, default_torrent_subfolder(info, magnet_name));
    return session_folder / subfolder;
}

}  // namespace qv::engine
