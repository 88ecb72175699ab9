#include "src/media/linked_chapters.h"

#include <algorithm>
#include <bit>
#include <limits>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "base/bytes.h"

namespace qv::media {
namespace {

// The ids of RFC 9559, with the bits that tell their length.
constexpr std::uint64_t ebml_header = 0x1A45DFA3;
constexpr std::uint64_t segment = 0x18538067;
constexpr std::uint64_t cluster = 0x1F43B675;
constexpr std::uint64_t seek_head = 0x114D9B74;
constexpr std::uint64_t seek = 0x4DBB;
constexpr std::uint64_t seek_id = 0x53AB;
constexpr std::uint64_t seek_position = 0x53AC;
constexpr std::uint64_t chapters = 0x1043A770;
constexpr std::uint64_t edition_entry = 0x45B9;
constexpr std::uint64_t chapter_atom = 0xB6;
constexpr std::uint64_t chapter_segment_uuid = 0x6E67;

constexpr std::size_t max_head_size = 4 + 8;
constexpr std::size_t max_body_size = std::size_t{256} << 10;
constexpr int max_elements = 100;

std::uint64_t to_number(ByteView bytes) {
    std::uint64_t number = 0;
    for (const std::uint8_t byte : bytes) number = number << 8 | byte;
    return number;
}

ByteView take(ByteView& bytes, std::uint64_t count) {
    const ByteView taken = bytes.first(std::min<std::uint64_t>(count, bytes.size()));
    bytes = bytes.subspan(taken.size());
    return taken;
}

// A number that begins with as many zero bits as bytes follow its first one (RFC 8794); those bits and the
// next one stay in it. 0 where there is none.
std::uint64_t take_variable_number(ByteView& bytes, std::size_t max_size) {
    if (bytes.empty()) return 0;
    const auto size = static_cast<std::size_t>(std::countl_zero(bytes.front())) + 1;
    return size > std::min(max_size, bytes.size()) ? 0 : to_number(take(bytes, size));
}

struct ElementHead {
    std::uint64_t id;
    std::uint64_t body_size;
};

std::optional<ElementHead> take_head(ByteView& bytes) {
    const std::uint64_t id = take_variable_number(bytes, 4);
    const std::uint64_t size = take_variable_number(bytes, 8);
    if (id == 0 || size == 0) return std::nullopt;
    const std::uint64_t marker = std::bit_floor(size);
    const bool is_unknown = size - marker == marker - 1;
    return ElementHead{id, is_unknown ? std::numeric_limits<std::uint64_t>::max() : size - marker};
}

bool name_other_segments(ByteView chapters_body) {
    while (const auto element = take_head(chapters_body)) {
        if (element->id == chapter_segment_uuid) return true;
        const bool is_entered = element->id == edition_entry || element->id == chapter_atom;
        if (!is_entered) take(chapters_body, element->body_size);
    }
    return false;
}

class MatroskaFile {
public:
    explicit MatroskaFile(const ReadAt& read_at) : read_at_(read_at) {}

    bool has_linked_chapters() {
        const auto header = element_at(0);
        if (!header || header->id != ebml_header) return false;
        const auto content = element_at(header->end);
        if (!content || content->id != segment) return false;
        segment_begin_ = content->body;
        for (auto element = element_at(segment_begin_); element && element->id != cluster;
             element = element_at(element->end)) {
            if (links(*element)) return true;
        }
        while (!waiting_.empty()) {
            const auto element = element_at(waiting_.back());
            waiting_.pop_back();
            if (element && links(*element)) return true;
        }
        return false;
    }

private:
    struct Element {
        std::uint64_t id;
        std::uint64_t body;  // offsets in the file
        std::uint64_t end;
    };

    Bytes read(std::uint64_t offset, std::uint64_t size) const {
        Bytes bytes(std::min<std::uint64_t>(size, max_body_size));
        bytes.resize(read_at_(offset, bytes));
        return bytes;
    }

    // Nothing at the end, where no element begins, and once too many were asked for.
    std::optional<Element> element_at(std::uint64_t offset) {
        if (++elements_ > max_elements) return std::nullopt;
        const Bytes bytes = read(offset, max_head_size);
        ByteView rest = bytes;
        const auto head = take_head(rest);
        if (!head) return std::nullopt;
        const std::uint64_t body = offset + bytes.size() - rest.size();
        const std::uint64_t longest = std::numeric_limits<std::int64_t>::max() - body;
        return Element{head->id, body, body + std::min(head->body_size, longest)};
    }

    bool links(const Element& element) {
        if (element.id != chapters && element.id != seek_head) return false;
        const Bytes body = read(element.body, element.end - element.body);
        if (element.id == chapters) return name_other_segments(body);
        note_listed(body);
        return false;
    }

    void note_listed(ByteView seek_head_body) {
        const std::uint64_t longest = std::numeric_limits<std::int64_t>::max() - segment_begin_;
        std::uint64_t id = 0;
        std::optional<std::uint64_t> position;
        while (const auto element = take_head(seek_head_body)) {
            if (element->id == seek) {  // entered
                id = 0;
                position.reset();
                continue;
            }
            const std::uint64_t value = to_number(take(seek_head_body, element->body_size));
            if (element->id == seek_id) id = value;
            if (element->id == seek_position) position = value;
            if ((id != chapters && id != seek_head) || !position || *position > longest) continue;
            const std::uint64_t offset = segment_begin_ + *std::exchange(position, std::nullopt);
            if (listed_.insert(offset).second) waiting_.push_back(offset);
        }
    }

    const ReadAt& read_at_;
    int elements_ = 0;
    std::uint64_t segment_begin_ = 0;
    std::set<std::uint64_t> listed_;      // offsets in the table of contents
    std::vector<std::uint64_t> waiting_;  // those that are still to be looked at
};

}  // namespace

bool has_linked_chapters(const ReadAt& read_at) { return MatroskaFile(read_at).has_linked_chapters(); }

}  // namespace qv::media
