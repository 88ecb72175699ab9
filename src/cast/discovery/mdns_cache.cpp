#include "src/cast/discovery/mdns_cache.h"

#include <algorithm>
#include <array>

#include "base/numbers.h"
#include "base/text.h"

namespace qv::cast {

namespace {

constexpr std::size_t max_entries = 512;
constexpr std::uint32_t max_ttl = 4500;
constexpr std::array refresh_percents{80, 85, 90, 95, 100};
// Records that came within this time belong together and do not flush each other (RFC 6762, 10.2).
constexpr std::chrono::seconds flush_grace{1};

const DnsName& service_type() {
    static const auto& name = *new DnsName{"_googlecast", "_tcp", "local"};
    return name;
}

// Equal for names that are the same.
std::string key_of(const DnsName& name) {
    std::string key;
    for (const std::string& label : name) key += static_cast<char>(label.size()) + ascii_lower(label);
    return key;
}

std::string target_key_of(const DnsRecord& record) {
    if (const auto* service = std::get_if<ServiceTarget>(&record.data)) return key_of(service->host);
    if (const auto* name = std::get_if<DnsName>(&record.data)) return key_of(*name);
    return {};
}

bool is_instance_name(const DnsName& name) {
    return !name.empty() && same_name(DnsName(name.begin() + 1, name.end()), service_type());
}

// The first entry of the key counts (RFC 6763, 6.4).
std::optional<std::string> text_value(const TextEntries& text, std::string_view key) {
    for (const std::string_view entry : text.entries) {
        const std::size_t equals = entry.find('=');
        if (!equals_ignoring_ascii_case(entry.substr(0, equals), key)) continue;
        if (equals == std::string_view::npos || !is_valid_utf8(entry)) break;
        return std::string(entry.substr(equals + 1));
    }
    return std::nullopt;
}

void describe(CastDeviceInfo& device, const TextEntries& text) {
    if (const auto name = text_value(text, "fn"); name && !name->empty()) device.name = *name;
    device.model = text_value(text, "md").value_or("");
    if (const auto capabilities = parse_number<std::uint64_t>(text_value(text, "ca").value_or(""))) {
        device.video = (*capabilities & 1) != 0;
    }
}

}  // namespace

DnsQuestion browse_question() { return {service_type(), DnsType::ptr}; }

MdnsCache::Time MdnsCache::Entry::at_percent_of_life(int percent) const {
    return received + std::chrono::milliseconds(10) * percent * std::min(record.ttl, max_ttl);
}

bool MdnsCache::add(const std::vector<DnsRecord>& records, Time now) {
    bool news = false;
    // Addresses last: only the other records show which of them are wanted.
    for (const bool addresses : {false, true}) {
        for (const DnsRecord& record : records) {
            if ((record.type == DnsType::a) == addresses && is_wanted(record)) news |= store(record, now);
        }
    }
    return news;
}

bool MdnsCache::is_wanted(const DnsRecord& record) const {
    if (record.type == DnsType::ptr) {
        return same_name(record.name, service_type()) && is_instance_name(std::get<DnsName>(record.data));
    }
    if (record.type != DnsType::a) return is_instance_name(record.name);
    const std::string host = key_of(record.name);
    return std::ranges::any_of(entries_, [&](const Entry& entry) {
        return entry.record.type == DnsType::srv && entry.target_key == host;
    });
}

bool MdnsCache::store(const DnsRecord& record, Time now) {
    Entry fresh{record, now, key_of(record.name), target_key_of(record)};
    const bool is_single = record.type == DnsType::srv || record.type == DnsType::txt;
    const auto is_sibling = [&](const Entry& entry) {
        return entry.record.type == record.type && entry.name_key == fresh.name_key;
    };
    const auto is_same = [&](const Entry& entry) {
        return entry.target_key == fresh.target_key && is_sibling(entry) &&
               (record.type == DnsType::ptr || entry.record.data == record.data);
    };
    if (record.ttl == 0) return std::erase_if(entries_, is_same) > 0;

    const auto is_replaced = [&](const Entry& entry) {
        const bool is_flushed =
            record.cache_flush && record.type == DnsType::a && now - entry.received > flush_grace;
        return (is_single || is_flushed) && is_sibling(entry) && !is_same(entry);
    };
    const bool replaced = std::erase_if(entries_, is_replaced) > 0;
    if (const auto known = std::ranges::find_if(entries_, is_same); known != entries_.end()) {
        *known = std::move(fresh);
        return replaced;
    }
    // The oldest makes way, so that a flood of records cannot keep receivers out for as long as those live.
    if (entries_.size() == max_entries)
        entries_.erase(std::ranges::min_element(entries_, {}, &Entry::received));
    entries_.push_back(std::move(fresh));
    return true;
}

bool MdnsCache::expire(Time now) {
    return std::erase_if(entries_, [&](const Entry& entry) { return entry.at_percent_of_life(100) <= now; }) >
           0;
}

std::vector<const MdnsCache::Entry*> MdnsCache::find(const DnsName& name, DnsType type) const {
    const std::string key = key_of(name);
    std::vector<const Entry*> found;
    for (const Entry& entry : entries_) {
        if (entry.record.type == type && entry.name_key == key) found.push_back(&entry);
    }
    return found;
}

std::optional<CastDeviceInfo> MdnsCache::resolve(const DnsName& instance) const {
    const auto services = find(instance, DnsType::srv);
    if (services.empty()) return std::nullopt;
    const auto& target = std::get<ServiceTarget>(services.front()->record.data);
    for (const Entry* entry : find(target.host, DnsType::a)) {
        const auto& address = std::get<IpAddress>(entry->record.data);
        if (address.is_loopback() || address.is_link_local()) continue;

        CastDeviceInfo device{.ip = address.text(), .port = target.port};
        for (const std::string& label : instance) device.id += lossy_utf8(label) + '.';
        device.name = device.id.substr(0, device.id.find('.'));
        for (const Entry* text : find(instance, DnsType::txt))
            describe(device, std::get<TextEntries>(text->record.data));
        return device;
    }
    return std::nullopt;
}

std::vector<CastDeviceInfo> MdnsCache::receivers() const {
    std::vector<CastDeviceInfo> devices;
    for (const Entry* pointer : find(service_type(), DnsType::ptr)) {
        if (auto device = resolve(std::get<DnsName>(pointer->record.data)))
            devices.push_back(*std::move(device));
    }
    return devices;
}

std::vector<DnsQuestion> MdnsCache::open_questions(Time now) const {
    const auto is_fresh = [&](const Entry* entry) {
        return now < entry->at_percent_of_life(refresh_percents.front());
    };
    std::vector<DnsQuestion> questions;
    const auto ask_unless_fresh = [&](const DnsName& name, DnsType type) {
        auto known = find(name, type);
        if (std::ranges::none_of(known, is_fresh)) questions.push_back({name, type});
        return known;
    };
    const auto pointers = find(service_type(), DnsType::ptr);
    if (!std::ranges::all_of(pointers, is_fresh)) questions.push_back(browse_question());
    for (const Entry* pointer : pointers) {
        const auto& instance = std::get<DnsName>(pointer->record.data);
        ask_unless_fresh(instance, DnsType::txt);
        for (const Entry* service : ask_unless_fresh(instance, DnsType::srv)) {
            ask_unless_fresh(std::get<ServiceTarget>(service->record.data).host, DnsType::a);
        }
    }
    return questions;
}

MdnsCache::Time MdnsCache::next_deadline(Time now) const {
    Time next = Time::max();
    for (const Entry& entry : entries_) {
        for (const int percent : refresh_percents) {
            if (const Time time = entry.at_percent_of_life(percent); time > now) next = std::min(next, time);
        }
    }
    return next;
}

}  // namespace qv::cast
