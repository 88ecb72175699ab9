// What it costs to bring 60 frames a second of 1920x1080 into a window, on each road that a swap chain can
// take. The processor time is that of this program and of the display that it draws on.
#include <fmt/core.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <fstream>
#include <string>
#include <thread>

#include "platform/composition.h"
#include "platform/window.h"
#include "tests/support/process_status.h"
#include "tests/support/virtual_display.h"

using namespace qv;
using namespace qv::platform;

namespace {

constexpr Size size{1920, 1080};
constexpr auto length = std::chrono::seconds(3);
constexpr auto period = std::chrono::nanoseconds(16'666'667);

double own_seconds() {
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    const auto seconds = [](const timeval& time) {
        return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
    };
    return seconds(usage.ru_utime) + seconds(usage.ru_stime);
}

struct Road {
    const char* name;
    bool drawn;      // by OpenGL, else filled in memory
    bool in_memory;  // what the compositor does
    bool covered;    // a small rectangle lies over the picture
};

Result<> measure(const Road& road, const test::VirtualDisplay& display) {
    QV_TRY(const auto windows, WindowSystem::open());
    QV_TRY(const auto window, windows->create({.size = size, .position = Point{0, 0}}));
    window->show();
    QV_TRY(const auto composition, Composition::create(*windows, *window, {.in_memory = road.in_memory}));
    const auto over = composition->create_visual();
    over->set_content(SolidColour{{1, 1, 1, 0.5}, {400, 60}});
    if (road.covered) composition->root().add(over);

    Result<> result;
    std::jthread owner([&] {
        result = [&]() -> Result<> {
            std::unique_ptr<GraphicsDevice> device;
            std::optional<GraphicsDevice::Use> use;
            std::shared_ptr<SwapChain> swap_chain;
            void (*clear)(unsigned) = nullptr;
            void (*clear_colour)(float, float, float, float) = nullptr;
            void (*bind)(unsigned, unsigned) = nullptr;
            if (road.drawn) {
                QV_TRY(device, GraphicsDevice::create());
                QV_TRY(auto held, device->use());
                use.emplace(std::move(held));
                QV_TRY(swap_chain, SwapChain::drawn(*device, size));
                clear = reinterpret_cast<decltype(clear)>(device->function("glClear"));
                clear_colour = reinterpret_cast<decltype(clear_colour)>(device->function("glClearColor"));
                bind = reinterpret_cast<decltype(bind)>(device->function("glBindFramebuffer"));
            } else {
                QV_TRY(swap_chain, SwapChain::in_memory(size));
            }
            composition->root().set_content(swap_chain);
            composition->commit();

            const auto show_one = [&](int number) -> Result<> {
                QV_TRY(const Canvas canvas, swap_chain->begin());
                if (road.drawn) {
                    bind(0x8D40, canvas.framebuffer);
                    clear_colour(static_cast<float>(number % 60) / 60, 0.3F, 0.3F, 1);
                    clear(0x4000);
                } else {
                    std::ranges::fill(canvas.pixels, static_cast<std::byte>(number));
                }
                return swap_chain->present();
            };
            for (int i = 0; i < 10; ++i) {  // until the road is taken
                QV_TRY(show_one(i));
                composition->wait_for_frame();
            }
            const double own = own_seconds();
            const auto server_seconds = [&] {
                return test::ProcessStatus(static_cast<std::uint32_t>(display.process()))
                           .processor_time()
                           .count() /
                       1000;
            };
            const double server = server_seconds();
            const auto shown = composition->last_frame().number;
            const auto start = Clock::now();
            int offered = 0;
            for (auto next = start; next - start < length;
                 next = std::max(next + period, Clock::now() - period)) {
                std::this_thread::sleep_until(next);
                QV_TRY(show_one(offered++));
            }
            const double seconds = std::chrono::duration<double>(Clock::now() - start).count();
            const double per_picture = 1000.0 / offered;
            fmt::print("{:<58} {:5.1f} a second, {:6.2f} ms here + {:5.2f} ms in the display for each\n",
                       road.name, static_cast<double>(composition->last_frame().number - shown) / seconds,
                       (own_seconds() - own) * per_picture, (server_seconds() - server) * per_picture);
            return {};
        }();
        windows->quit();
    });
    QV_TRY(windows->run());
    owner.join();
    return result;
}

}  // namespace

int main() {
    const test::VirtualDisplay display;
    for (const Road& road : {
             Road{"memory, straight into the window", false, true, false},
             Road{"memory, painted with something over it", false, true, true},
             Road{"OpenGL, read back into memory", true, true, false},
             Road{"OpenGL, read back and painted with something over it", true, true, true},
             Road{"OpenGL, straight into the window", true, false, false},
             Road{"OpenGL, copied into the window with something over it", true, false, true},
         })
        if (const auto measured = measure(road, display); !measured)
            fmt::print("{:<58} {}\n", road.name, measured.error().message());
}
