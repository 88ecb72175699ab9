// A lock on a whole file that ends with the object or with the process, whichever is first.
//
// It keeps out other processes and other locks of this one alike; programs that the player starts never
// inherit it. Any number may hold a file shared, or one alone exclusively. The file is made when missing,
// never changed and never deleted; its folder must exist. Sharing it takes only the right to read it.
//
//     QV_TRY(auto lock, FileLock::exclusive_before(plugins / ".state.lock", 5s));
#pragma once

#include <filesystem>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/descriptor.h"

namespace qv::platform {

class FileLock {
public:
    // Try once and never wait. Fail with ErrorKind::busy while somebody else's lock is in the way.
    static Result<FileLock> try_exclusive(const std::filesystem::path& file);
    static Result<FileLock> try_shared(const std::filesystem::path& file);

    // Try again and again, at least every 20 ms, until the deadline. Then fail with ErrorKind::busy.
    static Result<FileLock> exclusive_before(const std::filesystem::path& file, Deadline deadline);
    static Result<FileLock> shared_before(const std::filesystem::path& file, Deadline deadline);
    // The same for a lock that somebody may take over and over: those who wait come first. Who is next holds
    // the file `turn` meanwhile.
    static Result<FileLock> exclusive_in_turn(const std::filesystem::path& file,
                                              const std::filesystem::path& turn, Deadline deadline);

    // Wait for as long as it takes.
    static Result<FileLock> exclusive(const std::filesystem::path& file);
    static Result<FileLock> shared(const std::filesystem::path& file);

    // Whether anybody holds the file exclusively, other programs included that lock single bytes of it. Never
    // makes the file; a file that is missing or cannot be opened counts as free.
    static bool is_held(const std::filesystem::path& file);
    // The same for anybody who holds it shared.
    static bool is_shared(const std::filesystem::path& file);

    // Whether anybody else holds the file too.
    bool is_shared_with_others() const;

    // Lets others share an exclusive lock. At no moment in between is the file unlocked.
    Result<> become_shared();

private:
    explicit FileLock(Descriptor file) : file_(std::move(file)) {}
    Descriptor file_;
};

}  // namespace qv::platform
