// The pictures that the seek bar shows under the pointer.
//
// The storyboard of the current source is a grid of small pictures ("cells") at a fixed spacing. A background
// thread makes them one by one; a request gets the nearest cell at once, or has it made ahead of the others.
// Naming another source makes that the current one, and saves the cells of the former. A local film is closed
// when nobody has needed it for some seconds, and at `stop_thread` at once, so that its disk can be ejected.
//
//     QV_TRY(storyboard.start(storyboard.request(path), duration));
//     QV_TRY(auto cell, storyboard.get_thumb_image(storyboard.request(path), 12.4, Precision::grid));
//
// Any thread. Calls take effect in the order of their `request`, so a command takes that when it is called
// and hands it to its worker. Locks: this one, then the cache lock.
#pragma once

#include <atomic>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>

#include "base/result.h"
#include "platform/clock.h"
#include "platform/fair_mutex.h"
#include "platform/locked.h"
#include "src/media/decode/picture.h"
#include "src/media/thumbs/request_queue.h"
#include "src/media/thumbs/thumb_cache.h"

namespace qv::media {

class CellPacer;
class FrameSource;

enum class Precision : bool {
    grid,   // the nearest cell; the picture's time is the cell's index
    exact,  // the first frame at or after the position, decoded now
};

class Storyboard {
public:
    // While one exists, later ones wait.
    struct Request {
        std::string source;
        RequestQueue::Ticket ticket;
        CacheGeneration began;         // a forget after the request beats its cells
        std::uint64_t source_changes;  // see Status
        std::uint64_t stops;
    };

    explicit Storyboard(ThumbCache& cache);
    // Ends the thread and drops unsaved cells. No request may be left.
    ~Storyboard();

    // These never wait for a decode.
    Request request(std::string source);
    // Ends the thread, also that of a start which still waits for its turn. The cells stay.
    void stop_thread();
    // How often that was called, which a request notes as well.
    std::uint64_t stops() const;
    // Whether the source is the current one and is known to be HDR.
    bool has_pq_layers(const std::string& source) const;
    // Whether the latest request was for the source.
    bool wants(const std::string& source) const;

    // These block for the earlier requests, the cell in the making and their own work.
    // Loads the source's file, and makes the missing cells in the background.
    Result<> start(Request request, double duration);
    Result<Picture> get_thumb_image(Request request, double position, Precision precision);
    // The PQ picture instead (see pack_pq_cell_words). Fails with "not an HDR file".
    Result<Picture> decode_thumb_cell(Request request, double position, Precision precision);

    // Ends the thread. If the source is the current one, closes it and drops its unsaved cells.
    void stop(const std::string& source);
    // The same, but only if the current source is the path or lies in it.
    void cancel_thumb_work_for(const std::filesystem::path& path);

    // Whether the disk of a film fell silent ten seconds ago while that was read. Until it answers, all of
    // the above fail, and `close` waits.
    bool is_stuck() const;
    // To be replaced by a new one (see MediaServices::storyboard_for). Its own film keeps it, for nobody
    // would start that again.
    bool is_stuck_on_other(const std::string& source) const;
    // Ends the thread, closes the source and drops its unsaved cells.
    void close();

    std::size_t cells_made() const;
    // A copy of all cells, for reports.
    ThumbFile snapshot() const;

private:
    // What may be asked without waiting for a decode.
    struct Status {
        std::string current;
        std::string wanted;                // by the latest request
        std::uint64_t source_changes = 0;  // how often `wanted` has changed
        std::uint64_t stops = 0;
        bool layered = false;
    };

    // Holds `mutex_`.
    struct Unlock {
        void operator()(const Storyboard* board) const;
    };
    using Lock = std::unique_ptr<const Storyboard, Unlock>;
    Lock lock() const;
    Result<Lock> lock_unless_stuck() const;
    template <class WaitUntil>
    Result<> wait_unless_stuck(const WaitUntil& wait_until) const;
    void note_progress() const;

    Result<> take_turn(const Request& request, bool reads_film) const;
    Result<FramePictures> pictures_for(Request request, double position, Precision precision);
    void drop_source_if(const std::function<bool(const std::string&)>& matches);
    bool forget_wish_if(const std::function<bool(const std::string&)>& matches);
    void run_thread(RequestQueue::Number job, const std::string& source, std::uint32_t cell_count);
    bool make_missing_cell(const std::string& source, std::uint32_t index, bool last, CellPacer& pacer);
    void close_film_when_unused(RequestQueue::Number job);

    // With mutex_ held.
    void serve(const Request& request);
    Result<FramePictures> make_pictures(double position, Precision precision);
    bool should_give_up_read(bool from_network);
    void switch_source(const std::string& source);
    void close_file_elsewhere();
    void watch_open_film();
    void load_cells(double duration);
    void save_cells();
    Result<FrameSource*> open_decoder();
    Result<const FramePictures*> cell(std::uint32_t index);
    void note_layered(bool layered);

    ThumbCache& cache_;
    RequestQueue queue_;
    platform::Locked<Status> status_;

    // `max` while nobody has the lock.
    mutable std::atomic<platform::Clock::time_point> stuck_from_ = platform::Clock::time_point::max();
    mutable platform::FairMutex mutex_;  // held while a picture is decoded; guards the following
    ThumbFile board_;
    double duration_ = 0;                        // 0 until the source is started
    std::optional<std::filesystem::path> file_;  // nothing until then, and for what is not to be kept
    std::optional<RequestQueue::Number> job_;    // of the start of this source
    CacheJob cache_job_;                         // with the film that the cells show
    bool dirty_ = false;
    std::uint64_t served_source_changes_ = 0;  // of the request that was served last
    bool in_background_ = false;               // the lock's holder is the storyboard's thread
    platform::Clock::time_point serving_since_;
    std::unique_ptr<FrameSource> decoder_;
    bool decoder_is_low_priority_ = false;  // its threads take after the one that opened it
    bool film_is_watched_ = false;          // by `film_watch_`, which else has ended or is about to
    std::jthread film_watch_;

    std::jthread thread_;  // touched only by the request whose turn it is
};

}  // namespace qv::media
