#include "src/media/history_settings.h"

#include "host/storage_file.h"

namespace qv::media {
namespace {

bool flag(const JsonObject& settings, std::string_view name, bool otherwise) {
    const Json* value = settings.find(name);
    return value && value->is_bool() ? value->boolean() : otherwise;
}

}  // namespace

std::vector<std::string> texts_in(const Json* array) {
    std::vector<std::string> texts;
    if (!array || !array->is_array()) return texts;
    for (const Json& element : array->array()) {
        if (element.is_text()) texts.push_back(element.text());
    }
    return texts;
}

PrivateMediaList read_private_media_settings(const JsonArray& entries, std::string_view key) {
    const JsonObject settings = host::read_storage_object(entries, key).value_or(JsonObject());
    const std::string* torrent_root = host::find_storage_entry(entries, "quorvane.torrentRoot");
    return {.paths = texts_in(settings.find("excluded")),
            .all = !flag(settings, "enabled", true),
            .allowed = texts_in(settings.find("allowed")),
            .links = flag(settings, "allowLinks", false),
            .torrent_root = torrent_root ? *torrent_root : ""};
}

}  // namespace qv::media
