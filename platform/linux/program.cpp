#include "platform/program.h"

#include <fcntl.h>
#include <semaphore.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <string>

#include "platform/environment.h"
#include "platform/folders.h"
#include "platform/linux/open_files_limit.h"
#include "platform/linux/xdg/base_folders.h"
#include "platform/open_file.h"
#include "platform/threads.h"

namespace qv::platform {

namespace {

StreamKind kind_of_stream(int descriptor) {
    struct stat info {};
    if (::fstat(descriptor, &info) != 0) return StreamKind::missing;
    if (!S_ISCHR(info.st_mode)) return StreamKind::other;
    return ::isatty(descriptor) ? StreamKind::console : StreamKind::device;
}

Result<std::filesystem::path> read_program_path() {
    std::array<char, 4096> path{};
    const ssize_t length = ::readlink("/proc/self/exe", path.data(), path.size());
    if (length < 0) return fail_system(errno);
    return std::filesystem::path(std::string_view(path.data(), static_cast<std::size_t>(length)));
}

struct AtStart {
    Result<std::filesystem::path> program = read_program_path();
    StreamKind errors = kind_of_stream(STDERR_FILENO);
};

const AtStart& at_start() {
    static const auto& start = *new AtStart;
    return start;
}

// Threads connect to the display at the same time. Without this variable libXau puts the file's name together
// for each connection, in a buffer that they share, and one that reads half a name is refused.
void name_display_password_file() {
    const char* const home = std::getenv("HOME");
    if (home != nullptr) ::setenv("XAUTHORITY", (std::string(home) + "/.Xauthority").c_str(), 0);
}

// After `sudo -E` and `su -m` the environment still names the home and other folders of another user.
// Libraries keep things in them, too. XDG_RUNTIME_DIR stays, as sound may come by it.
void leave_folders_of_others() {
    const char* const home = std::getenv("HOME");
    if (home == nullptr || !is_closed_to_root(home)) return;
    // That user's sound server lets in who knows its cookie.
    ::setenv("PULSE_COOKIE", (std::string(home) + "/.config/pulse/cookie").c_str(), 0);
    if (const auto own = xdg::home_in_user_entry())
        ::setenv("HOME", own->c_str(), 1);
    else
        ::unsetenv("HOME");
    for (const char* const name : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME", "XDG_STATE_HOME",
                                   "APPDATA", "LOCALAPPDATA", "QVUI_DATA_DIR", "TMPDIR"}) {
        const char* const folder = std::getenv(name);
        if (folder != nullptr && is_closed_to_root(folder)) ::unsetenv(name);
    }
}

// mpv tries SDL where no other sound output works. SDL's own way to PulseAudio crashes on a server that has
// lost its last output.
void keep_sdl_from_pulseaudio() { ::setenv("SDL_AUDIODRIVER", "alsa", 0); }

// To be changed later, while threads read the environment: a new variable could move the others then. Empty,
// it counts as not set.
void make_room_for_dvd_keys_folder() { ::setenv("DVDCSS_CACHE", "", 0); }

// All that the handler of a signal may touch.
sem_t end_requests;
std::atomic<int> last_end_request = 0;
static_assert(std::atomic<int>::is_always_lock_free);

void note_end_request(int signal) {
    const int error = errno;
    last_end_request = signal;
    ::sem_post(&end_requests);
    errno = error;
}

}  // namespace

void begin_program() {
    name_display_password_file();
    leave_folders_of_others();  // the password stays where it is
    keep_sdl_from_pulseaudio();
    make_room_for_dvd_keys_folder();
    at_start();
    // The system gives a new descriptor the lowest free number: these three first of all.
    int number = 0;
    while (number >= 0 && number <= STDERR_FILENO) number = ::open("/dev/null", O_RDWR);
    if (number >= 0) ::close(number);

    std::signal(SIGPIPE, SIG_IGN);
    std::signal(SIGXFSZ, SIG_IGN);
    raise_open_files_limit();
    name_user_folders();
}

Result<std::filesystem::path> program_path() { return at_start().program; }

bool program_has_left(const std::filesystem::path& path) {
    const auto now = read_program_path();
    return now && *now != path;
}

std::vector<std::string> take_arguments(int count, char** arguments) {
    std::vector<std::string> words;
    for (char* word : std::span(arguments, static_cast<std::size_t>(count)).subspan(1)) {
        words.emplace_back(word);
        if (!words.back().starts_with('-')) std::memset(word, 0, words.back().size());
    }
    return words;
}

Error replace_program(const std::filesystem::path& program, std::span<const std::string> arguments) {
    const auto pointers_to = [](std::vector<std::string>& texts) {
        std::vector<char*> pointers;
        pointers.reserve(texts.size() + 1);
        for (std::string& text : texts) pointers.push_back(text.data());
        pointers.push_back(nullptr);
        return pointers;
    };
    std::vector<std::string> words{program.native()};
    words.insert(words.end(), arguments.begin(), arguments.end());
    auto environment = child_environment({});
    ::execve(program.c_str(), pointers_to(words).data(), pointers_to(environment).data());
    return Error::from_system(errno);
}

std::uint32_t process_id() { return static_cast<std::uint32_t>(::getpid()); }

std::string user_identity() { return std::to_string(::geteuid()); }

Result<> on_end_request(std::function<void(std::string_view reason)> end) {
    ::sem_init(&end_requests, 0, 0);
    QV_TRY(start_detached_thread("qv-signals", [end = std::move(end)] {
        while (true) {
            if (::sem_wait(&end_requests) == 0) end(::sigdescr_np(last_end_request));
        }
    }));
    for (const int request : {SIGHUP, SIGINT, SIGTERM}) {
        struct sigaction present {};
        ::sigaction(request, nullptr, &present);
        // Whoever started the program may have it ignore one, as `nohup` does.
        if (present.sa_handler != SIG_IGN) std::signal(request, note_end_request);
    }
    return {};
}

void stop_following_end_requests() {
    for (const int request : {SIGHUP, SIGINT, SIGTERM}) {
        if (std::signal(request, SIG_DFL) == SIG_IGN) std::signal(request, SIG_IGN);
    }
}

StreamKind standard_error_kind() { return at_start().errors; }

Result<> send_output_to(const File& file) {
    // What is written through these two comes from several places, which all mean "at the end".
    if (::fcntl(file.descriptor(), F_SETFL, O_APPEND) != 0) return fail_system(errno);
    for (int stream : {STDOUT_FILENO, STDERR_FILENO}) {
        if (::dup2(file.descriptor(), stream) < 0) return fail_system(errno);
    }
    return {};
}

}  // namespace qv::platform
