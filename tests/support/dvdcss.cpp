// Takes the place of libdvdcss, which libdvdread loads by its name. Says where it would keep a disc's keys,
// and opens none.
#include <cstdio>
#include <cstdlib>

extern "C" {
void* dvdcss_open(const char*) {
    std::fprintf(stderr, "keys: <%s>\n", std::getenv("DVDCSS_CACHE"));
    return nullptr;
}
void* dvdcss_open_stream(void*, void*) { return nullptr; }
int dvdcss_close(void*) { return 0; }
int dvdcss_seek(void*, int, int) { return -1; }
int dvdcss_read(void*, void*, int, int) { return -1; }
}
