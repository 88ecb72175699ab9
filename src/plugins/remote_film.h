// Films that a plugin offers and that lie on a web server, read piece by piece on plain threads.
//
// Decoders ask for bytes on threads of their own, which may wait. Each film has a deadline and a budget of
// bytes, and its first failure is its last answer: every later read fails with the same text at once.
//
//     auto film = std::make_shared<RemoteFilmState>(read_part, deadline, budget);
//     QV_TRY(auto reader, open_remote_film_reader(film, address));       // has read the beginning
//     QV_TRY(auto part, read_remote_range_blocking(*film, address, offset));
//
// Any thread but the net runtime's workers may read, several at a time.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"
#include "net/task.h"
#include "net/timer.h"
#include "platform/locked.h"

namespace qv::plugins {

struct FilmPart {
    std::string address;  // where the server says that the film lies
    Bytes bytes;
    std::optional<std::uint64_t> length;  // of the whole film
    std::string validator;                // its ETag, else its Last-Modified
    bool has_ranges = false;              // false: the bytes are the whole film
};

struct PartRequest {
    std::string address;
    std::uint64_t offset = 0;
    std::uint64_t length = 0;  // how much to ask the server for
    std::uint64_t most = 0;    // how much to accept when it sends more
};

// Fetches one part. Whoever opens the film supplies this, with all that the plugin's requests need.
using ReadRemoteFilm = std::function<net::Task<Result<FilmPart>>(PartRequest request)>;

struct RemoteFilmState {
    RemoteFilmState(ReadRemoteFilm reader, net::Clock::time_point end, std::uint64_t bytes)
        : read(std::move(reader)), deadline(end), budget(bytes) {}

    // Keeps the first one.
    void record_failure(const Error& error);

    const ReadRemoteFilm read;
    const net::Clock::time_point deadline;
    const std::uint64_t budget;  // in bytes, for all reads together
    std::atomic<std::uint64_t> used = 0;
    platform::Locked<std::optional<Error>> failure;
};

// At most 2 MiB from the offset on, unless the server sends more.
Result<FilmPart> read_remote_range_blocking(RemoteFilmState& film, const std::string& address,
                                            std::uint64_t offset);

struct RemoteFilmReader {
    FilmPart first;  // the film's beginning
    std::shared_ptr<RemoteFilmState> film;
};
Result<RemoteFilmReader> open_remote_film_reader(std::shared_ptr<RemoteFilmState> film,
                                                 const std::string& address);

}  // namespace qv::plugins
