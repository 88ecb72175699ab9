#include "platform/folder_watch.h"

#include <sys/inotify.h>

#include <array>

#include "platform/paths.h"

namespace qv::platform {

Result<FolderWatch> FolderWatch::start(const std::filesystem::path& folder) {
    QV_TRY(check_path(folder));
    Descriptor events(::inotify_init1(IN_CLOEXEC));
    if (!events) return fail_system(errno);
    const int number =
        ::inotify_add_watch(events.get(), folder.c_str(), IN_MOVED_TO | IN_MOVE_SELF | IN_ONLYDIR);
    if (number < 0) return fail_system(errno);
    return FolderWatch(std::move(events), number);
}

bool FolderWatch::wait(const std::stop_token& stop) const {
    // A watch that is removed says so, which ends the reading.
    const std::stop_callback end(stop, [this] { ::inotify_rm_watch(events_.get(), folder_); });
    alignas(inotify_event) std::array<char, 16 * 1024> events;
    const ssize_t size = uninterrupted([&] { return ::read(events_.get(), events.data(), events.size()); });
    for (ssize_t at = 0; at < size;) {
        const auto& event = *reinterpret_cast<const inotify_event*>(events.data() + at);
        // After an overflow, the end of the watch may be among what the system has forgotten.
        if ((event.mask & (IN_IGNORED | IN_MOVE_SELF | IN_Q_OVERFLOW)) != 0) return false;
        at += static_cast<ssize_t>(sizeof event + event.len);
    }
    return size > 0;
}

}  // namespace qv::platform
