#include "src/media/folder_links.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <utility>

#include "base/text_parsing.h"
#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/log.h"
#include "src/home/folders.h"

namespace qv::media {
namespace {

namespace fs = std::filesystem;

constexpr std::uint64_t max_file_size = 1 << 20;

// "FOLDER\0REAL PATH\0…".
Result<> write_folder_links(const fs::path& file, const FolderLinks& links) {
    if (links.empty()) return platform::remove_file(file);
    std::string texts;
    for (const auto& [folder, real] : links) (texts += folder + '\0') += real + '\0';
    return platform::replace_file(file, texts, {.durable = false});
}

}  // namespace

FolderLinks read_folder_links(const fs::path& file) {
    const std::string content = platform::read_file(file, max_file_size).value_or("");
    const auto texts = split(content, '\0');
    FolderLinks links;
    for (std::size_t i = 0; i + 1 < texts.size(); i += 2) links.emplace(texts[i], texts[i + 1]);
    return links;
}

bool keep_folder_links(const fs::path& file, const FolderLinks& allowed,
                       const std::function<bool(const std::string& path)>& is_hidden,
                       const std::function<bool()>& is_current) {
    static auto& turn = *new std::mutex;
    static auto& own = *new std::optional<FolderLinks>;  // what this window allows and has noted
    const std::scoped_lock lock(turn);
    // Where there are no locks, the last of two windows wins.
    const auto alone = platform::FileLock::exclusive_before(file.parent_path() / ".allowed-folders.lock",
                                                            std::chrono::milliseconds(500));
    if (!is_current()) return false;
    const FolderLinks former = read_folder_links(file);
    // The first player knows all that earlier runs have allowed.
    if (!own) own = home::guest_dir_env_is_set() ? FolderLinks() : former;

    const auto is_hidden_link = [&](const auto& link) {
        return is_hidden(link.first) || is_hidden(link.second);
    };
    FolderLinks visible = allowed;
    std::erase_if(visible, is_hidden_link);
    FolderLinks links = former;
    std::erase_if(links, [&](const auto& link) {
        return is_hidden_link(link) || (own->contains(link.first) && !visible.contains(link.first));
    });
    for (const auto& [folder, real] : visible) {
        if (own->contains(folder) && !former.contains(folder)) continue;  // another window has ended that
        if (!real.empty()) links[folder] = real;
    }
    const Result<> done = links == former ? Result<>() : write_folder_links(file, links);
    if (!done) {
        platform::log_warn("media", "where allowed folders lead is not kept: {}", done.error().message());
        return true;
    }
    std::erase_if(
        visible, [&](const auto& link) { return !links.contains(link.first) && !own->contains(link.first); });
    own = std::move(visible);
    return true;
}

}  // namespace qv::media
