#include "host/storage_file.h"

#include <algorithm>
#include <thread>
#include <utility>

#include "base/text_parsing.h"

namespace qv::host {
namespace {

template <class Entries>
auto find_entry(Entries& entries, std::string_view key) {
    return std::ranges::find_if(entries, [key](const Json& entry) {
        return entry.is_array() && !entry.array().empty() && entry.array()[0].is_text() &&
               entry.array()[0].text() == key;
    });
}

Result<HostStorageFile> read_once(const std::filesystem::path& path) {
    const auto text = platform::read_file(path, max_storage_bytes);
    if (!text && text.error().kind() == ErrorKind::not_found) return HostStorageFile();
    QV_TRY(text);
    std::string_view content = *text;
    take_prefix(content, byte_order_mark);  // some editors put it there
    QV_TRY(Json root, parse_json(content));
    const Json* format = root.find("format");
    const Json* version = root.find("version");
    if (!format || *format != storage_format || !version || *version != storage_version) {
        return fail("not a file this version writes");
    }
    Json* entries = root.object().find("entries");
    if (!entries || !entries->is_array()) return fail("no entries");

    HostStorageFile file{.entries = std::move(entries->array()), .others = std::move(root.object())};
    for (const char* known : {"format", "version", "entries"}) file.others.remove(known);
    return file;
}

}  // namespace

Result<HostStorageFile> HostStorageFile::read(const std::filesystem::path& data_folder,
                                              platform::Deadline edited) {
    const auto path = data_folder / storage_file_name;
    const platform::Deadline back = std::chrono::seconds(2);
    const platform::Deadline opened_again = std::chrono::milliseconds(200);
    for (;;) {
        const bool is_being_written = platform::is_open_for_writing(path);  // what is read may be a part
        auto file = read_once(path);
        if (file) return file;
        const bool may_recover = file.error().system_code() == 0
                                     ? !edited.passed() && (is_being_written || !opened_again.passed())
                                     : !back.passed() && file.error().kind() != ErrorKind::access_denied &&
                                           !platform::is_folder(path);
        if (!may_recover) return file;
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
    }
}

Result<> HostStorageFile::write(const std::filesystem::path& data_folder,
                                platform::ReplaceOptions options) const {
    JsonObject root{{"format", storage_format}, {"version", storage_version}, {"entries", entries}};
    for (const JsonMember& other : others) root.append(other.key, other.value);
    options.access = platform::Access::owner_only;
    return platform::replace_file(data_folder / storage_file_name, write_json(root), std::move(options));
}

const std::string* find_storage_entry(const JsonArray& entries, std::string_view key) {
    const auto entry = find_entry(entries, key);
    if (entry == entries.end() || entry->array().size() < 2 || !entry->array()[1].is_text()) return nullptr;
    return &entry->array()[1].text();
}

std::optional<JsonObject> read_storage_object(const JsonArray& entries, std::string_view key) {
    const std::string* text = find_storage_entry(entries, key);
    if (!text) return std::nullopt;
    auto value = parse_json(*text);
    if (!value || !value->is_object()) return std::nullopt;
    return std::move(value->object());
}

bool set_storage_entry(JsonArray& entries, std::string_view key, std::optional<std::string> text) {
    const auto entry = find_entry(entries, key);
    if (!text) {
        if (entry == entries.end()) return false;
        entries.erase(entry);
        return true;
    }
    Json replacement = JsonArray{key, *std::move(text)};
    if (entry == entries.end()) {
        entries.push_back(std::move(replacement));
        return true;
    }
    if (*entry == replacement) return false;
    *entry = std::move(replacement);
    return true;
}

}  // namespace qv::host
