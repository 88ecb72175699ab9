#include "src/windows/render_thread.h"

#include <memory>
#include <optional>
#include <utility>

#include "platform/graphics.h"
#include "platform/log.h"
#include "src/windows/mpv_renderer.h"
#include "src/windows/player_state.h"

namespace qv::windows {

namespace {

using platform::log_line;
using platform::PresentationChain;

// Draws until the core ends.
class Drawing {
public:
    static Result<std::unique_ptr<Drawing>> begin(const CoreTask& task) {
        auto drawing = std::unique_ptr<Drawing>(new Drawing(task));
        if (!PresentationChain::prefers_memory()) {
            QV_TRY(drawing->device_, platform::GraphicsDevice::create());
            QV_TRY(auto use, drawing->device_->use());
            drawing->use_.emplace(std::move(use));
        }
        QV_TRY(drawing->renderer_,
               MpvRenderer::create(task.mpv, task.player.render_signal, drawing->device_.get()));
        return drawing;
    }
    ~Drawing() {
        if (chain_) chain_->on_redraw(nullptr);
        player_.layer.clear();
    }

    void run() {
        while (!task_.stop.stop_requested()) {
            player_.render_signal.wait(platform::Deadline::never());
            if (auto drawn = turn(); !drawn) log_line("[quorvane mpv] {}", drawn.error().message());
        }
    }

private:
    explicit Drawing(const CoreTask& task) : task_(task), player_(task.player) {}

    Result<> turn() {
        const bool news = renderer_->has_news();
        const auto size = player_.layer.wanted_size();
        const bool redraw = size && player_.render_signal.take_redraw();
        if (!news && !redraw) return {};
        if (!size) {
            renderer_->skip();
            renderer_->shown();
            return {};
        }
        const bool new_chain = !chain_ || chain_->size() != *size;
        if (new_chain) QV_TRY(make_chain(*size));
        QV_TRY(const platform::Canvas canvas, chain_->begin());
        const auto until = news && !redraw && !renderer_->next().follows_display ? Until::due : Until::drawn;
        const auto drawn = renderer_->draw(canvas, chain_->format(), until);
        renderer_->shown();
        QV_TRY(drawn);
        QV_TRY(chain_->present());
        if (new_chain) player_.layer.show(chain_, *size);
        return {};
    }

    Result<> make_chain(platform::Size size) {
        if (chain_) chain_->on_redraw(nullptr);
        QV_TRY(chain_,
               device_ ? PresentationChain::drawn(*device_, size) : PresentationChain::in_memory(size));
        chain_->on_redraw([&signal = player_.render_signal] { signal.ring(Redraw::yes); });
        return {};
    }

    const CoreTask& task_;
    PlayerState& player_;
    std::unique_ptr<platform::GraphicsDevice> device_;
    std::optional<platform::GraphicsDevice::Use> use_;
    std::unique_ptr<MpvRenderer> renderer_;
    std::shared_ptr<PresentationChain> chain_;
};

}  // namespace

void run_render_thread(const CoreTask& task, std::promise<Result<>> started) {
    const std::stop_callback wake(task.stop, [&] { task.player.render_signal.ring(); });
    auto drawing = Drawing::begin(task);
    if (!drawing) return started.set_value(fail(drawing.error()));
    started.set_value({});
    (*drawing)->run();
}

}  // namespace qv::windows
