// What of a log nobody may read.
//
//     mask_file(log, [&](std::string_view lines, std::vector<ByteRange>& found) {
//         find_terms(lines, names, found);
//         requests.find(lines, found);
//     });
//
// A log may have gigabytes, so it passes by in pieces of whole lines, and whoever looks for something that
// goes on over several lines remembers it from piece to piece. What was found reads "****" afterwards, byte
// for byte: offsets in a log stay where they are.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/files.h"
#include "platform/open_file.h"

namespace qv::home {

struct ByteRange {
    std::size_t begin;
    std::size_t end;
};

void mask(std::span<char> text, std::span<const ByteRange> ranges);

// Looks at the first `length` bytes of a log.
Result<> read_lines(const platform::File& log, std::uint64_t length,
                    const std::function<Result<>(std::uint64_t offset, std::span<char> lines)>& look);

// Overwrites in the file what `find` adds for each piece, and returns the length up to which that was done: a
// log may grow meanwhile. Stops at the first failure.
using Find = std::function<void(std::string_view lines, std::vector<ByteRange>& found)>;
Result<std::uint64_t> mask_file(const platform::File& log, const Find& find);

// Every occurrence of a term; terms of less than 4 bytes are left out.
void find_terms(std::string_view lines, std::span<const std::string> terms, std::vector<ByteRange>& found);

// What links carry for their server alone: a name and password, also in the path of paid television's, and
// all behind the "?", which may be a token.
void find_link_secrets(std::string_view lines, std::vector<ByteRange>& found);
std::string mask_link_secrets(std::string_view text);

// Addresses, cookies and headers in what mpv logged from an offset on.
class RequestFinder {
public:
    explicit RequestFinder(std::uint64_t from) : skip_(from) {}
    void find(std::string_view lines, std::vector<ByteRange>& found);

private:
    std::uint64_t skip_;  // the bytes before the offset
    bool lists_headers_ = false;
};

// Whether the viewer keeps a film to himself, by its path or link. Following symbolic links asks the disk.
using PrivacyRule = bool (*)(std::string_view source, platform::Links links);

// Everything that mpv logs from opening a private film, or asking yt-dlp for it, to the end of playback, and
// outside of that the rest of each line that names one.
class PrivateFilmFinder {
public:
    explicit PrivateFilmFinder(PrivacyRule is_private) : is_private_(is_private) {}
    void find(std::string_view lines, std::vector<ByteRange>& found);

private:
    // A film's tags may hold any number of things that look like paths. Behind so many, until the film ends,
    // links are followed only where mpv itself speaks.
    static constexpr int max_followed = 500;

    PrivacyRule is_private_;
    int followed_ = 0;
    bool plays_ = false;
    bool in_name_ = false;  // the line may continue the name behind "Opening done"
};

}  // namespace qv::home
