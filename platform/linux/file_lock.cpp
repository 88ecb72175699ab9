#include "platform/file_lock.h"

#include <fcntl.h>

#include <algorithm>
#include <thread>

#include "platform/paths.h"

namespace qv::platform {

namespace {

constexpr Clock::duration shortest_pause = std::chrono::microseconds(500);
constexpr Clock::duration longest_pause = std::chrono::milliseconds(20);

// Locks that belong to the open file: they last as long as it is open, hold against other openings in this
// process and change from exclusive to shared in one step. flock() has a gap there, and the older record
// locks are lost as soon as anybody in the process closes the file.
struct flock whole_file(short type) {
    struct flock lock {};
    lock.l_type = type;
    lock.l_whence = SEEK_SET;
    return lock;
}

Result<Descriptor> open_lock_file(const std::filesystem::path& path, int access = O_RDWR) {
    QV_TRY(check_path(path));
    Descriptor file(uninterrupted([&] { return ::open(path.c_str(), access | O_CREAT | O_CLOEXEC, 0666); }));
    if (!file) return fail_system(errno);
    return file;
}

Result<> lock_now(const Descriptor& file, short type) {
    auto lock = whole_file(type);
    if (uninterrupted([&] { return ::fcntl(file.get(), F_OFD_SETLK, &lock); }) == 0) return {};
    if (errno == EAGAIN || errno == EACCES) return fail("somebody else holds the lock", ErrorKind::busy);
    return fail_system(errno);
}

Result<> lock_before(const Descriptor& file, short type, Deadline deadline) {
    for (Clock::duration pause = shortest_pause;; pause = std::min(2 * pause, longest_pause)) {
        auto locked = lock_now(file, type);
        if (locked || locked.error().kind() != ErrorKind::busy || deadline.passed()) return locked;
        std::this_thread::sleep_for(std::min(pause, deadline.remaining()));
    }
}

Result<> lock_when_free(const Descriptor& file, short type) {
    auto lock = whole_file(type);
    if (uninterrupted([&] { return ::fcntl(file.get(), F_OFD_SETLKW, &lock); }) == 0) return {};
    return fail_system(errno);
}

// The kind of lock that would keep out one of the given type.
short obstacle_to(short type, const std::filesystem::path& path) {
    if (!check_path(path)) return F_UNLCK;
    Descriptor file(uninterrupted([&] { return ::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK); }));
    auto lock = whole_file(type);
    return file && ::fcntl(file.get(), F_OFD_GETLK, &lock) == 0 ? lock.l_type : short{F_UNLCK};
}

}  // namespace

Result<FileLock> FileLock::try_exclusive(const std::filesystem::path& path) {
    QV_TRY(auto file, open_lock_file(path));
    QV_TRY(lock_now(file, F_WRLCK));
    return FileLock(std::move(file));
}

Result<FileLock> FileLock::try_shared(const std::filesystem::path& path) {
    QV_TRY(auto file, open_lock_file(path, O_RDONLY));
    QV_TRY(lock_now(file, F_RDLCK));
    return FileLock(std::move(file));
}

Result<FileLock> FileLock::exclusive_before(const std::filesystem::path& path, Deadline deadline) {
    QV_TRY(auto file, open_lock_file(path));
    QV_TRY(lock_before(file, F_WRLCK, deadline));
    return FileLock(std::move(file));
}

Result<FileLock> FileLock::shared_before(const std::filesystem::path& path, Deadline deadline) {
    QV_TRY(auto file, open_lock_file(path, O_RDONLY));
    QV_TRY(lock_before(file, F_RDLCK, deadline));
    return FileLock(std::move(file));
}

Result<FileLock> FileLock::exclusive_in_turn(const std::filesystem::path& path,
                                             const std::filesystem::path& turn, Deadline deadline) {
    QV_TRY(const auto next, exclusive_before(turn, deadline));
    return exclusive_before(path, deadline);
}

Result<FileLock> FileLock::exclusive(const std::filesystem::path& path) {
    QV_TRY(auto file, open_lock_file(path));
    QV_TRY(lock_when_free(file, F_WRLCK));
    return FileLock(std::move(file));
}

Result<FileLock> FileLock::shared(const std::filesystem::path& path) {
    QV_TRY(auto file, open_lock_file(path, O_RDONLY));
    QV_TRY(lock_when_free(file, F_RDLCK));
    return FileLock(std::move(file));
}

bool FileLock::is_held(const std::filesystem::path& path) { return obstacle_to(F_RDLCK, path) == F_WRLCK; }

bool FileLock::is_shared(const std::filesystem::path& path) { return obstacle_to(F_WRLCK, path) == F_RDLCK; }

bool FileLock::is_shared_with_others() const {
    auto lock = whole_file(F_WRLCK);
    return ::fcntl(file_.get(), F_OFD_GETLK, &lock) == 0 && lock.l_type != F_UNLCK;
}

Result<> FileLock::become_shared() { return lock_now(file_, F_RDLCK); }

}  // namespace qv::platform
