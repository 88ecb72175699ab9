// The user's settings tree, in which programs register themselves and the file types they open. It is not for
// the player's own settings: those are in the interface's `localStorage` (host/storage.h).
//
// Keys are paths with "\" between their parts ("Software\Classes\.mkv"); each key holds named text values,
// one of them under the empty name. Names of keys and values are compared without regard to case and keep the
// spelling they were first written with.
//
//     QV_TRY(auto registry, Registry::read());
//     auto type = registry.value(Root::classes, ".mkv", "");
//
//     QV_TRY(auto edit, RegistryEdit::begin());       // others who edit wait until this one is done
//     edit.tree.set_value(R"(Software\Classes\.mkv)", "", "Quorvane2.mkv");
//     QV_TRY(edit.save());                            // everything or nothing; without it nothing changes
//
// All copies of this program share one tree. It lies in one file that only this user can read, registry.json
// in the folder app.quorvane2 of the roaming folder. It is plain JSON that tests and people can read and
// fill:
//
//     {"user": {"Software\\Classes\\.mkv": {"": "Quorvane2.mkv"}}, "machine": {}}
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/file_lock.h"

namespace qv::platform {

enum class Root {
    user,     // what this user's programs wrote
    machine,  // what holds for everybody; never changed here
    classes,  // file types and link schemes: Software\Classes of the user laid over that of the machine
};

// The whole tree at one moment. A copy like any value: it neither sees later changes nor makes any.
class Registry {
public:
    // An empty tree when there is no file yet.
    static Result<Registry> read();

    // Nothing when the key or the value does not exist.
    std::optional<std::string> value(Root root, std::string_view key, std::string_view name) const;
    std::vector<std::string> value_names(Root root, std::string_view key) const;
    // A key exists when it, or a key below it, was written.
    bool has_key(Root root, std::string_view key) const;

    // These change the user's part. The removals return whether there was anything to remove.
    void set_value(std::string_view key, std::string_view name, std::string_view value);
    bool remove_value(std::string_view key, std::string_view name);
    bool remove_key(std::string_view key);  // with all keys below it

private:
    friend class RegistryEdit;
    struct Value {
        std::string name;
        std::string text;
    };
    struct Key {
        std::string path;
        std::map<std::string, Value> values;  // by the name in lower case
    };
    using Keys = std::map<std::string, Key>;  // by the path in lower case

    std::vector<const Key*> find(Root root, std::string_view key) const;

    Keys user_;
    Keys machine_;
};

// A change to the tree, kept safe from other processes and threads that change it too.
class RegistryEdit {
public:
    // Waits up to 10 s for another edit to end, then fails with ErrorKind::busy.
    static Result<RegistryEdit> begin();

    Registry tree;

    Result<> save();

private:
    RegistryEdit(FileLock lock, Registry now) : tree(std::move(now)), lock_(std::move(lock)) {}
    FileLock lock_;
};

}  // namespace qv::platform
