// How long the viewer waits for a cast: from a load to the receiver's request, and for the segments of a
// 1080p conversion. The media server's speed beside nginx is a row of http_benchmark.
//
//     build/release/cast_benchmark
#include <fmt/core.h>

#include "bench/measure.h"
#include "net/runtime.h"
#include "platform/program.h"
#include "src/cast/state/loads.h"
#include "tests/support/eventually.h"
#include "tests/support/film.h"
#include "tests/support/temporary_folder.h"

using namespace qv;
using namespace qv::cast;

namespace {

constexpr int film_seconds = 120;

template <class Condition>
void wait_until(Condition condition) {
    if (!test::eventually(condition, std::chrono::minutes(5))) throw std::runtime_error("timed out");
}

// From the call until the server has counted a request, which is looked for every 2 ms.
void measure_load(const std::shared_ptr<CastState>& state, const test::TemporaryFolder& folder) {
    test::make_film(folder / "short.mkv", "1");
    auto receiver = platform::start_program({.program = "/usr/bin/python3",
                                             .arguments = {QV_SOURCE_FOLDER "/tests/support/cast_receiver.py",
                                                           "127.0.77.2", folder.path()},
                                             .output = platform::Stream::pipe})
                        .value();
    receiver.output.next_line();
    state->receiver.connect({.ip = "127.0.77.2", .port = 8009});
    const auto is_in = [&](std::string_view word) {
        return state->receiver.session()->status->get().state == word;
    };
    wait_until([&] { return is_in("connected"); });
    for (int round = 0; round < 3; ++round) {
        const double fetched = bench::wall_ms([&] {
            net::block_on(load_file_on_receiver(state, state->loads.take_ticket(), folder / "short.mkv",
                                                std::nullopt, {}))
                .value();
            wait_until([&] { return state->server.fetches() > 0; });
        });
        fmt::print("load: first request after {:.1f} ms\n", fetched);
        wait_until([&] { return is_in("ended"); });
    }
}

void measure_conversion(CastState& state, const test::TemporaryFolder& folder) {
    test::run_ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=1920x1080:r=24:d=4", "-f", "lavfi", "-i", "sine=d=4",
                      "-c:v", "mpeg4", "-q:v", "5", "-c:a", "ac3", folder / "part.mkv"});
    test::run_ffmpeg({"-stream_loop", std::to_string(film_seconds / 4 - 1), "-i", folder / "part.mkv", "-c",
                      "copy", folder / "film.mkv"});
    fmt::print("1080p: first segment after {:.0f} ms\n", bench::wall_ms([&] {
                   state.conversions.run_conversion_job({folder / "film.mkv"}, state.conversions.supersede())
                       .value();
               }));
    const auto job = state.conversions.current().value().job;
    const auto wait_for = [&](std::uint64_t segment) {
        if (net::block_on(job->wait_for_segment(segment, media::Restart::allowed)) !=
            media::SegmentWait::ready) {
            throw std::runtime_error("no segment");
        }
    };
    wait_for(3);
    fmt::print("1080p: {:.1f} times as fast as the film\n", job->progress().speed);
    fmt::print("1080p: a segment far ahead after {:.0f} ms\n", bench::wall_ms([&] { wait_for(25); }));
}

}  // namespace

int main() {
    platform::begin_program();
    const test::TemporaryFolder folder;
    const auto state = std::make_shared<CastState>(folder.path(), nullptr);
    measure_load(state, folder);
    measure_conversion(*state, folder);
    state->shut_down();
}
