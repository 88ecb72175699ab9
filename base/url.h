// Web addresses, read and written by the rules that browsers follow (the WHATWG URL standard).
//
//     QV_TRY(auto feed, Url::parse("HTTPS://Example.com:443/a/../feed?x=1#top"));
//     feed.text()                  -> "https://example.com/feed?x=1#top"
//     QV_TRY(auto next, feed.join("../b"));
//
// A Url always holds a valid address in its one normal text form, so two of them are the same address
// exactly when they compare equal. Odd spellings disappear while reading: 0x7f.1 and 2130706433 both
// become 127.0.0.1, %2e%2e counts as "..", names in other scripts become their "xn--" form. Judge a host
// by host() or address() and never by the text that a stranger sent.
//
// That holds for the standard's special schemes alone (http, https, ws, wss, ftp, file). The host of any
// other address, such as udp:// or socks5://, is not normalised: "udp://0x7f.1" keeps its spelling. So a rule
// about addresses judges the address that is connected to, never the URL.
//
// Everything returned as std::string_view points into the Url.
#pragma once

#include <compare>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/address.h"
#include "base/result.h"

namespace qv {

using QueryPairs = std::vector<std::pair<std::string, std::string>>;

class Url {
public:
    // Texts longer than this are refused, as given and in normal form.
    static constexpr std::size_t size_limit = 4 * 1024 * 1024;

    // Reads an absolute address. The error's text says what is wrong with it and never repeats it: an
    // address may hold a password.
    static Result<Url> parse(std::string_view text);

    // The address that `reference` means when it stands in a document at this one. An absolute reference
    // stands for itself.
    Result<Url> join(std::string_view reference) const;

    // The whole address.
    const std::string& text() const { return text_; }

    std::string_view scheme() const;    // "https"
    std::string_view user() const;      // percent-encoded as in the text; "" when there is none
    std::string_view password() const;  // likewise

    // The host as the text has it: "example.com", "127.0.0.1", "[::1]". "" when there is none, as in
    // "mailto:x" and "file:///x".
    std::string_view host() const;
    // The host's address, when it is an address and not a name.
    std::optional<IpAddress> address() const;

    // The port that the text names. It never names the scheme's own one (80 for http).
    std::optional<std::uint16_t> port() const;
    // The port to connect to: port(), else the one of ftp, http, https, ws or wss.
    std::optional<std::uint16_t> port_or_default() const;

    std::string_view path() const;                     // "/feed"; percent-encoded as in the text
    std::optional<std::string_view> query() const;     // without its "?"
    std::optional<std::string_view> fragment() const;  // without its "#"

    // An address like "mailto:x" whose path is not made of segments; nothing relative can be joined to it.
    bool has_opaque_path() const;

    // The query's form-encoded pairs, decoded, in their order.
    QueryPairs query_pairs() const;
    // Writes pairs form-encoded behind the query that is there.
    void append_query_pairs(const QueryPairs& pairs);
    // Puts pairs in place of the query. No pairs: no query.
    void set_query_pairs(const QueryPairs& pairs);

    // The same address without its fragment, which servers never see.
    Url without_fragment() const;

    // Scheme, host and port: "https://example.com" or "http://127.0.0.1:8080". Nothing for schemes other
    // than ftp, http, https, ws and wss; such addresses share their origin with nobody.
    std::optional<std::string> origin() const;
    bool same_origin(const Url& other) const;

    // The local file that a file: address names. Fails for other schemes, for a host other than the
    // local machine, and for a name with a zero byte.
    Result<std::filesystem::path> file_path() const;

    bool operator==(const Url& other) const { return text_ == other.text_; }
    std::strong_ordering operator<=>(const Url& other) const { return text_ <=> other.text_; }

private:
    struct Parts;
    class Parser;

    Url() = default;
    static Result<Url> parse(std::string_view text, const Url* base);
    static Url assemble(const Parts& parts);
    Parts parts() const;
    std::string_view between(std::uint32_t begin, std::uint32_t end) const;
    bool has_authority() const;

    // scheme ":" ["//" [user [":" password] "@"] host [":" port]] path ["?" query] ["#" fragment]
    std::string text_;

    // Where the parts lie in it. Without a host all of them up to the path lie at the end of the scheme.
    static constexpr std::uint32_t absent = 0xffffffff;
    std::uint32_t scheme_end_ = 0;  // the ":"
    std::uint32_t user_end_ = 0;    // the ":" or "@" after the user, or where the host begins
    std::uint32_t host_begin_ = 0;
    std::uint32_t host_end_ = 0;
    std::uint32_t path_begin_ = 0;
    std::uint32_t query_begin_ = absent;     // after the "?"
    std::uint32_t fragment_begin_ = absent;  // after the "#"
    std::optional<std::uint16_t> port_;
};

// --- Encodings ------------------------------------------------------------------------------------

// Writes every byte other than A-Z, a-z, 0-9 and `kept` as %XX. With the usual "-._~" the result fits
// anywhere in an address. As a segment of a path, "." and ".." keep their meaning.
std::string percent_encode(std::string_view text, std::string_view kept = "-._~");
// Turns each %XX into its byte; a "%" without two digits stays. The result may be any bytes.
std::string percent_decode(std::string_view text);

// The encoding of web forms: a space becomes "+"; A-Z, a-z, 0-9, "*", "-", "." and "_" stay; all else
// becomes %XX, "~" included.
std::string form_encode(std::string_view text);
std::string form_encode(const QueryPairs& pairs);  // "a=1&b=two+words"
// Decodes pairs; "a&=&b=1" yields ("a", ""), ("", "") and ("b", "1"). Bytes that are not UTF-8 become
// U+FFFD.
QueryPairs form_decode(std::string_view text);

// The address of any scheme, however odd, without the name and password for its server.
std::string without_login(std::string_view address);

}  // namespace qv
