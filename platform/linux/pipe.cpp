#include "platform/pipe.h"

#include <unistd.h>

#include <array>

#include "platform/linux/write_all.h"

namespace qv::platform {

Result<std::size_t> PipeReader::read(std::span<std::uint8_t> buffer) {
    if (!end_) return 0;
    const ssize_t count = uninterrupted([&] { return ::read(end_.get(), buffer.data(), buffer.size()); });
    if (count < 0) return fail_system(errno);
    return static_cast<std::size_t>(count);
}

std::optional<std::string> PipeReader::next_line() {
    std::size_t searched = used_;
    std::size_t end = ahead_.find('\n', searched);
    while (end == ahead_.npos) {
        ahead_.erase(0, used_);
        used_ = 0;
        searched = ahead_.size();
        std::array<std::uint8_t, 8192> buffer;
        const auto count = read(buffer);
        if (!count || *count == 0) {
            if (ahead_.empty()) return std::nullopt;
            return std::exchange(ahead_, {});
        }
        ahead_.append(reinterpret_cast<const char*>(buffer.data()), *count);
        end = ahead_.find('\n', searched);
    }
    std::string line = ahead_.substr(used_, end - used_);
    used_ = end + 1;
    if (line.ends_with('\r')) line.pop_back();
    return line;
}

Result<> PipeWriter::write(ByteView bytes) { return write_all(end_.get(), bytes); }

}  // namespace qv::platform
