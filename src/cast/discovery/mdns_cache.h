// What multicast DNS has said of "_googlecast._tcp.local.", and what is still to be asked. Time is an
// argument.
#pragma once

#include <string>
#include <vector>

#include "net/timer.h"
#include "src/cast/discovery/device_info.h"
#include "src/cast/discovery/dns_message.h"

namespace qv::cast {

// The question that asks all receivers to name themselves.
DnsQuestion browse_question();

class MdnsCache {
public:
    using Time = net::Clock::time_point;

    // Takes the records of one response that concern receivers, up to a bound. True when any of them is news.
    bool add(const std::vector<DnsRecord>& records, Time now);
    // True when any record has expired.
    bool expire(Time now);

    // Those whose port and a usable address are known.
    std::vector<CastDeviceInfo> receivers() const;

    // For records that are missing, or near the end of their lives.
    std::vector<DnsQuestion> open_questions(Time now) const;
    // When a record next should be asked for again (RFC 6762, 5.2) or expires.
    Time next_deadline(Time now) const;

private:
    struct Entry {
        DnsRecord record;
        Time received;
        // The record's name, and the one that a PTR or SRV record points to, in a form that compares quickly:
        // one response may hold hundreds of records, and each is held against every entry.
        std::string name_key;
        std::string target_key;

        Time at_percent_of_life(int percent) const;
    };

    bool is_wanted(const DnsRecord& record) const;
    bool store(const DnsRecord& record, Time now);
    std::vector<const Entry*> find(const DnsName& name, DnsType type) const;
    std::optional<CastDeviceInfo> resolve(const DnsName& instance) const;

    std::vector<Entry> entries_;  // oldest first
};

}  // namespace qv::cast
