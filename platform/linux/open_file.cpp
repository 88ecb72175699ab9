#include "platform/open_file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <limits>

#include "platform/linux/file_info.h"
#include "platform/paths.h"

namespace qv::platform {

namespace {

int flags_for(OpenFor purpose) {
    switch (purpose) {
        case OpenFor::reading: return O_RDONLY;
        case OpenFor::writing: return O_RDWR;
        case OpenFor::creating: return O_RDWR | O_CREAT;
        case OpenFor::creating_new: return O_RDWR | O_CREAT | O_EXCL;
        case OpenFor::emptying: return O_RDWR | O_CREAT | O_TRUNC;
    }
    return O_RDONLY;
}

}  // namespace

Result<File> File::open(const std::filesystem::path& path, OpenFor purpose, Access access) {
    QV_TRY(check_path(path));
    // Without O_NONBLOCK, opening a pipe would wait for its other end. Plain files ignore the flag.
    const int flags = flags_for(purpose) | O_CLOEXEC | O_NONBLOCK;
    Descriptor file(uninterrupted([&] { return ::open(path.c_str(), flags, file_mode(access)); }));
    if (!file) {
        if (errno == ENXIO) return fail("not a plain file", ErrorKind::invalid_input);
        return fail_system(errno);
    }
    struct stat status {};
    if (::fstat(file.get(), &status) != 0) return fail_system(errno);
    if (S_ISDIR(status.st_mode)) return fail_system(EISDIR);
    if (!S_ISREG(status.st_mode)) return fail("not a plain file", ErrorKind::invalid_input);
    return File(std::move(file));
}

Result<std::size_t> File::read_at(std::uint64_t offset, std::span<std::uint8_t> buffer) const {
    std::size_t done = 0;
    while (done < buffer.size()) {
        const ssize_t count = uninterrupted([&] {
            return ::pread(file_.get(), buffer.data() + done, buffer.size() - done,
                           static_cast<off_t>(offset + done));
        });
        if (count < 0) return fail_system(errno);
        if (count == 0) break;
        done += static_cast<std::size_t>(count);
    }
    return done;
}

void File::forget_cached(std::uint64_t offset, std::uint64_t length) const {
    ::posix_fadvise(file_.get(), static_cast<off_t>(offset), static_cast<off_t>(length), POSIX_FADV_DONTNEED);
}

Result<> File::write_at(std::uint64_t offset, ByteView bytes) const {
    std::size_t done = 0;
    while (done < bytes.size()) {
        const ssize_t count = uninterrupted([&] {
            return ::pwrite(file_.get(), bytes.data() + done, bytes.size() - done,
                            static_cast<off_t>(offset + done));
        });
        if (count < 0) return fail_system(errno);
        done += static_cast<std::size_t>(count);
    }
    return {};
}

Result<> File::resize(std::uint64_t length) const {
    if (uninterrupted([&] { return ::ftruncate(file_.get(), static_cast<off_t>(length)); }) != 0) {
        return fail_system(errno);
    }
    return {};
}

Result<> File::flush() const {
    if (uninterrupted([&] { return ::fsync(file_.get()); }) != 0) return fail_system(errno);
    return {};
}

Result<FileInfo> File::info() const {
    struct stat status {};
    if (::fstat(file_.get(), &status) != 0) return fail_system(errno);
    return file_info_from(status);
}

Result<std::vector<DataRange>> File::data_ranges(std::uint64_t offset, std::uint64_t length,
                                                 std::size_t max_ranges) const {
    std::vector<DataRange> ranges;
    constexpr std::uint64_t furthest = std::numeric_limits<off_t>::max();
    auto at = static_cast<off_t>(std::min(offset, furthest));
    const auto end = at + static_cast<off_t>(std::min(length, furthest - static_cast<std::uint64_t>(at)));
    while (at < end && ranges.size() < max_ranges) {
        const off_t data = ::lseek(file_.get(), at, SEEK_DATA);
        if (data < 0 && errno == ENXIO) break;  // only a hole is left
        if (data < 0 && errno == EINVAL) return fail_system(EOPNOTSUPP);
        if (data < 0) return fail_system(errno);
        if (data >= end) break;
        off_t hole = ::lseek(file_.get(), data, SEEK_HOLE);
        if (hole < 0) return fail_system(errno);
        hole = std::min(hole, end);
        ranges.push_back({static_cast<std::uint64_t>(data), static_cast<std::uint64_t>(hole - data)});
        at = hole;
    }
    return ranges;
}

Result<std::uint64_t> File::data_size() const {
    QV_TRY(const auto now, info());
    std::uint64_t sum = 0;
    std::uint64_t at = 0;
    while (at < now.size) {
        const auto ranges = data_ranges(at, now.size - at);
        if (!ranges && ranges.error().kind() == ErrorKind::unsupported) return now.size;
        if (!ranges) return fail(ranges.error());
        if (ranges->empty()) break;
        for (const DataRange& range : *ranges) sum += range.length;
        at = ranges->back().offset + ranges->back().length;
    }
    return sum;
}

}  // namespace qv::platform
