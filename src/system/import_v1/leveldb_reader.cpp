#include "src/system/import_v1/leveldb_reader.h"

#include <leveldb/c.h>

#include <memory>

#include "base/text.h"
#include "platform/files.h"
#include "platform/library.h"
#include "platform/paths.h"
#include "src/system/import_v1/leveldb_log.h"

namespace qv::system {
namespace {

namespace fs = std::filesystem;

// A log is begun anew at 4 MiB, and a web view stores about 10 MiB for a page.
constexpr std::uint64_t max_log_size = 256 << 20;

#define QV_LEVELDB_FUNCTIONS(X)         \
    X(options_create)                   \
    X(options_set_paranoid_checks)      \
    X(options_destroy)                  \
    X(open)                             \
    X(close)                            \
    X(readoptions_create)               \
    X(readoptions_set_verify_checksums) \
    X(readoptions_destroy)              \
    X(create_iterator)                  \
    X(iter_seek_to_first)               \
    X(iter_valid)                       \
    X(iter_next)                        \
    X(iter_key)                         \
    X(iter_value)                       \
    X(iter_get_error)                   \
    X(iter_destroy)                     \
    X(free)

struct LibLevelDb {
// NOLINTNEXTLINE(bugprone-macro-parentheses): the name of a member
#define QV_DECLARE(name) decltype(&::leveldb_##name) name;
    QV_LEVELDB_FUNCTIONS(QV_DECLARE)
#undef QV_DECLARE

    // Takes over an error text of the library; null means success.
    Result<> check(char* error) const {
        const std::unique_ptr<char, decltype(free)> text(error, free);
        if (text) return fail(lossy_utf8(text.get()));
        return {};
    }
};

Result<LibLevelDb> load_leveldb() {
    QV_TRY(auto library, platform::Library::load("libleveldb.so.1d"));
    LibLevelDb lib{};
#define QV_BIND(name) QV_TRY(library.bind(lib.name, "leveldb_" #name));
    QV_LEVELDB_FUNCTIONS(QV_BIND)
#undef QV_BIND
    return lib;
}

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

// The MANIFEST names the tables, so with its end any number of entries may be lost.
Result<> check_manifest(const fs::path& folder) {
    QV_TRY(const std::string current,
           with_context(platform::read_file(folder / "CURRENT", max_log_size), "CURRENT"));
    const std::string name = lossy_utf8(trim_end(current));
    if (!platform::is_plain_name(name)) return fail("CURRENT is damaged");
    QV_TRY(const std::string manifest, with_context(platform::read_file(folder / name, max_log_size), name));
    if (intact_log_size(manifest) != manifest.size()) return fail(name + " is damaged");
    return {};
}

// A write that a crash tore has never counted, but the strict checks would refuse it.
Result<> drop_torn_writes(const fs::path& folder) {
    QV_TRY(const auto entries, platform::list_folder(folder));
    for (const platform::FolderEntry& entry : entries) {
        if (entry.path.extension() != ".log") continue;
        const std::string name = lossy_utf8(entry.name());
        QV_TRY(const std::string log, with_context(platform::read_file(entry.path, max_log_size), name));
        const auto size = intact_log_size(log);
        if (!size) return fail(name + " is damaged");
        if (*size < log.size())
            QV_TRY(platform::replace_file(entry.path, log.substr(0, *size), {.durable = false}));
    }
    return {};
}

// Only the strict checks notice a table with a damaged index.
Result<Owned<leveldb_t>> open_database(const LibLevelDb& lib, const fs::path& folder) {
    const Owned<leveldb_options_t> options(lib.options_create(), lib.options_destroy);
    lib.options_set_paranoid_checks(options.get(), 1);
    char* error = nullptr;
    Owned<leveldb_t> database(lib.open(options.get(), folder.c_str(), &error), lib.close);
    QV_TRY(lib.check(error));
    return database;
}

}  // namespace

Result<> read_leveldb(const fs::path& folder,
                      const std::function<void(std::string_view key, std::string_view value)>& visit) {
    QV_TRY(const LibLevelDb lib, load_leveldb());
    QV_TRY(check_manifest(folder));
    QV_TRY(drop_torn_writes(folder));
    QV_TRY(const auto database, open_database(lib, folder));

    const Owned<leveldb_readoptions_t> read_options(lib.readoptions_create(), lib.readoptions_destroy);
    lib.readoptions_set_verify_checksums(read_options.get(), 1);
    const Owned<leveldb_iterator_t> entry(lib.create_iterator(database.get(), read_options.get()),
                                          lib.iter_destroy);
    for (lib.iter_seek_to_first(entry.get()); lib.iter_valid(entry.get()) != 0; lib.iter_next(entry.get())) {
        std::size_t key_size = 0;
        std::size_t value_size = 0;
        const char* key = lib.iter_key(entry.get(), &key_size);
        const char* value = lib.iter_value(entry.get(), &value_size);
        visit({key, key_size}, {value, value_size});
    }
    char* error = nullptr;
    lib.iter_get_error(entry.get(), &error);
    return lib.check(error);
}

}  // namespace qv::system
