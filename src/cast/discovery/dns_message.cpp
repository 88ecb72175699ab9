#include "src/cast/discovery/dns_message.h"

#include <algorithm>
#include <utility>

#include "base/big_endian.h"
#include "base/text.h"

namespace qv::cast {

namespace {

constexpr std::uint16_t class_internet = 1;
constexpr std::uint16_t cache_flush_bit = 0x8000;
constexpr std::uint16_t response_bit = 0x8000;
constexpr std::uint16_t opcode_and_rcode_bits = 0x780f;
constexpr std::uint8_t pointer_bits = 0xc0;
constexpr std::size_t max_label_size = 63;
constexpr std::size_t max_name_size = 255;
constexpr int max_pointers = 16;

// After a read beyond the end or a bad name it has failed for good, and returns zeros and empty values.
class Reader {
public:
    explicit Reader(ByteView message) : message_(message), end_(message.size()) {}

    bool failed() const { return failed_; }
    bool at_end() const { return failed_ || position_ == end_; }

    std::string_view bytes(std::size_t count) {
        failed_ = failed_ || count > end_ - position_;
        if (failed_) return {};
        return message_.text().substr(std::exchange(position_, position_ + count), count);
    }

    template <class T>
    T number() {
        const std::string_view read = bytes(sizeof(T));
        return failed_ ? 0 : read_big_endian<T>(read);
    }

    // A reader of the next bytes alone. Names in them may still point anywhere into the message.
    Reader part(std::size_t count) {
        Reader inner = *this;
        bytes(count);
        inner.end_ = position_;
        return inner;
    }

    DnsName name() {
        DnsName labels;
        Reader elsewhere(message_);
        Reader* from = this;
        std::size_t size = 1;
        int pointers = 0;
        while (const auto length = from->number<std::uint8_t>()) {
            if (length >= pointer_bits) {
                const std::size_t offset = (length - pointer_bits) * 256u + from->number<std::uint8_t>();
                failed_ = failed_ || from->failed_ || offset >= message_.size() || ++pointers > max_pointers;
                from = &elsewhere;
                elsewhere.position_ = offset;
            } else {
                size += 1 + length;
                failed_ = failed_ || length > max_label_size || size > max_name_size;
                labels.emplace_back(from->bytes(length));
            }
            if (failed_) return {};
        }
        failed_ = failed_ || from->failed_;
        return labels;
    }

private:
    ByteView message_;
    std::size_t position_ = 0;
    std::size_t end_;
    bool failed_ = false;
};

// False for a type that is of no use here, and for data that does not fit its type.
bool read_record_data(Reader data, std::uint16_t type, DnsRecord& record) {
    if (type == std::to_underlying(DnsType::a)) {
        std::array<std::uint8_t, 4> address{};
        std::ranges::copy(ByteView(data.bytes(address.size())), address.begin());
        record.data = IpAddress(address);
    } else if (type == std::to_underlying(DnsType::ptr)) {
        record.data = data.name();
    } else if (type == std::to_underlying(DnsType::txt)) {
        TextEntries text;
        while (!data.at_end()) text.entries.emplace_back(data.bytes(data.number<std::uint8_t>()));
        record.data = std::move(text);
    } else if (type == std::to_underlying(DnsType::srv)) {
        data.bytes(4);  // priority and weight
        const auto port = data.number<std::uint16_t>();
        record.data = ServiceTarget{data.name(), port};
    } else {
        return false;
    }
    record.type = static_cast<DnsType>(type);
    return !data.failed();
}

}  // namespace

bool same_name(const DnsName& a, const DnsName& b) {
    return std::ranges::equal(a, b, equals_ignoring_ascii_case);
}

Bytes encode_dns_query(std::span<const DnsQuestion> questions) {
    Bytes query(12);
    write_big_endian<std::uint16_t>(std::span(query).subspan(4),
                                    static_cast<std::uint16_t>(questions.size()));
    for (const DnsQuestion& question : questions) {
        for (const std::string& label : question.name) {
            query.push_back(static_cast<std::uint8_t>(label.size()));
            query.insert(query.end(), label.begin(), label.end());
        }
        query.push_back(0);
        append_big_endian<std::uint16_t>(query, std::to_underlying(question.type));
        append_big_endian<std::uint16_t>(query, class_internet);
    }
    return query;
}

std::optional<std::vector<DnsRecord>> decode_dns_response(ByteView message) {
    Reader reader(message);
    reader.bytes(2);  // the id
    const auto flags = reader.number<std::uint16_t>();
    if ((flags & response_bit) == 0 || (flags & opcode_and_rcode_bits) != 0) return std::nullopt;
    const unsigned question_count = reader.number<std::uint16_t>();
    unsigned record_count = 0;
    for (int section = 0; section < 3; ++section) record_count += reader.number<std::uint16_t>();

    for (unsigned i = 0; i < question_count && !reader.failed(); ++i) {
        reader.name();
        reader.bytes(4);  // type and class
    }
    std::vector<DnsRecord> records;
    for (unsigned i = 0; i < record_count && !reader.failed(); ++i) {
        DnsRecord record;
        record.name = reader.name();
        const auto type = reader.number<std::uint16_t>();
        const auto record_class = reader.number<std::uint16_t>();
        record.cache_flush = (record_class & cache_flush_bit) != 0;
        record.ttl = reader.number<std::uint32_t>();
        const Reader data = reader.part(reader.number<std::uint16_t>());
        if ((record_class & ~cache_flush_bit) == class_internet && read_record_data(data, type, record)) {
            records.push_back(std::move(record));
        }
    }
    if (reader.failed()) return std::nullopt;
    return records;
}

}  // namespace qv::cast
