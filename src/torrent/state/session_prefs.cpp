#include "src/torrent/state/session_prefs.h"

#include <algorithm>
#include <array>

namespace qv {
namespace {

using torrent::EncryptionMode;

constexpr std::array<std::string_view, 3> mode_names{"off", "on", "only"};

}  // namespace

bool JsonForm<EncryptionMode>::read(JsonReader& reader, const Json& from, EncryptionMode& to) {
    if (!from.is_text() && !from.is_object()) return reader.wrong_type(from, "string or map");
    if (from.is_object() && from.object().size() != 1)
        return reader.wrong_value(from, "map with a single key");
    const JsonMember* member = from.is_object() ? from.object().begin() : nullptr;
    const std::string& name = member ? member->key : from.text();
    const auto* known = std::ranges::find(mode_names, name);
    if (known == mode_names.end()) return detail::unknown_variant(reader, name, mode_names);
    if (member && !member->value.is_null()) return reader.wrong_type(member->value, "unit");
    to = static_cast<EncryptionMode>(known - mode_names.begin());
    return true;
}

Json JsonForm<EncryptionMode>::write(EncryptionMode mode) {
    return mode_names[static_cast<std::size_t>(mode)];
}

}  // namespace qv
