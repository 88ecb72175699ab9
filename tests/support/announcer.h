// A maker who signs announcement feeds with a key of its own, and publishes them on a stand-in.
#pragma once

#include "base/digest.h"
#include "src/installer/signing_key.h"
#include "tests/support/stand_in_service.h"
#include "tests/support/temporary_folder.h"

namespace qv::test {

inline const std::string announce_feed_path = "/announce/feed.json";
inline const std::string announce_signature_path = "/announce/feed.json.sig";

inline std::string announce_feed(int serial, std::string_view entries = "") {
    return fmt::format(R"({{"format": 1, "serial": {}, "entries": [{}]}})", serial, entries);
}

class Announcer {
public:
    // Both in base64.
    std::string public_key() const { return base64(parse_hex(key_.public_key().value()).value()); }
    std::string sign(std::string_view feed) const {
        return base64(parse_hex(key_.sign(feed).value()).value());
    }

    void publish(StandInService& server, const std::string& feed) const {
        server.answer(announce_feed_path, http_answer(200, feed));
        server.answer(announce_signature_path, http_answer(200, " " + sign(feed) + "\r\n"));
    }

private:
    TemporaryFolder folder_;
    installer::SigningKey key_ = installer::SigningKey::create(folder_ / "key").value();
};

}  // namespace qv::test
