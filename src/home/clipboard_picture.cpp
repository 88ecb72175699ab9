#include "src/home/clipboard_picture.h"

#include <optional>
#include <utility>

#include "platform/file_lock.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/locked.h"
#include "platform/random.h"
#include "src/home/claimed_folders.h"

namespace qv::home {
namespace {

namespace fs = std::filesystem;

constexpr const char* folders_name = "clipboard";
constexpr const char* picture_name = "qvui-clipboard.png";

struct OwnFolder {
    fs::path path;
    platform::FileLock claim;
};

platform::Locked<std::optional<OwnFolder>>& own_folder() {
    static auto& folder = *new platform::Locked<std::optional<OwnFolder>>;
    return folder;
}

}  // namespace

Result<fs::path> clipboard_picture() {
    return own_folder().with([](std::optional<OwnFolder>& own) -> Result<fs::path> {
        if (!own || !platform::path_exists(own->path)) {
            QV_TRY(const fs::path temporary, platform::temporary_folder());
            fs::path path = temporary / folders_name / platform::random_hex(8);
            QV_TRY(auto claim, make_claimed_folder(path));
            own = OwnFolder{std::move(path), std::move(claim)};
        }
        return own->path / picture_name;
    });
}

void remove_own_clipboard_picture() {
    own_folder().with([](const std::optional<OwnFolder>& own) {
        if (own) static_cast<void>(platform::remove_tree(own->path));
    });
}

void remove_left_clipboard_pictures() {
    const auto temporary = platform::temporary_folder();
    if (!temporary) return;
    remove_left_folders(*temporary / folders_name);
    static_cast<void>(platform::remove_file(*temporary / picture_name));  // an earlier version's
}

}  // namespace qv::home
