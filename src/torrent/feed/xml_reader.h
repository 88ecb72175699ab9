// A small streaming XML reader for feeds, which are seldom quite well-formed. It builds no tree, reads no
// entity definitions, and hands references over unresolved.
//
//     XmlReader reader(text);
//     while (const auto event = reader.next()) …
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace qv::torrent {

// Its texts point into the document.
struct XmlEvent {
    enum class Kind { start_tag, empty_tag, end_tag, text, reference };

    Kind kind = Kind::text;
    // A tag's name, text or CDATA as it stands, or what stands between "&" and ";".
    std::string_view content;
    std::string_view attributes;  // the rest of a start tag or an empty tag
};

class XmlReader {
public:
    explicit XmlReader(std::string_view document) : rest_(document) {}

    // Skips comments, declarations and processing instructions. Nothing at the end, and at the first error:
    // markup that is not closed, an end tag that does not match, an "&" that starts no reference.
    std::optional<XmlEvent> next();

private:
    std::optional<XmlEvent> read_event();
    std::optional<XmlEvent> read_reference();
    std::optional<XmlEvent> read_start_tag();
    std::optional<XmlEvent> read_end_tag();
    bool skip_ignored_markup();
    bool skip_doctype();
    std::optional<std::string_view> take_between(std::string_view opening, std::string_view closing);

    std::string_view rest_;
    std::vector<std::string_view> open_tags_;
};

// The name without its namespace prefix.
std::string_view local_name(std::string_view name);

// The text of one of XML's five named entities or of a character reference: "amp", "#233", "#xE9".
std::optional<std::string> resolve_entity(std::string_view name);

// The first attribute of this local name, with its references resolved; unknown ones stay as written.
std::optional<std::string> attribute_value(std::string_view attributes, std::string_view name);

}  // namespace qv::torrent
