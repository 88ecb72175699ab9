#include "src/windows/mpv/disc_trial.h"

#include <fmt/core.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <iostream>
#include <stop_token>
#include <tuple>

#include "host/event_sink.h"
#include "platform/files.h"
#include "platform/library.h"
#include "platform/log.h"
#include "platform/processes.h"
#include "platform/program.h"
#include "platform/worker_process.h"

namespace qv::windows {

namespace {

using namespace std::chrono_literals;

// The process ends with this and the title's number, of which there are 99 at most: below that, libraries may
// have ended it.
constexpr int passed = 20;

// --- In the player --------------------------------------------------------------------------------

Result<int> run_trial(std::string_view trial, const std::string& path, int title) {
    QV_TRY(const auto player, platform::program_path());
    constexpr const char* keys = "DVDCSS_CACHE";  // chosen disc by disc (mpv_library_calls/discs.cpp)
    QV_TRY(auto started,
           platform::start_program({.program = player,
                                    .arguments = {std::string(trial)},
                                    .environment = {platform::spoil_memory(), {keys, std::getenv(keys)}},
                                    .input = platform::Stream::pipe}));
    // Not among the arguments, which other users can read. If it has crashed by now, its exit code tells.
    static_cast<void>(started.input.write(ByteView(fmt::format("{}\n{}", title, path) + '\0')));
    // A damaged disc may keep it busy, and a silent disk waiting. The player's end does not wait with it.
    const std::stop_token closing = host::closing_token();
    for (;;) {
        if (const auto exit_code = started.process.wait_before(1s)) return *exit_code;
        if (closing.stop_requested()) started.process.kill();
    }
}

// --- In the other process -------------------------------------------------------------------------

// Of the processor. A good disc takes some hundredths, but libdvdcss may have to find its keys first.
constexpr auto longest_work = 3s;
constexpr auto longest_work_with_keys = 60s;

// The title that mpv plays is the longest.
struct Title {
    int number = 0;
    std::uint64_t length = 0;    // in 1/90000 s
    std::uint32_t playlist = 0;  // of a Blu-ray

    void replace_if_longer(const Title& other) {
        if (other.length > length) *this = other;
    }
};

std::uint64_t before_end(const Title& film) {
    constexpr std::uint64_t last_part = 2 * 90000;
    return film.length - std::min(film.length, last_part);
}

class DiscLibrary {
public:
    explicit DiscLibrary(platform::Library library) : library_(library) {}

    template <class Answer = int, class... Arguments>
    Answer call(const char* function, Arguments... arguments) const {
        return library_.function<Answer(Arguments...)>(function).value()(arguments...);
    }

private:
    platform::Library library_;
};

int read_dvd(const DiscLibrary& library, const char* path, int wanted_title) {
    void* dvd = nullptr;
    if (library.call("dvdnav_open", &dvd, path) == 0 || !dvd) return 0;
    library.call("dvdnav_set_readahead_flag", dvd, 1);
    library.call("dvdnav_set_PGC_positioning_flag", dvd, 1);

    int titles = 0;
    library.call("dvdnav_get_number_of_titles", dvd, &titles);
    Title film;
    for (int number = 1; number <= titles; ++number) {
        std::uint64_t* chapters = nullptr;
        std::uint64_t length = 0;
        library.call("dvdnav_describe_title_chapters", dvd, number, &chapters, &length);
        if (wanted_title == 0 || wanted_title == number) film.replace_if_longer({number, length});
        std::free(chapters);
    }
    if (film.number == 0 || library.call("dvdnav_title_play", dvd, film.number) == 0) return film.number;

    const auto read = [&](int count) {
        enum { still_frame = 2, stop = 8, wait = 13 };
        std::array<std::uint8_t, 2048> block;
        for (int event = 0, size = 0; count > 0 && event != stop; --count) {
            if (library.call("dvdnav_get_next_block", dvd, block.data(), &event, &size) == 0) return;
            if (event == still_frame) library.call("dvdnav_still_skip", dvd);
            if (event == wait) library.call("dvdnav_wait_skip", dvd);
        }
        library.call<std::int64_t>("dvdnav_get_current_time", dvd);
        std::uint32_t block_number = 0;
        std::uint32_t blocks = 0;
        library.call("dvdnav_get_position", dvd, &block_number, &blocks);
        int title = 0;
        int chapter = 0;
        library.call("dvdnav_current_title_info", dvd, &title, &chapter);
    };
    read(100);
    for (const auto& [stream_function, language_function, streams] :
         {std::tuple{"dvdnav_get_audio_logical_stream", "dvdnav_audio_stream_to_lang", 8},
          std::tuple{"dvdnav_get_spu_logical_stream", "dvdnav_spu_stream_to_lang", 32}}) {
        constexpr std::uint8_t none = 0xff;
        for (int number = 0; number < streams; ++number) {
            const auto stream =
                library.call<std::uint8_t>(stream_function, dvd, static_cast<std::uint8_t>(number));
            if (stream != none) library.call(language_function, dvd, stream);
        }
    }
    for (const std::uint64_t place : {film.length / 2, before_end(film)}) {
        library.call("dvdnav_time_search", dvd, place);
        read(100);
    }
    // To the end and what follows there, such as a menu.
    int chapters = 0;
    library.call("dvdnav_get_number_of_parts", dvd, film.number, &chapters);
    for (int count = chapters + 3; count > 0; --count)
        if (library.call("dvdnav_next_pg_search", dvd) == 0) break;
    read(100);
    return film.number;
}

// The beginning of libbluray's BLURAY_TITLE_INFO.
struct BluRayTitle {
    std::uint32_t index;
    std::uint32_t playlist;
    std::uint64_t length;
};

void read_blu_ray(const DiscLibrary& library, const char* path) {
    void* const disc = library.call<void*>("bd_open", path, nullptr);
    if (!disc) return;
    constexpr std::uint8_t relevant = 3;
    const std::uint32_t titles = library.call<std::uint32_t>("bd_get_titles", disc, relevant, 0U);
    if (titles == 0) return;
    Title film;
    for (std::uint32_t number = 0; number < titles; ++number) {
        auto* const title = library.call<BluRayTitle*>("bd_get_title_info", disc, number, 0U);
        if (!title) continue;
        film.replace_if_longer({static_cast<int>(number), title->length, title->playlist});
        library.call("bd_free_title_info", title);
    }
    library.call("bd_select_title", disc, static_cast<std::uint32_t>(film.number));

    library.call("bd_free_title_info", library.call<void*>("bd_get_playlist_info", disc, film.playlist, 0U));
    for (const std::uint64_t place : {std::uint64_t{0}, film.length / 2, before_end(film)}) {
        if (place > 0) library.call("bd_seek_time", disc, place);
        std::array<std::uint8_t, 6144> unit;
        for (int count = 0; count < 50; ++count)
            if (library.call("bd_read", disc, unit.data(), static_cast<int>(unit.size())) <= 0) break;
        library.call<std::uint64_t>("bd_tell_time", disc);
    }
    library.call<void*>("bd_get_meta", disc);
}

}  // namespace

std::optional<int> try_disc(std::string_view trial, const std::string& path, int title) {
    if (!platform::is_file(path) && !platform::is_folder(path)) return 0;
    const auto exit_code = run_trial(trial, path, title);
    if (!exit_code) {
        platform::log_warn("mpv", "a disc is opened without a trial: {}", exit_code.error().message());
        return 0;
    }
    constexpr int killed = 128;
    if (*exit_code >= passed && *exit_code < killed) return *exit_code - passed;
    if (!host::closing_token().stop_requested())
        platform::log_warn("mpv", "a damaged disc is not opened: whoever reads it crashes, or never returns");
    return std::nullopt;
}

std::optional<int> run_disc_trial(const std::vector<std::string>& arguments) {
    if (arguments.size() != 1) return std::nullopt;
    const bool is_dvd = arguments[0] == dvd_trial;
    if (!is_dvd && arguments[0] != blu_ray_trial) return std::nullopt;
    // Where libmpv brings others along, there is no trial.
    auto library = platform::Library::load(is_dvd ? "libdvdnav.so.4" : "libbluray.so.2");
    if (!library) return passed;
    int title = 0;
    std::string path;
    std::cin >> title;
    std::cin.ignore();
    std::getline(std::cin, path, '\0');
    const bool may_need_keys = is_dvd && platform::Library::load("libdvdcss.so.2");
    platform::expect_crash(may_need_keys ? longest_work_with_keys : longest_work);
    const DiscLibrary functions(*std::move(library));
    if (is_dvd) return passed + read_dvd(functions, path.c_str(), title);
    read_blu_ray(functions, path.c_str());
    return passed;
}

}  // namespace qv::windows
