#include "platform/library.h"

#include <dlfcn.h>
#include <elf.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <fstream>

namespace qv::platform {
namespace {

TEST(Library, ReturnsTheSameFunctionsEachTime) {
    const auto once = Library::load("libm.so.6").value();
    const auto cosine = once.function<double(double)>("cos").value();
    EXPECT_EQ(cosine(0.0), 1.0);
    EXPECT_EQ(Library::load("libm.so.6")->function<double(double)>("cos"), cosine);

    const auto missing = once.function<void()>("qv_no_such_function");
    EXPECT_EQ(missing.error().kind(), ErrorKind::not_found);
    EXPECT_THAT(missing.error().message(), testing::HasSubstr("qv_no_such_function"));
    EXPECT_THAT(Library::load("/none/libmpv.so").error().message(), testing::HasSubstr("/none/libmpv.so"));
}

std::size_t resident_pages() {
    std::size_t reserved = 0;
    std::size_t resident = 0;
    std::ifstream("/proc/self/statm") >> reserved >> resident;
    return resident;
}

TEST(Library, ReleasesThePagesOfNewLibrariesButNoneThatADebuggerHasWrittenInto) {
    const std::size_t own = count_libraries();
    const auto filters = Library::load("libavfilter.so.8").value();
    Dl_info library{};
    ASSERT_NE(
        ::dladdr(reinterpret_cast<void*>(filters.function<void()>("avfilter_version").value()), &library), 0);
    auto* const header = static_cast<char*>(library.dli_fbase);
    const auto page_size = static_cast<std::size_t>(::sysconf(_SC_PAGESIZE));
    ASSERT_EQ(::mprotect(header, page_size, PROT_READ | PROT_WRITE), 0);
    char& unused = header[EI_NIDENT - 1];
    unused = 'x';
    ASSERT_EQ(::mprotect(header, page_size, PROT_READ), 0);

    const auto before = resident_pages();
    release_library_pages(own);
    EXPECT_LT(resident_pages() + 1000, before);
    EXPECT_EQ(unused, 'x');
}

}  // namespace
}  // namespace qv::platform
