#include "src/installer/package.h"

#include <archive.h>
#include <archive_entry.h>

#include <memory>
#include <ranges>
#include <set>

#include "base/text.h"
#include "platform/files.h"
#include "platform/open_file.h"
#include "platform/paths.h"
#include "src/installer/compression.h"

namespace qv::installer {

namespace fs = std::filesystem;

namespace {

using Archive = std::unique_ptr<archive, decltype(&archive_free)>;

constexpr int program_mode = 0755;
constexpr int file_mode = 0644;
constexpr int owner_may_execute = 0100;

std::unexpected<Error> failure_of(const Archive& tar) {
    const char* text = archive_error_string(tar.get());
    return fail(text ? text : "the archive is damaged", ErrorKind::invalid_input);
}

bool stays_inside(std::string_view name) {
    for (const auto part : std::views::split(name, '/')) {
        if (!platform::is_plain_name({part.begin(), part.end()})) return false;
    }
    return !name.empty();
}

// `max_bytes` bounds what a header may claim, which for a sparse file is more than the archive holds.
Result<PackedFile> read_entry(const Archive& tar, archive_entry* entry, std::size_t max_bytes) {
    if (archive_entry_filetype(entry) != AE_IFREG || archive_entry_hardlink(entry)) {
        return fail("not a plain file", ErrorKind::invalid_input);
    }
    const auto size = archive_entry_size(entry);
    if (size < 0 || std::cmp_greater(size, max_bytes))
        return fail("larger than the archive", ErrorKind::invalid_input);
    PackedFile file{.content = std::string(static_cast<std::size_t>(size), '\0'),
                    .executable = (archive_entry_perm(entry) & owner_may_execute) != 0};
    if (archive_read_data(tar.get(), file.content.data(), file.content.size()) != size)
        return failure_of(tar);
    return file;
}

Result<PackedFiles> read_entries(ByteView bytes) {
    const Archive tar(archive_read_new(), archive_free);
    if (!tar) return fail("out of memory");
    if (archive_read_support_format_tar(tar.get()) != ARCHIVE_OK ||
        archive_read_open_memory(tar.get(), bytes.data(), bytes.size()) != ARCHIVE_OK) {
        return failure_of(tar);
    }
    PackedFiles files;
    std::size_t unread = bytes.size();
    for (;;) {
        archive_entry* entry = nullptr;
        const int status = archive_read_next_header(tar.get(), &entry);
        if (status == ARCHIVE_EOF) return files;
        if (status != ARCHIVE_OK || !archive_entry_pathname(entry)) return failure_of(tar);
        const std::string name = archive_entry_pathname(entry);
        if (!stays_inside(name)) return fail("a name outside its folder: " + name, ErrorKind::invalid_input);
        QV_TRY(auto file, with_context(read_entry(tar, entry, unread), name));
        unread -= file.content.size();
        if (!files.emplace(name, std::move(file)).second)
            return fail("named twice: " + name, ErrorKind::invalid_input);
    }
}

bool is_executable(const fs::path& file) {
    std::error_code failure;
    return (fs::status(file, failure).permissions() & fs::perms::owner_exec) != fs::perms::none && !failure;
}

Result<> add_files(PackedFiles& files, const fs::path& folder, const std::string& prefix) {
    QV_TRY(const auto entries, with_context(platform::list_folder(folder), path_text(folder)));
    for (const platform::FolderEntry& entry : entries) {
        if (platform::is_folder(entry.path)) {
            QV_TRY(add_files(files, entry.path, prefix + entry.name() + "/"));
            continue;
        }
        QV_TRY(auto content,
               with_context(platform::read_file(entry.path, max_archive_bytes), path_text(entry.path)));
        files[prefix + entry.name()] = {std::move(content), is_executable(entry.path)};
    }
    return {};
}

Result<> write_durably(const PackedFile& file, const fs::path& path) {
    using platform::Access;
    QV_TRY(const auto opened, platform::File::open(path, platform::OpenFor::creating_new,
                                                   file.executable ? Access::program : Access::usual));
    QV_TRY(opened.write_at(0, file.content));
    return opened.flush();
}

la_ssize_t append_to_text(archive* /*tar*/, void* text, const void* data, std::size_t size) {
    static_cast<std::string*>(text)->append(static_cast<const char*>(data), size);
    return static_cast<la_ssize_t>(size);
}

}  // namespace

Result<PackedFiles> read_files(const fs::path& folder) {
    PackedFiles files;
    QV_TRY(add_files(files, folder, ""));
    return files;
}

Result<> write_files(const PackedFiles& files, const fs::path& folder) {
    QV_TRY(with_context(platform::create_folder(folder), path_text(folder)));
    std::set<fs::path> folders{folder};
    for (const auto& [name, file] : files) {
        fs::path parent = folder;
        for (const auto& part : fs::path(name).parent_path()) {
            parent /= part;
            if (folders.insert(parent).second) QV_TRY(with_context(platform::create_folder(parent), name));
        }
        QV_TRY(with_context(write_durably(file, folder / name), name));
    }
    for (const fs::path& made : folders) QV_TRY(platform::flush_folder(made));
    return {};
}

Result<std::string> write_archive(const PackedFiles& files) {
    std::string bytes;
    const Archive tar(archive_write_new(), archive_free);
    if (!tar) return fail("out of memory");
    // GNU's format keeps names of any length as the bytes they are, whatever the locale.
    if (archive_write_set_format_gnutar(tar.get()) != ARCHIVE_OK ||
        archive_write_open(tar.get(), &bytes, nullptr, append_to_text, nullptr) != ARCHIVE_OK) {
        return failure_of(tar);
    }
    for (const auto& [name, file] : files) {
        const std::unique_ptr<archive_entry, decltype(&archive_entry_free)> entry(archive_entry_new(),
                                                                                  archive_entry_free);
        if (!entry) return fail("out of memory");
        const auto size = static_cast<la_int64_t>(file.content.size());
        archive_entry_set_pathname(entry.get(), name.c_str());
        archive_entry_set_mode(entry.get(), AE_IFREG | (file.executable ? program_mode : file_mode));
        archive_entry_set_size(entry.get(), size);
        if (archive_write_header(tar.get(), entry.get()) != ARCHIVE_OK ||
            archive_write_data(tar.get(), file.content.data(), file.content.size()) != size) {
            return failure_of(tar);
        }
    }
    if (archive_write_close(tar.get()) != ARCHIVE_OK) return failure_of(tar);
    return bytes;
}

Result<Package> read_archive(ByteView archive) {
    QV_TRY(auto files, with_context(read_entries(archive), "the package is refused"));
    const auto manifest_file = files.find(std::string(platform::manifest_name));
    if (manifest_file == files.end()) return fail("the package has no manifest", ErrorKind::invalid_input);
    QV_TRY(auto manifest, with_context(platform::parse_package_manifest(manifest_file->second.content),
                                       "the package's manifest"));
    for (const std::string& name : {manifest.program, std::string(platform::helper_name)}) {
        const auto file = files.find(name);
        if (file == files.end() || !file->second.executable) {
            return fail("the package lacks the program " + name, ErrorKind::invalid_input);
        }
    }
    return Package{std::move(manifest), std::move(files)};
}

Result<std::string> load_archive(const fs::path& package_file) {
    QV_TRY(const auto packed,
           with_context(platform::read_file(package_file, max_archive_bytes), path_text(package_file)));
    return with_context(decompress(packed), path_text(package_file));
}

}  // namespace qv::installer
