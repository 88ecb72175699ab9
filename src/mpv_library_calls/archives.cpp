// mpv closes an archive that it cannot read on in, as where only half of it has come, and opens it anew when
// the film is sought in next. It aborts there unless the archive's file has been rewound, so that is done
// here. A link's server may be gone by then, so it is asked only when mpv reads on.
#include <archive.h>

#include <cstdint>
#include <map>
#include <set>

#include "platform/locked.h"
#include "src/media/decode/libav.h"
#include "src/mpv_library_calls/broadcasts.h"
#include "src/mpv_library_calls/library_function.h"

namespace {

using namespace qv;

// The file of an archive that mpv has open, and mpv's functions for it.
struct ArchiveFile {
    void* file = nullptr;
    archive_open_callback* rewind = nullptr;
    archive_seek_callback* seek = nullptr;  // none where only ever the next byte can be read
    bool is_read = false;                   // mpv only tries some out, and closes their files before them
};
platform::Locked<std::map<archive*, ArchiveFile>>& archive_files() {
    static auto& files = *new platform::Locked<std::map<archive*, ArchiveFile>>;
    return files;
}

thread_local bool rewinds_archive = false;

void rewind_file(archive* opened, const ArchiveFile& file) {
    rewinds_archive = true;
    // A file in another archive that can't be read on in is only at its beginning after the second call.
    if (file.rewind(opened, file.file) != ARCHIVE_OK) file.rewind(opened, file.file);
    rewinds_archive = false;
}

// Links that are to be read from their beginning next.
platform::Locked<std::set<AVIOContext*>>& rewound_links() {
    static auto& links = *new platform::Locked<std::set<AVIOContext*>>;
    return links;
}

std::int64_t seek_link(AVIOContext* link, std::int64_t place, int origin) {
    static const auto seek = library_function<decltype(::avio_seek)>("avio_seek");
    const std::int64_t reached = seek(link, place, origin);
    if (reached >= 0) rewound_links().with([&](auto& links) { links.erase(link); });
    return reached;
}

}  // namespace

extern "C" {

int archive_read_append_callback_data(archive* opened, void* file) {
    static const auto append =
        library_function<decltype(::archive_read_append_callback_data)>("archive_read_append_callback_data");
    archive_files().with([&](auto& files) { files.try_emplace(opened, file); });  // the first of its volumes
    return append(opened, file);
}

int archive_read_set_open_callback(archive* opened, archive_open_callback* open) {
    static const auto set =
        library_function<decltype(::archive_read_set_open_callback)>("archive_read_set_open_callback");
    archive_files().with([&](auto& files) { files[opened].rewind = open; });
    return set(opened, open);
}

int archive_read_set_seek_callback(archive* opened, archive_seek_callback* seek) {
    static const auto set =
        library_function<decltype(::archive_read_set_seek_callback)>("archive_read_set_seek_callback");
    archive_files().with([&](auto& files) { files[opened].seek = seek; });
    return set(opened, seek);
}

// Leaves the file at its beginning, as mpv may close the archive without reading on.
int archive_read_open1(archive* opened) {
    static const auto open = library_function<decltype(::archive_read_open1)>("archive_read_open1");
    const int code = open(opened);
    const ArchiveFile file = archive_files().with([&](auto& files) { return files[opened]; });
    if (!file.seek) return code;
    const std::int64_t place = file.seek(opened, file.file, 0, SEEK_CUR);
    rewind_file(opened, file);
    file.seek(opened, file.file, place, SEEK_SET);  // mpv goes there when it reads on
    return code;
}

int archive_read_next_header(archive* opened, archive_entry** entry) {
    static const auto read =
        library_function<decltype(::archive_read_next_header)>("archive_read_next_header");
    archive_files().with([&](auto& files) { files[opened].is_read = true; });
    return read(opened, entry);
}

int archive_read_close(archive* opened) {
    static const auto close = library_function<decltype(::archive_read_close)>("archive_read_close");
    const int code = close(opened);
    const auto known = archive_files().with([&](auto& files) { return files.extract(opened); });
    if (known && known.mapped().seek && known.mapped().is_read) rewind_file(opened, known.mapped());
    return code;
}

std::int64_t avio_seek(AVIOContext* link, std::int64_t place, int origin) {
    if (!rewinds_archive || place != 0) return seek_link(link, place, origin);
    rewound_links().with([&](auto& links) { links.insert(link); });
    return 0;
}

int avio_read_partial(AVIOContext* link, unsigned char* buffer, int size) {
    if (rewound_links().with([&](const auto& links) { return links.contains(link); })) {
        if (const std::int64_t reached = seek_link(link, 0, SEEK_SET); reached < 0)
            return static_cast<int>(reached);
    }
    return read_link(link, buffer, size);
}

int avio_close(AVIOContext* link) {
    rewound_links().with([&](auto& links) { links.erase(link); });
    return close_link(link);
}
}
