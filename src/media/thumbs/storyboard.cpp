#include "src/media/thumbs/storyboard.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "platform/log.h"
#include "platform/machine.h"
#include "platform/paths.h"
#include "platform/threads.h"
#include "src/media/decode/frame_source.h"
#include "src/media/disk_wait.h"
#include "src/media/media_source.h"
#include "src/media/thumbs/cell_pacer.h"

namespace qv::media {
namespace {

using platform::Clock;

constexpr double spacing_tolerance = 1e-9;
// How long the thread lets a stream of requests go first before it makes its next cell anyway.
constexpr std::chrono::seconds max_yield{1};
// While a server is slow, more requests than these would only wait for minutes.
constexpr std::size_t max_waiting_for_network = 32;
constexpr std::chrono::minutes max_network_wait{1};  // for a server, while a request waits
// For so long, and up to twice as long, a film stays open that nobody reads. The thread's rests are shorter.
constexpr std::chrono::seconds film_check_interval{3};

}  // namespace

Storyboard::Storyboard(ThumbCache& cache) : cache_(cache) {}

Storyboard::~Storyboard() { close(); }

void Storyboard::close() {
    queue_.cancel_all_jobs();
    forget_wish_if([](const std::string&) { return true; });
    const Lock held = lock();
    switch_source("");
    queue_.cancel_all_jobs();  // the watch over a film that was opened meanwhile
}

Storyboard::Request Storyboard::request(std::string source) {
    return status_.with([&](Status& status) {
        if (std::exchange(status.wanted, source) != source) ++status.source_changes;
        return Request{std::move(source), queue_.enqueue(), cache_.generation(), status.source_changes,
                       status.stops};
    });
}

void Storyboard::stop_thread() {
    status_.with([](Status& status) { ++status.stops; });
    queue_.cancel_all_jobs();
}

std::uint64_t Storyboard::stops() const { return status_.get().stops; }

bool Storyboard::has_pq_layers(const std::string& source) const {
    const Status status = status_.get();
    return status.layered && status.current == source;
}

bool Storyboard::wants(const std::string& source) const { return status_.get().wanted == source; }

void Storyboard::Unlock::operator()(const Storyboard* board) const {
    board->stuck_from_ = Clock::time_point::max();
    board->mutex_.unlock();
}

Storyboard::Lock Storyboard::lock() const {
    mutex_.lock();
    note_progress();
    return Lock(this);
}

Result<Storyboard::Lock> Storyboard::lock_unless_stuck() const {
    QV_TRY(wait_unless_stuck([this](auto time) { return mutex_.try_lock_until(time); }));
    note_progress();
    return Lock(this);
}

template <class WaitUntil>
Result<> Storyboard::wait_unless_stuck(const WaitUntil& wait_until) const {
    while (!wait_until(std::min(stuck_from_.load(), Clock::now() + film_disk_timeout))) {
        if (is_stuck()) return fail("a disk does not answer", ErrorKind::timed_out);
    }
    return {};
}

void Storyboard::note_progress() const { stuck_from_ = Clock::now() + film_disk_timeout; }

bool Storyboard::is_stuck() const { return Clock::now() >= stuck_from_.load(); }

bool Storyboard::is_stuck_on_other(const std::string& source) const {
    return is_stuck() && status_.get().current != source;
}

// A disk that has gone silent would else keep the lock, and with it the thumbnails of all films. What is
// there already of the current film needs no disk.
Result<> Storyboard::take_turn(const Request& request, bool reads_film) const {
    const auto path = path_of_source(request.source);
    if (path && (reads_film || request.source != status_.get().current)) {
        QV_TRY(is_file_in_time(*path, wanted_until_closing));
    }
    return wait_unless_stuck([&](auto time) { return request.ticket.wait_for_turn(time); });
}

Result<> Storyboard::start(Request request, double duration) {
    const RequestQueue::Number job = request.ticket.number();
    QV_TRY(take_turn(request, /*reads_film=*/true));
    queue_.cancel_jobs_before(job);
    QV_TRY(lock_unless_stuck());  // else the earlier thread may never end
    thread_ = {};                 // joins it

    QV_TRY(const Lock held, lock_unless_stuck());
    serve(request);
    cache_job_.began = request.began;
    load_cells(duration);
    job_ = job;
    const std::uint32_t count = storyboard_cell_count(duration, board_.spacing);
    auto work = [this, job, source = request.source, count] { run_thread(job, source, count); };
    QV_TRY(thread_, platform::start_thread("storyboard", std::move(work)));
    return {};
}

Result<FramePictures> Storyboard::pictures_for(Request request, double position, Precision precision) {
    QV_TRY(take_turn(request, precision == Precision::exact));
    QV_TRY(const Lock held, lock_unless_stuck());
    serve(request);
    auto pictures = make_pictures(position, precision);
    if (pictures || pictures.error().kind() != ErrorKind::cancelled) return pictures;
    return fail(wants(request.source) ? "its server is too slow" : "another film is wanted by now",
                ErrorKind::cancelled);
}

Result<FramePictures> Storyboard::make_pictures(double position, Precision precision) {
    if (precision == Precision::exact) {
        QV_TRY(FrameSource* const decoder, open_decoder());
        QV_TRY(decoder->go_to_exact(position));
        return decoder->convert_frame(WithPq::yes);
    }
    std::uint32_t index = board_.index_at(position);
    if (duration_ > 0) index = std::min(index, storyboard_cell_count(duration_, board_.spacing) - 1);
    QV_TRY(const FramePictures* pictures, cell(index));
    return FramePictures{static_cast<double>(index), pictures->jpeg, pictures->pq_jpeg};
}

Result<Picture> Storyboard::get_thumb_image(Request request, double position, Precision precision) {
    QV_TRY(auto pictures, pictures_for(std::move(request), position, precision));
    return Picture{pictures.time, std::move(pictures.jpeg)};
}

Result<Picture> Storyboard::decode_thumb_cell(Request request, double position, Precision precision) {
    QV_TRY(auto pictures, pictures_for(std::move(request), position, precision));
    if (pictures.pq_jpeg.empty()) return fail("not an HDR file");
    return Picture{pictures.time, std::move(pictures.pq_jpeg)};
}

void Storyboard::stop(const std::string& source) {
    stop_thread();
    drop_source_if([&](const std::string& current) { return current == source; });
}

void Storyboard::cancel_thumb_work_for(const std::filesystem::path& path) {
    drop_source_if(
        [&](const std::string& current) { return !current.empty() && platform::lies_within(current, path); });
}

void Storyboard::drop_source_if(const std::function<bool(const std::string&)>& matches) {
    if (!forget_wish_if(matches)) return;
    const auto held = lock_unless_stuck();
    if (held && matches(board_.source)) switch_source("");
}

// Whether the current source matches.
bool Storyboard::forget_wish_if(const std::function<bool(const std::string&)>& matches) {
    return status_.with([&](Status& status) {
        if (matches(status.wanted)) {
            status.wanted.clear();
            ++status.source_changes;
        }
        return matches(status.current);
    });
}

std::size_t Storyboard::cells_made() const {
    const Lock held = lock();
    return board_.cells.size();
}

ThumbFile Storyboard::snapshot() const {
    const Lock held = lock();
    return board_;
}

void Storyboard::run_thread(RequestQueue::Number job, const std::string& source, std::uint32_t cell_count) {
    platform::lower_thread_priority();
    const platform::BackgroundMode background;
    CellPacer pacer(Clock::now(), platform::on_battery);
    for (std::uint32_t index = 0; index < cell_count; ++index) {
        if (!queue_.wait_until_empty(job, max_yield)) return;
        const auto began = Clock::now();
        if (!make_missing_cell(source, index, index + 1 == cell_count, pacer)) return;
        if (!queue_.sleep(job, pacer.pause_after(began, Clock::now()))) return;
    }
}

// False when the source is no longer the one that was started.
bool Storyboard::make_missing_cell(const std::string& source, std::uint32_t index, bool last,
                                   CellPacer& pacer) {
    const Lock held = lock();
    if (board_.source != source) return false;
    in_background_ = true;
    serving_since_ = Clock::now();
    static_cast<void>(cell(index));  // stays missing; a request for it tries again and learns the reason
    if (last || (dirty_ && pacer.take_due_save(Clock::now()))) save_cells();
    return true;
}

void Storyboard::serve(const Request& request) {
    in_background_ = false;
    served_source_changes_ = request.source_changes;
    serving_since_ = Clock::now();
    switch_source(request.source);
}

// A server may stay silent and a file go on for ever, and everybody else waits for the lock meanwhile. Only a
// request for a local file is always answered.
bool Storyboard::should_give_up_read(bool from_network) {
    note_progress();
    if (in_background_ && job_ && queue_.is_cancelled(*job_)) return true;
    if (from_network && queue_.length() > max_waiting_for_network) return true;
    const bool somebody_waits = !in_background_ || queue_.length() > 0;
    if (from_network && somebody_waits && Clock::now() > serving_since_ + max_network_wait) return true;
    return (in_background_ || from_network) &&
           status_.with([this](const Status& now) { return now.source_changes != served_source_changes_; });
}

// Switching to no source at all drops the unsaved cells.
void Storyboard::switch_source(const std::string& source) {
    if (source == board_.source) return;
    if (!source.empty()) save_cells();
    if (job_) queue_.cancel_jobs_before(*job_ + 1);
    job_.reset();
    if (!source.empty()) close_file_elsewhere();
    decoder_.reset();
    board_.source = source;
    board_.cells.clear();
    duration_ = 0;
    file_.reset();
    dirty_ = false;
    cache_job_ = {};
    status_.with([&](Status& status) {
        status.current = source;
        status.layered = false;
    });
}

// As its disk may have fallen silent. Without a thread it is closed here. A link stays open.
void Storyboard::close_file_elsewhere() {
    if (decoder_ && path_of_source(board_.source))
        static_cast<void>(platform::start_detached_thread("film-close", [film = std::move(decoder_)] {}));
}

void Storyboard::watch_open_film() {
    if (film_is_watched_) return;
    auto work = [this, job = queue_.enqueue().number()] { close_film_when_unused(job); };
    auto watch = platform::start_thread("film-watch", std::move(work));
    if (!watch) return;  // the next opening tries again
    film_watch_ = *std::move(watch);
    film_is_watched_ = true;
}

void Storyboard::close_film_when_unused(RequestQueue::Number job) {
    Clock::time_point last_use;
    while (true) {
        const bool stopped = !queue_.sleep(job, film_check_interval);
        const Lock held = lock();
        if (!stopped && std::exchange(last_use, serving_since_) != serving_since_) continue;
        close_file_elsewhere();
        film_is_watched_ = false;
        return;
    }
}

void Storyboard::load_cells(double duration) {
    auto file = cache_.thumb_file_path(board_.source);
    const bool film_changed = file_ && file && *file_ != *file;
    const double spacing = storyboard_spacing(duration);
    if (film_changed) {
        decoder_.reset();
        cache_job_.film = {};
    }
    if (film_changed || std::abs(spacing - board_.spacing) > spacing_tolerance) board_.cells.clear();
    board_.spacing = spacing;
    duration_ = duration;
    file_ = std::move(file);
    if (file_ && cache_job_.film.path.empty()) cache_job_.film = identify_film(board_.source);

    auto saved = file_ ? ThumbCache::read(*file_) : std::nullopt;
    // One that was begun when the film was taken for shorter may end too early.
    const double last_cell = (storyboard_cell_count(duration, spacing) - 1) * spacing;
    const bool is_usable = saved && saved->spacing * max_storyboard_cells > last_cell;
    dirty_ = !is_usable && !board_.cells.empty();  // they may have been forgotten on the disk alone
    if (!is_usable) return;
    board_.spacing = saved->spacing;
    board_.cells = std::move(saved->cells);
    if (board_.has_pq_layers()) note_layered(true);
}

void Storyboard::save_cells() {
    if (!dirty_ || !file_) return;
    const auto written = cache_.write(*file_, board_, cache_job_);
    if (!written) platform::log_warn("media", "a storyboard was not saved: {}", written.error().message());
    dirty_ = !written.value_or(false);
}

Result<FrameSource*> Storyboard::open_decoder() {
    const bool usable = decoder_ && decoder_->input().guard().verdict() == ReadVerdict::no;
    if (usable && (decoder_is_low_priority_ || !in_background_)) return decoder_.get();
    decoder_.reset();
    const bool from_network = !path_of_source(board_.source);
    ReadLimits limits{.cancelled = [this, from_network] { return should_give_up_read(from_network); }};
    QV_TRY(auto decoder, open_video_for_frames(board_.source, std::move(limits)));
    const FilmIdentity former = std::exchange(cache_job_.film, identify_film(board_.source));
    if (are_two_films(former, cache_job_.film)) {  // the new one's cells are kept once it is started
        board_.cells.clear();
        file_.reset();
    }
    decoder_ = std::make_unique<FrameSource>(std::move(decoder));
    decoder_is_low_priority_ = in_background_;
    if (!from_network) watch_open_film();
    note_layered(decoder_->transfer() != TransferKind::sdr);
    return decoder_.get();
}

Result<const FramePictures*> Storyboard::cell(std::uint32_t index) {
    if (const auto made = board_.cells.find(index); made != board_.cells.end()) return &made->second;
    QV_TRY(FrameSource* const decoder, open_decoder());
    QV_TRY(decoder->go_to_near(index * board_.spacing, board_.spacing));
    QV_TRY(auto pictures, decoder->convert_frame(WithPq::yes));
    dirty_ = true;
    return &(board_.cells[index] = std::move(pictures));
}

void Storyboard::note_layered(bool layered) {
    status_.with([layered](Status& status) { status.layered = layered; });
}

}  // namespace qv::media
