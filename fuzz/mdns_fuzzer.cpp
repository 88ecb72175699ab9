// An mDNS response: its receivers have valid names, what is still to be asked can be written, and all
// expires.
#include "base/assert.h"
#include "base/text.h"
#include "fuzz/fuzz_target.h"
#include "src/cast/discovery/mdns_cache.h"

void qv::fuzz::run(std::string_view input) {
    using namespace qv::cast;
    const auto records = decode_dns_response(input);
    if (!records) return;

    MdnsCache cache;
    const MdnsCache::Time now;
    cache.add(*records, now);
    for (const CastDeviceInfo& receiver : cache.receivers())
        QV_ASSERT(is_valid_utf8(receiver.id + receiver.name + receiver.model));

    Bytes query = encode_dns_query(cache.open_questions(now));
    query[2] = 0x80;  // as a response without records it must read
    QV_ASSERT(decode_dns_response(query).has_value());

    cache.expire(now + std::chrono::hours(2));
    QV_ASSERT(cache.next_deadline(now) == MdnsCache::Time::max());
}
