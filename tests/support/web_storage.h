// The web storage that the player's previous version left behind, written by LevelDB itself.
//
//     WebStorage(folder).set("quorvane.volume", "70");
#pragma once

#include <gtest/gtest.h>
#include <leveldb/db.h>

#include <filesystem>
#include <memory>
#include <stdexcept>
#include <string>

namespace qv::test {

// Open, and so locked, for as long as it lives.
class WebStorage {
public:
    explicit WebStorage(const std::filesystem::path& folder) {
        std::filesystem::create_directories(folder);
        leveldb::Options options;
        options.create_if_missing = true;
        leveldb::DB* opened = nullptr;
        const leveldb::Status status = leveldb::DB::Open(options, folder, &opened);
        if (!status.ok()) throw std::runtime_error(status.ToString());
        database_.reset(opened);
    }

    // Both texts in Latin-1.
    WebStorage& set(const std::string& name, const std::string& value) {
        EXPECT_TRUE(database_->Put({}, key_of(name), '\1' + value).ok());
        return *this;
    }
    WebStorage& remove(const std::string& name) {
        EXPECT_TRUE(database_->Delete({}, key_of(name)).ok());
        return *this;
    }
    // Moves everything from the database's log into a table.
    WebStorage& compact() {
        database_->CompactRange(nullptr, nullptr);
        return *this;
    }

private:
    static std::string key_of(const std::string& name) {
        return std::string("_http://app.localhost") + '\0' + '\1' + name;
    }

    std::unique_ptr<leveldb::DB> database_;
};

}  // namespace qv::test
