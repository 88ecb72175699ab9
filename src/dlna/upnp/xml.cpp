#include "src/dlna/upnp/xml.h"

#include <expat.h>

#include <algorithm>
#include <limits>
#include <memory>
#include <optional>

#include "base/text.h"

namespace qv::dlna {

namespace {

constexpr std::size_t max_depth = 32;

struct TreeBuilder {
    XML_Parser parser = nullptr;
    std::vector<XmlElement> open;
    std::optional<Result<XmlElement>> outcome;  // expat may call back after it was stopped

    void finish(Result<XmlElement> result) {
        outcome = std::move(result);
        XML_StopParser(parser, XML_FALSE);
    }
};

void on_start(void* data, const char* name, const char** /*attributes*/) {
    auto& tree = *static_cast<TreeBuilder*>(data);
    if (tree.outcome) return;
    if (tree.open.size() == max_depth) return tree.finish(fail("XML is nested too deeply"));
    const std::string_view qualified = name;
    tree.open.push_back({.name = std::string(qualified.substr(qualified.rfind(':') + 1))});
}

void on_end(void* data, const char* /*name*/) {
    auto& tree = *static_cast<TreeBuilder*>(data);
    if (tree.outcome) return;
    XmlElement element = std::move(tree.open.back());
    tree.open.pop_back();
    element.text = std::string(trim(element.text));
    if (tree.open.empty()) return tree.finish(std::move(element));
    tree.open.back().children.push_back(std::move(element));
}

void on_text(void* data, const char* text, int size) {
    auto& tree = *static_cast<TreeBuilder*>(data);
    if (!tree.outcome) tree.open.back().text.append(text, static_cast<std::size_t>(size));
}

void on_doctype(void* data, const char* /*name*/, const char* /*system_id*/, const char* /*public_id*/,
                int has_declarations) {
    if (has_declarations != 0) static_cast<TreeBuilder*>(data)->finish(fail("XML has declarations"));
}

bool is_xml_character(char32_t character) {
    if (character < U' ') return character == U'\t' || character == U'\n' || character == U'\r';
    return character != 0xFFFE && character != 0xFFFF;
}

}  // namespace

const XmlElement& XmlElement::child(std::string_view wanted) const {
    static const XmlElement absent;
    const auto found = std::ranges::find(children, wanted, &XmlElement::name);
    return found == children.end() ? absent : *found;
}

const XmlElement* XmlElement::find(std::string_view wanted) const {
    if (name == wanted) return this;
    for (const XmlElement& element : children) {
        if (const XmlElement* found = element.find(wanted)) return found;
    }
    return nullptr;
}

Result<XmlElement> parse_xml(std::string_view document) {
    document = trim_start(document);
    const std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> parser(XML_ParserCreate(nullptr),
                                                                         XML_ParserFree);
    if (!parser || document.size() > std::numeric_limits<int>::max()) return fail("XML is too large");
    TreeBuilder tree{.parser = parser.get()};
    XML_SetUserData(tree.parser, &tree);
    XML_SetElementHandler(tree.parser, on_start, on_end);
    XML_SetCharacterDataHandler(tree.parser, on_text);
    XML_SetStartDoctypeDeclHandler(tree.parser, on_doctype);
    XML_Parse(tree.parser, document.data(), static_cast<int>(document.size()), XML_TRUE);
    if (tree.outcome) return *std::move(tree.outcome);
    return fail("XML is malformed", ErrorKind::invalid_input);
}

std::string xml_escape(std::string_view text) {
    std::string escaped;
    while (!text.empty()) {
        switch (const char32_t character = take_character(text)) {
            case U'&': escaped += "&amp;"; break;
            case U'<': escaped += "&lt;"; break;
            case U'>': escaped += "&gt;"; break;
            case U'"': escaped += "&quot;"; break;
            default:
                if (is_xml_character(character)) append_character(escaped, character);
        }
    }
    return escaped;
}

}  // namespace qv::dlna
