#include "platform/library.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <link.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdint>
#include <ranges>
#include <span>
#include <vector>

#include "base/text.h"
#include "platform/descriptor.h"
#include "platform/files.h"
#include "platform/paths.h"
#include "platform/processes.h"

namespace qv::platform {

namespace {

// Each release interrupts all threads for a moment, which smaller libraries are not worth.
constexpr std::size_t smallest_released = 128 * 1024;

// What a debugger or a driver has written into a library, such as a breakpoint, would be lost with its page.
bool is_as_in_file(const Descriptor& page_map, std::uintptr_t first_page, std::size_t count) {
    std::vector<std::uint64_t> pages(count);
    const std::size_t bytes = count * sizeof(pages[0]);
    const auto place = static_cast<off_t>(first_page * sizeof(pages[0]));
    if (::pread(page_map.get(), pages.data(), bytes, place) != static_cast<ssize_t>(bytes)) return false;
    // The bits of /proc/PID/pagemap, as the kernel's documentation has them.
    constexpr std::uint64_t present = 1ULL << 63, swapped = 1ULL << 62, of_file = 1ULL << 61;
    return std::ranges::none_of(pages, [](std::uint64_t page) {
        return (page & swapped) != 0 || (page & (present | of_file)) == present;
    });
}

void release_pages(const dl_phdr_info& library, const Descriptor& page_map) {
    static const auto page_size = static_cast<std::uintptr_t>(::sysconf(_SC_PAGESIZE));
    // The parts that are only read come first, one behind the other.
    std::uintptr_t first = 0;
    std::uintptr_t end = 0;
    for (const auto& part : std::span(library.dlpi_phdr, library.dlpi_phnum)) {
        if (part.p_type != PT_LOAD) continue;
        if (part.p_flags & PF_W) break;
        const std::uintptr_t place = library.dlpi_addr + part.p_vaddr;
        if (end == 0) first = place / page_size;
        end = (place + part.p_memsz + page_size - 1) / page_size;
    }
    const std::size_t size = (end - first) * page_size;
    if (size >= smallest_released && is_as_in_file(page_map, first, end - first))
        ::madvise(reinterpret_cast<void*>(first * page_size), size, MADV_DONTNEED);
}

template <class Visit>
void for_each_library(Visit visit) {
    const auto step = [](dl_phdr_info* library, std::size_t, void* data) {
        (*static_cast<Visit*>(data))(*library);
        return 0;
    };
    ::dl_iterate_phdr(step, &visit);
}

}  // namespace

Result<Library> Library::load(const std::filesystem::path& path, Scope scope) {
    QV_TRY(check_path(path));
    const int visibility = scope == Scope::program ? RTLD_GLOBAL : RTLD_LOCAL;
    // As for a linked library: of the many functions that its own libraries import, few are ever called.
    void* handle = ::dlopen(path.c_str(), RTLD_LAZY | visibility);
    if (!handle) return fail(::dlerror());
    return Library(handle);
}

Result<void*> Library::find(const std::string& name) const {
    void* address = ::dlsym(handle_, name.c_str());
    if (!address) return fail(::dlerror(), ErrorKind::not_found);
    return address;
}

std::size_t count_libraries() {
    std::size_t count = 0;
    for_each_library([&](const dl_phdr_info&) { ++count; });
    return count;
}

void release_library_pages(std::size_t kept) {
    const Descriptor page_map(::open("/proc/self/pagemap", O_RDONLY | O_CLOEXEC));
    for_each_library([&, index = std::size_t{0}](const dl_phdr_info& library) mutable {
        if (index++ >= kept) release_pages(library, page_map);
    });
}

Result<> check_program_loads(const std::filesystem::path& program) {
    QV_TRY(const auto traced,
           run_program({.program = program, .environment = {{"LD_TRACE_LOADED_OBJECTS", "1"}}}));
    constexpr std::string_view missing = " => not found";
    std::string lacking;
    for (const auto part : std::views::split(traced.output, '\n')) {
        const std::string_view line = trim(std::string_view(part));
        if (line.ends_with(missing)) lacking.append(" ").append(line.substr(0, line.size() - missing.size()));
    }
    if (!lacking.empty()) return fail("this system lacks" + lacking, ErrorKind::unsupported);
    if (traced.errors.contains(": version `"))
        return fail("a library of this system is too old", ErrorKind::unsupported);
    return {};
}

std::chrono::system_clock::time_point libraries_changed_at() {
    const auto cache = file_info("/etc/ld.so.cache");  // written anew by every package with a library
    return cache ? cache->modified : std::chrono::system_clock::time_point();
}

}  // namespace qv::platform
