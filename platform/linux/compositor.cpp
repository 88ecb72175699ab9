#include <xcb/present.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <condition_variable>
#include <future>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "platform/composition.h"
#include "platform/linux/painter.h"
#include "platform/linux/swap_chain.h"
#include "platform/linux/x11.h"
#include "platform/log.h"
#include "platform/scene.h"
#include "platform/threads.h"
#include "platform/window.h"

namespace qv::platform {

namespace {

using namespace std::chrono_literals;

struct Blank {
    Clock::time_point at;
    std::optional<std::uint64_t> count;  // the media stream counter (MSC)
};

// Vsync timestamps from the X Present extension. The server is asked once a second; between, they are
// extrapolated.
class VsyncTracker {
public:
    explicit VsyncTracker(xcb_window_t window) : connection_(xcb_connect(nullptr, nullptr)), window_(window) {
        const auto* present = xcb_get_extension_data(connection_.get(), &xcb_present_id);
        if (present == nullptr || present->present == 0) return;
        opcode_ = present->major_opcode;
        xcb_present_select_input(connection_.get(), xcb_generate_id(connection_.get()), window_,
                                 XCB_PRESENT_EVENT_MASK_COMPLETE_NOTIFY);
    }

    // A vertical blank, when the server has reported one since the last call. Asks anew
    // when the last answer is old. Never waits.
    std::optional<Blank> blank() {
        if (opcode_ == 0) return std::nullopt;
        std::optional<Blank> blank;
        while (const x11::Event event{xcb_poll_for_event(connection_.get())}) {
            const auto& generic = x11::as<xcb_ge_generic_event_t>(*event);
            if (x11::type_of(*event) != XCB_GE_GENERIC || generic.extension != opcode_) continue;
            // The display counts microseconds on the clock that the program has, too.
            const auto& complete = x11::as<xcb_present_complete_notify_event_t>(*event);
            blank = Blank{Clock::time_point(std::chrono::microseconds(complete.ust)), complete.msc};
        }
        if (const auto now = Clock::now(); now - asked_ >= 1s) {
            asked_ = now;
            // At the next blank: a virtual display dates its answer, not the last blank.
            xcb_present_notify_msc(connection_.get(), window_, 0, 0, 1, 0);
            xcb_flush(connection_.get());
        }
        return blank;
    }

private:
    const x11::Connection connection_;
    const xcb_window_t window_;
    std::uint8_t opcode_ = 0;
    Clock::time_point asked_;
};

// What the threads that use a composition and the compositor's own thread share.
class Core final : public LinuxSwapChain::Viewer, public std::enable_shared_from_this<Core> {
public:
    Core(WindowSystem& windows, Window& window, const CompositionOptions& options)
        : windows_(windows), window_(window), options_(options) {}

    void show(std::shared_ptr<const Scene> scene) {
        watch(*scene);
        std::lock_guard lock(mutex_);
        std::swap(scene_, scene);
        changed_ = true;
        wake_.notify_one();
    }
    void repaint() {
        std::lock_guard lock(mutex_);
        changed_ = true;
        wake_.notify_one();
    }
    void swap_chain_presented() override { repaint(); }
    void swap_chain_shown() override { count_frame(Clock::now(), window_.state().client.size()); }
    std::unique_lock<std::mutex> hold() { return std::unique_lock(painting_); }
    void reserve(Size size) {
        // The frame that needs the memory tries again, and reports a failure.
        if (paints_in_memory_) static_cast<void>(canvas_.reserve(size));
    }

    void stop() {
        std::lock_guard lock(mutex_);
        stop_ = true;
        wake_.notify_one();
    }

    void wait_for_frame() {
        std::unique_lock lock(mutex_);
        const auto before = last_.number;
        shown_.wait_for(lock, period_, [&] { return last_.number != before; });
    }
    ShownFrame last_frame() const {
        std::lock_guard lock(mutex_);
        return last_;
    }
    VsyncTiming vsync() const {
        std::lock_guard lock(mutex_);
        const Clock::time_point blank = last_blank(Clock::now());
        const auto since = static_cast<std::uint64_t>((blank - blank_.at) / period_);
        return {blank, period_, blank_.count ? std::optional(*blank_.count + since) : std::nullopt};
    }
    void on_frame(std::function<void(const ShownFrame&)> listener) {
        std::lock_guard lock(mutex_);
        frame_listener_ = std::move(listener);
    }
    void on_lost(std::function<void(const Error&)> listener) {
        std::lock_guard lock(mutex_);
        lost_listener_ = std::move(listener);
    }

    Result<Picture> read_picture() {
        std::promise<Result<Picture>> promise;
        auto answer = promise.get_future();
        {
            std::lock_guard lock(mutex_);
            if (stop_) return fail("the window is closing", ErrorKind::closed);
            readers_.push_back(std::move(promise));
            wake_.notify_one();
        }
        return answer.get();
    }

    // The compositor's thread.
    void run() {
        VsyncTracker tracker(window_.id());
        open_painter();
        Clock::time_point last;
        bool moving = false;
        for (;;) {
            std::shared_ptr<const Scene> scene;
            std::vector<std::promise<Result<Picture>>> readers;
            {
                std::unique_lock lock(mutex_);
                wake_.wait(lock, [&] { return stop_ || changed_ || moving || !readers_.empty(); });
                // One frame for each refresh; a little early is in time, for what comes in at that very
                // rate.
                wake_.wait_until(lock, last + period_ - 1ms, [&] { return stop_ || !readers_.empty(); });
                if (stop_) break;
            }
            std::unique_lock painting = hold();
            window_.frame_begins();
            {
                std::lock_guard lock(mutex_);
                scene = scene_;
                readers.swap(readers_);
                changed_ = false;
            }
            last = Clock::now();
            const WindowState state = window_.state();
            read_refresh(state.client);
            moving = false;
            const auto quads = scene->quads(state.client.size(), last, moving);
            for (auto& reader : readers) reader.set_value(read(quads, state.client.size(), painting));
            // Nobody sees a hidden window, but its animations go on and its frames count.
            const bool done = !state.visible || state.minimised || paint(quads, state.client.size());
            painting.unlock();
            if (!done) {
                wait_for_owed_frame();
                continue;
            }
            count_frame(last, state.client.size());
            if (const auto blank = tracker.blank()) {
                std::lock_guard lock(mutex_);
                blank_ = *blank;
            }
        }
        std::vector<std::promise<Result<Picture>>> readers;
        {
            std::lock_guard lock(mutex_);
            readers.swap(readers_);
        }
        for (auto& reader : readers) reader.set_value(fail("the window is closing", ErrorKind::closed));
        painter_.reset();
    }

private:
    void watch(const Scene& scene) {
        if (const auto* swap_chain = std::get_if<std::shared_ptr<SwapChain>>(&scene.look.content);
            swap_chain && *swap_chain)
            static_cast<LinuxSwapChain&>(**swap_chain).set_viewer(weak_from_this());
        for (const Scene& child : scene.children) watch(child);
    }

    void open_painter() {
        const bool in_memory = options_.in_memory.value_or(SwapChain::prefers_memory());
        auto painter = in_memory ? make_memory_painter(window_.id(), canvas_) : make_gl_painter(window_.id());
        paints_in_memory_ = in_memory || !painter;
        if (!painter && !in_memory) {
            log_warn("window", "drawing without the graphics card: {}", painter.error().message());
            painter = make_memory_painter(window_.id(), canvas_);
        }
        if (painter) {
            painter_ = *std::move(painter);
        } else {
            log_error("window", "nothing can be shown: {}", painter.error().message());
        }
    }

    // False when a frame must come first.
    bool paint(const std::vector<Quad>& quads, Size size) {
        if (!painter_ || size.empty()) return true;
        const auto shown = painter_->show(quads, size);
        if (shown) {
            last_error_.clear();
            return *shown;
        }
        // The same may befall each frame from here on.
        const std::string error = shown.error().message();
        if (std::exchange(last_error_, error) != error)
            log_error("window", "a picture was not shown: {}", error);
        if (shown.error().kind() == ErrorKind::closed) replace_painter(shown.error());
        return true;
    }

    Result<Picture> read(const std::vector<Quad>& quads, Size size, std::unique_lock<std::mutex>& painting) {
        if (size.empty()) return fail("the window has no size");
        for (;;) {
            if (!painter_) return fail("nothing can be shown", ErrorKind::closed);
            QV_TRY(auto picture, painter_->picture(quads, size));
            if (picture) return *std::move(picture);
            painting.unlock();
            wait_for_owed_frame();
            painting.lock();
        }
    }

    // Until a swap chain has presented, or a little while.
    void wait_for_owed_frame() {
        std::unique_lock lock(mutex_);
        wake_.wait_for(lock, 20ms, [&] { return stop_ || changed_; });
        changed_ = true;
    }

    void replace_painter(const Error& error) {
        std::unique_lock lock(mutex_);
        const auto listener = lost_listener_;
        lock.unlock();
        painter_.reset();
        open_painter();
        if (listener) listener(error);
        if (painter_) repaint();
    }

    // With the lock held.
    Clock::time_point last_blank(Clock::time_point now) const {
        return blank_.at + (now - blank_.at) / period_ * period_;
    }

    void count_frame(Clock::time_point began, Size size) {
        std::unique_lock lock(mutex_);
        const auto now = Clock::now();
        last_ = {last_.number + 1, options_.exact_feedback ? last_blank(now) + period_ : now, began, size};
        const ShownFrame frame = last_;
        const auto listener = frame_listener_;
        shown_.notify_all();
        lock.unlock();
        if (listener) listener(frame);
    }

    void read_refresh(const Rect& place) {
        const auto display = windows_.displays().nearest(place);
        const double refresh =
            display && display->refresh >= 20 && display->refresh <= 1000 ? display->refresh : 60;
        std::lock_guard lock(mutex_);
        period_ = std::chrono::nanoseconds(std::llround(1e9 / refresh));
    }

    WindowSystem& windows_;
    Window& window_;
    const CompositionOptions options_;
    CanvasMemory canvas_;
    std::atomic<bool> paints_in_memory_ = false;
    std::unique_ptr<Painter> painter_;  // the compositor's thread's own
    std::string last_error_;            // likewise; empty when the last frame was shown
    std::mutex painting_;  // makes a frame and the callers of `hold` take turns; taken before `mutex_`

    mutable std::mutex mutex_;
    std::condition_variable wake_;
    std::condition_variable shown_;
    std::shared_ptr<const Scene> scene_ = std::make_shared<Scene>();
    bool changed_ = true;
    bool stop_ = false;
    std::vector<std::promise<Result<Picture>>> readers_;
    ShownFrame last_;
    Blank blank_;
    std::chrono::nanoseconds period_ = 16'666'667ns;
    std::function<void(const ShownFrame&)> frame_listener_;
    std::function<void(const Error&)> lost_listener_;
};

class Compositor final : public Composition {
public:
    Compositor(WindowSystem& windows, Window& window, const CompositionOptions& options)
        : window_(window),
          tree_(std::make_shared<detail::Tree>()),
          root_(tree_->create()),
          core_(std::make_shared<Core>(windows, window, options)) {}

    Result<> start() {
        QV_TRY(thread_, start_thread("qv-compositor", [core = core_] { core->run(); }));
        window_.on_repaint([core = core_] { core->repaint(); });
        return {};
    }
    ~Compositor() override {
        window_.on_repaint(nullptr);
        core_->stop();
    }

    Visual& root() override { return *root_; }
    std::shared_ptr<Visual> create_visual() override { return tree_->create(); }
    void commit() override {
        std::lock_guard lock(commit_mutex_);
        core_->show(std::make_shared<Scene>(tree_->scene(*root_)));
    }
    std::unique_lock<std::mutex> hold() override { return core_->hold(); }
    void reserve(Size size) override { core_->reserve(size); }
    void wait_for_frame() override { core_->wait_for_frame(); }
    ShownFrame last_frame() const override { return core_->last_frame(); }
    VsyncTiming vsync() const override { return core_->vsync(); }
    void on_frame(std::function<void(const ShownFrame&)> listener) override {
        core_->on_frame(std::move(listener));
    }
    void on_lost(std::function<void(const Error&)> listener) override { core_->on_lost(std::move(listener)); }
    Result<Picture> read_picture() override { return core_->read_picture(); }

private:
    Window& window_;
    const std::shared_ptr<detail::Tree> tree_;
    const std::shared_ptr<Visual> root_;
    const std::shared_ptr<Core> core_;
    std::mutex commit_mutex_;  // so that the later commit is the one that shows
    std::jthread thread_;      // joined first
};

}  // namespace

Result<std::unique_ptr<Composition>> Composition::create(WindowSystem& windows, Window& window,
                                                         const CompositionOptions& options) {
    auto compositor = std::make_unique<Compositor>(windows, window, options);
    QV_TRY(compositor->start());
    return compositor;
}

}  // namespace qv::platform
