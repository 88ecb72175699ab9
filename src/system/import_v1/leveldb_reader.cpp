#include "src/system/import_v1/leveldb_reader.h"

#include <leveldb/c.h>

#include <memory>

#include "base/text.h"
#include "platform/library.h"

namespace qv::system {
namespace {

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
#define QV_BIND(name) QV_TRY(lib.name, library.function<decltype(::leveldb_##name)>("leveldb_" #name));
    QV_LEVELDB_FUNCTIONS(QV_BIND)
#undef QV_BIND
    return lib;
}

template <class T>
using Owned = std::unique_ptr<T, void (*)(T*)>;

enum class Checks { usual, strict };

Result<Owned<leveldb_t>> open_database(const LibLevelDb& lib, const std::filesystem::path& folder,
                                       Checks checks) {
    const Owned<leveldb_options_t> options(lib.options_create(), lib.options_destroy);
    lib.options_set_paranoid_checks(options.get(), checks == Checks::strict ? 1 : 0);
    char* error = nullptr;
    Owned<leveldb_t> database(lib.open(options.get(), folder.c_str(), &error), lib.close);
    QV_TRY(lib.check(error));
    return database;
}

}  // namespace

Result<> read_leveldb(const std::filesystem::path& folder,
                      const std::function<void(std::string_view key, std::string_view value)>& visit) {
    QV_TRY(const LibLevelDb lib, load_leveldb());
    // Only the strict checks notice a table with a damaged index. But they also refuse a log whose last
    // record a power cut tore, which costs no more than that record.
    auto database = open_database(lib, folder, Checks::strict);
    if (!database) database = open_database(lib, folder, Checks::usual);
    if (!database) return fail(database.error());

    const Owned<leveldb_readoptions_t> read_options(lib.readoptions_create(), lib.readoptions_destroy);
    lib.readoptions_set_verify_checksums(read_options.get(), 1);
    const Owned<leveldb_iterator_t> entry(lib.create_iterator(database->get(), read_options.get()),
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
