#include "platform/program.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <string_view>

#include "platform/folders.h"
#include "platform/linux/open_files.h"
#include "platform/open_file.h"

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
    StreamKind output = kind_of_stream(STDOUT_FILENO);
    StreamKind errors = kind_of_stream(STDERR_FILENO);
};

const AtStart& at_start() {
    static const auto& start = *new AtStart;
    return start;
}

}  // namespace

void begin_program() {
    at_start();
    // The system gives a new descriptor the lowest free number: these three first of all.
    int number = 0;
    while (number >= 0 && number <= STDERR_FILENO) number = ::open("/dev/null", O_RDWR);
    if (number >= 0) ::close(number);

    std::signal(SIGPIPE, SIG_IGN);
    raise_open_files_limit();
    name_user_folders();
}

Result<std::filesystem::path> program_path() { return at_start().program; }

std::uint32_t process_id() { return static_cast<std::uint32_t>(::getpid()); }

std::string user_identity() { return std::to_string(::geteuid()); }

StreamKind standard_output_kind() { return at_start().output; }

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
