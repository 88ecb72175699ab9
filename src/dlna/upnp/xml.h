// The XML that devices send, as a tree of local names and texts. Attributes are not kept.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace qv::dlna {

struct XmlElement {
    std::string name;  // without its namespace prefix
    std::string text;  // its own, without white space at the ends
    std::vector<XmlElement> children;

    // The first of that name; an empty element when there is none.
    const XmlElement& child(std::string_view wanted) const;
    // The first of that name at any depth, or nullptr.
    const XmlElement* find(std::string_view wanted) const;
};

// Returns the root element and ignores what follows it. Fetches nothing, and refuses documents that declare
// anything (entities above all) or nest deeply.
Result<XmlElement> parse_xml(std::string_view document);

// Fit for a text or an attribute. Drops the characters that XML 1.0 forbids.
std::string xml_escape(std::string_view text);

}  // namespace qv::dlna
