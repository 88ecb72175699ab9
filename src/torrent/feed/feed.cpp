#include "src/torrent/feed/feed.h"

#include "base/encoding.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "src/torrent/feed/pending_item.h"
#include "src/torrent/feed/xml_reader.h"

namespace qv::torrent {
namespace {

using Kind = XmlEvent::Kind;

std::string declared_encoding(std::string_view body) {
    constexpr std::size_t max_declaration_size = 200;
    constexpr std::string_view key = "encoding=";
    const std::string head = ascii_lower(body.substr(0, max_declaration_size));
    const std::size_t found = head.find(key);
    if (found == std::string::npos) return "utf-8";
    const std::size_t quote = found + key.size();
    const std::size_t end = head.find(head[quote], quote + 1);
    return end == std::string::npos ? "utf-8" : head.substr(quote + 1, end - quote - 1);
}

std::string element_local_name(const XmlEvent& tag) { return ascii_lower(local_name(tag.content)); }

bool is_item(std::string_view name) { return is_one_of(name, "item", "entry"); }

bool read_root_element(XmlReader& reader) {
    while (const auto event = reader.next()) {
        if (event->kind == Kind::start_tag || event->kind == Kind::empty_tag) {
            return is_one_of(element_local_name(*event), "rss", "rdf", "feed");
        }
    }
    return false;
}

class FeedBuilder {
public:
    void add(const XmlEvent& event) {
        switch (event.kind) {
            case Kind::start_tag: start_element(element_local_name(event), event.attributes); break;
            case Kind::end_tag: end_element(element_local_name(event)); break;
            case Kind::empty_tag:
                if (item_) item_->add_attributes(element_local_name(event), event.attributes);
                break;
            case Kind::text:
                if (current_tag_) text_ += event.content;
                break;
            case Kind::reference:
                if (current_tag_) text_ += resolve_entity(event.content).value_or("");
                break;
        }
    }

    FeedPage finish() && { return std::move(page_); }

private:
    void start_element(std::string name, std::string_view attributes) {
        if (item_) {
            ++depth_;
            item_->add_attributes(name, attributes);
            collect_text_of(std::move(name));
        } else if (is_item(name)) {
            item_.emplace();
            depth_ = 0;
        } else if (name == "title" && !page_.title) {
            collect_text_of(std::move(name));
        }
    }

    void collect_text_of(std::string name) {
        current_tag_ = std::move(name);
        text_.clear();
    }

    void end_element(const std::string& name) {
        if (item_ && depth_ == 0 && is_item(name)) {
            page_.items.push_back(std::move(*item_).finish());
            item_.reset();
            return;
        }
        if (depth_ > 0) --depth_;
        if (current_tag_ != name) return;
        current_tag_.reset();
        const std::string_view text = trim(text_);
        if (text.empty()) return;
        if (item_) {
            item_->add_text(name, text);
        } else {
            page_.title = text;
        }
    }

    FeedPage page_;
    std::optional<PendingItem> item_;
    std::size_t depth_ = 0;                   // of the elements open inside the item
    std::optional<std::string> current_tag_;  // whose text is being collected
    std::string text_;
};

}  // namespace

std::string decode_feed_body(ByteView body) {
    std::string_view text = body.text();
    if (!is_valid_utf8(text)) return decode_text(body, declared_encoding(text));
    while (text.starts_with(byte_order_mark)) text.remove_prefix(byte_order_mark.size());
    return std::string(text);
}

Result<FeedPage> parse_torrent_feed(std::string_view text) {
    XmlReader reader(text);
    if (!read_root_element(reader)) return fail("not_feed", ErrorKind::invalid_input);
    FeedBuilder builder;
    while (const auto event = reader.next()) builder.add(*event);
    return std::move(builder).finish();
}

}  // namespace qv::torrent
