// One plain file, kept open.
//
// Reads and writes name their position, so any number of threads may use one File at the same time. Others
// may read, write, rename, replace and delete the file meanwhile; an open File stays with the content it was
// opened on. Programs that the player starts never inherit it. Closing is left to the destructor.
//
//     QV_TRY(auto film, File::open(path, OpenFor::reading));
//     QV_TRY(std::size_t count, film.read_at(offset, buffer));
#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "platform/descriptor.h"
#include "platform/files.h"

namespace qv::platform {

enum class OpenFor {
    reading,       // an existing file
    writing,       // an existing file, read as well; its content stays
    creating,      // like writing, but a missing file is made
    creating_new,  // only a file that does not exist yet; ErrorKind::already_exists otherwise
    emptying,      // like creating, with the old content gone
};

// A byte range of a file that holds data; what lies between two of them are holes, which read as zeros.
struct DataRange {
    std::uint64_t offset = 0;
    std::uint64_t length = 0;
    bool operator==(const DataRange&) const = default;
};

class File {
public:
    // Refuses everything that is not a plain file, so opening never hangs.
    static Result<File> open(const std::filesystem::path& path, OpenFor purpose,
                             Access access = Access::usual);

    // Fills the buffer as far as the file goes: fewer bytes mean the end of the file.
    Result<std::size_t> read_at(std::uint64_t offset, std::span<std::uint8_t> buffer) const;
    // Has the next read of these bytes ask the disk itself, which may have been pulled out since the last
    // one.
    void forget_cached(std::uint64_t offset, std::uint64_t length) const;
    // Writes everything or fails; ErrorKind::no_space when the disk is full. Writing beyond the end leaves a
    // hole before it.
    Result<> write_at(std::uint64_t offset, ByteView bytes) const;

    // Sets the exact length. Growing takes no space on the disk.
    Result<> resize(std::uint64_t length) const;
    // Waits until everything written lies on the disk itself.
    Result<> flush() const;

    Result<FileInfo> info() const;

    // The byte ranges within [offset, offset + length) that hold data, at most `max_ranges` of them: with
    // that many, ask again behind the last one. ErrorKind::unsupported where the file system cannot tell.
    Result<std::vector<DataRange>> data_ranges(std::uint64_t offset, std::uint64_t length,
                                               std::size_t max_ranges = 64) const;
    // How many bytes of the content are data and no holes: what has arrived of a file that fills bit by bit.
    // Where the file system cannot tell, all of them. Compression on the disk makes no difference.
    Result<std::uint64_t> data_size() const;

    // The system's own number for the open file, for libraries that ask for one. It stays the File's.
    int descriptor() const { return file_.get(); }

private:
    explicit File(Descriptor file) : file_(std::move(file)) {}
    Descriptor file_;
};

}  // namespace qv::platform
