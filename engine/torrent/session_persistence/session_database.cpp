#include "engine/torrent/session_persistence/session_database.h"

#include <algorithm>

#include "base/json_record.h"
#include "base/numbers.h"
#include "base/text.h"
#include "engine/primitives/id160_json.h"

namespace qv {

using engine::SerializedTorrent;
using engine::SessionDatabase;

template <>
struct JsonForm<SerializedTorrent> {
    static constexpr JsonField fields[] = {
        json_field<&SerializedTorrent::info_hash>("info_hash"),
        json_field<&SerializedTorrent::trackers>("trackers"),
        json_field<&SerializedTorrent::output_folder>("output_folder"),
        json_field<&SerializedTorrent::only_files>("only_files"),
        json_field<&SerializedTorrent::is_paused>("is_paused"),
    };
    static constexpr JsonRecordView view{.name = "SerializedTorrent", .fields = fields, .or_array = true};

    static bool read(JsonReader& reader, const Json& from, SerializedTorrent& to) {
        if (!read_json_record(reader, from, &to, view)) return false;
        std::ranges::sort(to.trackers);
        to.trackers.erase(std::ranges::unique(to.trackers).begin(), to.trackers.end());
        return true;
    }
    static Json write(const SerializedTorrent& torrent) { return write_json_record(&torrent, view); }
};

template <>
struct JsonForm<SessionDatabase> {
    static bool read(JsonReader& reader, const Json& from, SessionDatabase& to) {
        if (!from.is_object()) return reader.wrong_type(from, "a map");
        std::size_t index = 0;
        for (const JsonMember& member : from.object()) {
            const auto id = parse_number<std::size_t>(member.key);
            SerializedTorrent torrent;
            const bool good = id ? JsonForm<SerializedTorrent>::read(reader, member.value, torrent)
                                 : reader.wrong_type(member.key, "a torrent id");
            if (!good) return reader.inside(index);
            to.insert_or_assign(*id, std::move(torrent));
            ++index;
        }
        return true;
    }
    static Json write(const SessionDatabase& database) {
        JsonObject members;
        for (const auto& [id, torrent] : database) {
            members.append(std::to_string(id), JsonForm<SerializedTorrent>::write(torrent));
        }
        return members;
    }
};

namespace engine {
namespace {

struct SerializedSessionDatabase {
    SessionDatabase torrents;

    static constexpr JsonField json[] = {json_field<&SerializedSessionDatabase::torrents>("torrents")};
    static constexpr bool json_or_array = true;
};

}  // namespace

Result<SessionDatabase> parse_session_database(std::string_view json) {
    QV_TRY(auto file, read_json<SerializedSessionDatabase>(json));
    return std::move(file.torrents);
}

Result<std::string> serialize_session_database(const SessionDatabase& database) {
    for (const auto& [id, torrent] : database) {
        if (!is_valid_utf8(torrent.output_folder)) {
            return fail("path contains invalid UTF-8 characters", ErrorKind::invalid_input);
        }
    }
    return write_json(to_json(SerializedSessionDatabase{database}));
}

}  // namespace engine
}  // namespace qv
