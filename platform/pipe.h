// The ends of a pipe to another program. Each closes itself.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/descriptor.h"

namespace qv::platform {

// What the other program writes. One thread reads.
class PipeReader {
public:
    PipeReader() = default;  // nothing to read
    explicit PipeReader(Descriptor end) : end_(std::move(end)) {}

    // Waits for some bytes; 0 when nothing more will come.
    Result<std::size_t> read(std::span<std::uint8_t> buffer);

    // The next line without its end ("\n" or "\r\n"); the last one needs none. Nothing after the last line or
    // once reading fails. Not to be mixed with read().
    std::optional<std::string> next_line();

    const Descriptor& descriptor() const { return end_; }

private:
    Descriptor end_;
    std::string ahead_;  // read already, from position used_ on not yet handed out
    std::size_t used_ = 0;
};

// What the other program reads. Destroying it tells that program that nothing more comes.
class PipeWriter {
public:
    PipeWriter() = default;
    explicit PipeWriter(Descriptor end) : end_(std::move(end)) {}

    // Waits until the other program has taken everything or its pipe holds it; ErrorKind::closed when it
    // reads no longer.
    Result<> write(ByteView bytes);

private:
    Descriptor end_;
};

}  // namespace qv::platform
