#include "base/url.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/numbers.h"
#include "base/text.h"
#include "base/url_internal.h"

namespace qv {

namespace {

using url_internal::append_percent_encoded;
using url_internal::KeptBytes;

constexpr KeptBytes kept_in_user = KeptBytes::all_but(" \"#<>?^`{}/:;=@[\\]|");
constexpr KeptBytes kept_in_path = KeptBytes::all_but(" \"#<>?^`{}");
constexpr KeptBytes kept_in_opaque_path = KeptBytes::all_but("");
constexpr KeptBytes kept_in_query = KeptBytes::all_but(" \"#<>");
constexpr KeptBytes kept_in_special_query = KeptBytes::all_but(" \"#<>'");
constexpr KeptBytes kept_in_fragment = KeptBytes::all_but(" \"<>`");

struct SpecialScheme {
    std::string_view name;
    std::optional<std::uint16_t> port;
};
constexpr std::array<SpecialScheme, 6> special_schemes{
    {{"http", 80}, {"https", 443}, {"ws", 80}, {"wss", 443}, {"ftp", 21}, {"file", std::nullopt}}};

const SpecialScheme* find_special(std::string_view scheme) {
    const auto found = std::ranges::find(special_schemes, scheme, &SpecialScheme::name);
    return found == special_schemes.end() ? nullptr : found;
}

bool is_drive_letter(std::string_view text) {
    return text.size() == 2 && is_ascii_letter(text[0]) && (text[1] == ':' || text[1] == '|');
}

// Whether a drive letter stands alone at the start: "C:", "C|/x", "C:?q".
bool starts_with_drive_letter(std::string_view text) {
    return is_drive_letter(text.substr(0, 2)) &&
           (text.size() == 2 || std::string_view("/\\?#").find(text[2]) != std::string_view::npos);
}

// How many dots a segment stands for: "." and "%2e" are 1, "..", "%2E." and the like 2, all others 0.
int dots(std::string_view segment) {
    int count = 0;
    while (!segment.empty() && count < 3) {
        if (segment.front() == '.') {
            segment.remove_prefix(1);
        } else if (starts_with_ignoring_ascii_case(segment, "%2e")) {
            segment.remove_prefix(3);
        } else {
            return 0;
        }
        ++count;
    }
    return count < 3 ? count : 0;
}

std::unexpected<Error> wrong(std::string text) { return fail(std::move(text), ErrorKind::invalid_input); }

}  // namespace

// An address taken apart, each part in its normal form.
struct Url::Parts {
    std::string scheme;
    std::string user;
    std::string password;
    std::optional<std::string> host;
    std::optional<std::uint16_t> port;
    std::string path;  // "/a/b", or anything when it is opaque
    bool opaque_path = false;
    std::optional<std::string> query;
    std::optional<std::string> fragment;
};

// Reads from front to back. `rest_` is what has not been read yet; each step takes its part off.
class Url::Parser {
public:
    explicit Parser(std::string_view text) : rest_(text) {}

    Result<Parts> parse(const Url* base) {
        take_scheme();
        if (!url_.scheme.empty()) {
            special_ = find_special(url_.scheme);
            if (url_.scheme == "file") {
                QV_TRY(after_file_scheme(base));
            } else if (special_) {
                // "http:x" in a document at an http address is relative, as old pages have it.
                if (base && base->scheme() == url_.scheme && !rest_.starts_with("//")) {
                    QV_TRY(relative(base->parts()));
                } else {
                    QV_TRY(web_authority());
                }
            } else if (take("//")) {
                QV_TRY(authority());
            } else if (take("/")) {
                path();
            } else {
                opaque_path();
            }
        } else {
            if (!base) return wrong("the address has no scheme");
            Parts start = base->parts();
            if (start.opaque_path) {
                if (!rest_.starts_with('#')) return wrong("nothing relative can be joined to this address");
                url_ = std::move(start);
            } else {
                url_.scheme = start.scheme;
                special_ = find_special(url_.scheme);
                QV_TRY(url_.scheme == "file" ? after_file_scheme(base) : relative(std::move(start)));
            }
        }
        query_and_fragment();
        return std::move(url_);
    }

private:
    bool take(std::string_view prefix) {
        if (!rest_.starts_with(prefix)) return false;
        rest_.remove_prefix(prefix.size());
        return true;
    }

    bool is_slash(char c) const { return c == '/' || (c == '\\' && special_); }

    bool take_slash() {
        if (rest_.empty() || !is_slash(rest_.front())) return false;
        rest_.remove_prefix(1);
        return true;
    }

    // Takes everything before the next slash, "?" or "#".
    std::string_view take_segment() {
        const std::size_t end = std::min(rest_.find_first_of(special_ ? "/\\?#" : "/?#"), rest_.size());
        const std::string_view segment = rest_.substr(0, end);
        rest_.remove_prefix(end);
        return segment;
    }

    void take_scheme() {
        if (rest_.empty() || !is_ascii_letter(rest_.front())) return;
        std::size_t end = 1;
        while (end < rest_.size() && (is_ascii_letter(rest_[end]) || is_ascii_digit(rest_[end]) ||
                                      rest_[end] == '+' || rest_[end] == '-' || rest_[end] == '.'))
            ++end;
        if (end == rest_.size() || rest_[end] != ':') return;
        url_.scheme = ascii_lower(rest_.substr(0, end));
        rest_.remove_prefix(end + 1);
    }

    // After "http:" any number of slashes may stand, also none.
    Result<> web_authority() {
        while (take_slash()) {
        }
        return authority();
    }

    // [user [":" password] "@"] host [":" port] and the path behind it.
    Result<> authority() {
        std::string_view text = take_segment();
        const std::size_t at = text.rfind('@');
        if (at != std::string_view::npos) {
            const std::string_view login = text.substr(0, at);
            const std::size_t colon = std::min(login.find(':'), login.size());
            append_percent_encoded(url_.user, login.substr(0, colon), kept_in_user);
            append_percent_encoded(url_.password, login.substr(std::min(colon + 1, login.size())),
                                   kept_in_user);
            text.remove_prefix(at + 1);
            if (text.empty()) return wrong("the host is empty");
        }
        // The first colon outside of brackets ends the host.
        std::size_t end = 0;
        for (bool in_brackets = false; end < text.size() && (text[end] != ':' || in_brackets); ++end) {
            if (text[end] == '[') in_brackets = true;
            if (text[end] == ']') in_brackets = false;
        }
        const std::string_view host = text.substr(0, end);
        if (host.empty() && (special_ || end < text.size())) return wrong("the host is empty");
        url_.host.emplace();
        if (!host.empty()) {
            QV_TRY(url_.host, url_internal::normal_host(host, special_ != nullptr));
        }
        if (end + 1 < text.size()) {
            QV_TRY(port(text.substr(end + 1)));
        }
        path_start();
        return {};
    }

    Result<> port(std::string_view text) {
        const auto number = text.starts_with('+') ? std::nullopt : parse_number<std::uint16_t>(text);
        if (!number) return wrong("the port is no number up to 65535");
        if (!special_ || special_->port != number) url_.port = number;
        return {};
    }

    // A text without a scheme of its own, in a document at `start`.
    Result<> relative(Parts start) {
        if (take_slash()) {
            if (take_slash()) return special_ ? web_authority() : authority();
            url_ = std::move(start);
            url_.path.clear();
            url_.query.reset();
            url_.fragment.reset();
            path();
        } else if (continue_from(std::move(start))) {
            shorten_path();
            path();
        }
        return {};
    }

    // Takes the document's address over. False when the rest changes no more than its query and fragment.
    bool continue_from(Parts start) {
        url_ = std::move(start);
        url_.fragment.reset();
        if (rest_.empty() || rest_.front() == '#') return false;
        url_.query.reset();
        return rest_.front() != '?';
    }

    Result<> after_file_scheme(const Url* base) {
        url_.host.emplace();
        std::optional<Parts> start;
        if (base && base->scheme() == "file") start = base->parts();
        if (take_slash()) {
            if (take_slash()) return file_host();
            if (start) {
                url_.host = start->host;
                // "/x" stays on the drive of the document.
                if (!starts_with_drive_letter(rest_) && has_drive_letter(start->path))
                    url_.path = start->path.substr(0, 3);
            }
        } else if (start) {
            if (!continue_from(std::move(*start))) return {};
            if (starts_with_drive_letter(rest_)) {
                url_.path.clear();
            } else {
                shorten_path();
            }
        }
        path();
        return {};
    }

    Result<> file_host() {
        const std::string_view all = rest_;
        const std::string_view host = take_segment();
        if (is_drive_letter(host)) {
            rest_ = all;
            path();
            return {};
        }
        if (!host.empty()) {
            QV_TRY(url_.host, url_internal::normal_host(host, true));
            if (url_.host == "localhost") url_.host->clear();
        }
        path_start();
        return {};
    }

    // The web's addresses always have a path; others may do without.
    void path_start() {
        if (take_slash() || special_) path();
    }

    // Reads segments; the slash before the first is already taken.
    void path() {
        for (;;) {
            const std::string_view segment = take_segment();
            const bool last = !take_slash();
            const int up = dots(segment);
            if (up == 2) shorten_path();
            if (up > 0) {
                if (last) url_.path += '/';
            } else {
                const bool drive = url_.scheme == "file" && url_.path.empty() && is_drive_letter(segment);
                url_.path += '/';
                append_percent_encoded(url_.path, segment, kept_in_path);
                if (drive) url_.path.back() = ':';
            }
            if (last) return;
        }
    }

    // Whether the first segment is a drive: "/C:" or "/C:/x".
    static bool has_drive_letter(std::string_view path) {
        return path.size() >= 3 && is_ascii_letter(path[1]) && path[2] == ':' &&
               (path.size() == 3 || path[3] == '/');
    }

    // Takes the last segment away. A drive letter stays.
    void shorten_path() {
        if (url_.scheme == "file" && url_.path.size() == 3 && has_drive_letter(url_.path)) return;
        if (!url_.path.empty()) url_.path.erase(url_.path.rfind('/'));
    }

    void opaque_path() {
        url_.opaque_path = true;
        const std::size_t end = std::min(rest_.find_first_of("?#"), rest_.size());
        append_percent_encoded(url_.path, rest_.substr(0, end), kept_in_opaque_path);
        rest_.remove_prefix(end);
        // A last space would be lost once the query and the fragment are taken away.
        if (!rest_.empty() && url_.path.ends_with(' ')) url_.path.replace(url_.path.size() - 1, 1, "%20");
    }

    void query_and_fragment() {
        if (take("?")) {
            const std::size_t end = std::min(rest_.find('#'), rest_.size());
            append_percent_encoded(url_.query.emplace(), rest_.substr(0, end),
                                   special_ ? kept_in_special_query : kept_in_query);
            rest_.remove_prefix(end);
        }
        if (take("#")) append_percent_encoded(url_.fragment.emplace(), rest_, kept_in_fragment);
    }

    std::string_view rest_;
    Parts url_;
    const SpecialScheme* special_ = nullptr;
};

Result<Url> Url::parse(std::string_view text, const Url* base) {
    if (text.size() > size_limit) return wrong("the address is too long");
    auto is_blank = [](char c) { return static_cast<unsigned char>(c) <= ' '; };
    while (!text.empty() && is_blank(text.front())) text.remove_prefix(1);
    while (!text.empty() && is_blank(text.back())) text.remove_suffix(1);
    std::string clean = lossy_utf8(text);
    std::erase_if(clean, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
    QV_TRY(const Parts parts, Parser(clean).parse(base));
    Url url = assemble(parts);
    if (url.text_.size() > size_limit) return wrong("the address is too long");
    return url;
}

Url Url::assemble(const Parts& parts) {
    Url url;
    std::string& text = url.text_;
    auto here = [&] { return static_cast<std::uint32_t>(text.size()); };
    text = parts.scheme;
    url.scheme_end_ = here();
    text += ':';
    if (parts.host) {
        text += "//";
        text += parts.user;
        url.user_end_ = here();
        if (!parts.password.empty()) text.append(":").append(parts.password);
        if (!parts.user.empty() || !parts.password.empty()) text += '@';
        url.host_begin_ = here();
        text += *parts.host;
        url.host_end_ = here();
        if (parts.port) text += fmt::format(":{}", *parts.port);
        url.port_ = parts.port;
    } else {
        url.user_end_ = url.host_begin_ = url.host_end_ = here();
        // Without this, a path that begins with two slashes would read as a host.
        if (!parts.opaque_path && parts.path.starts_with("//")) text += "/.";
    }
    url.path_begin_ = here();
    text += parts.path;
    if (parts.query) {
        text += '?';
        url.query_begin_ = here();
        text += *parts.query;
    }
    if (parts.fragment) {
        text += '#';
        url.fragment_begin_ = here();
        text += *parts.fragment;
    }
    return url;
}

Url::Parts Url::parts() const {
    Parts parts;
    parts.scheme = scheme();
    parts.user = user();
    parts.password = password();
    if (has_authority()) parts.host = host();
    parts.port = port_;
    parts.path = path();
    parts.opaque_path = has_opaque_path();
    parts.query = query();
    parts.fragment = fragment();
    return parts;
}

Result<Url> Url::parse(std::string_view text) { return parse(text, nullptr); }

Result<Url> Url::join(std::string_view reference) const { return parse(reference, this); }

std::string_view Url::between(std::uint32_t begin, std::uint32_t end) const {
    return std::string_view(text_).substr(begin, end - begin);
}

std::string_view Url::scheme() const { return between(0, scheme_end_); }

bool Url::has_authority() const { return host_begin_ > scheme_end_ + 1; }

std::string_view Url::user() const { return has_authority() ? between(scheme_end_ + 3, user_end_) : ""; }

std::string_view Url::password() const {
    return host_begin_ - user_end_ > 1 ? between(user_end_ + 1, host_begin_ - 1) : "";
}

std::string_view Url::host() const { return between(host_begin_, host_end_); }

std::optional<IpAddress> Url::address() const {
    std::string_view text = host();
    if (text.starts_with('[')) text = text.substr(1, text.size() - 2);
    return IpAddress::parse(text);
}

std::optional<std::uint16_t> Url::port() const { return port_; }

std::optional<std::uint16_t> Url::port_or_default() const {
    if (port_) return port_;
    const SpecialScheme* special = find_special(scheme());
    return special ? special->port : std::nullopt;
}

std::string_view Url::path() const {
    const auto end = static_cast<std::uint32_t>(text_.size());
    return between(path_begin_, std::min({end, query_begin_ - 1, fragment_begin_ - 1}));
}

std::optional<std::string_view> Url::query() const {
    if (query_begin_ == absent) return std::nullopt;
    return between(query_begin_, std::min(static_cast<std::uint32_t>(text_.size()), fragment_begin_ - 1));
}

std::optional<std::string_view> Url::fragment() const {
    if (fragment_begin_ == absent) return std::nullopt;
    return between(fragment_begin_, static_cast<std::uint32_t>(text_.size()));
}

bool Url::has_opaque_path() const { return !has_authority() && !path().starts_with('/'); }

QueryPairs Url::query_pairs() const { return form_decode(query().value_or("")); }

void Url::append_query_pairs(const QueryPairs& pairs) {
    if (pairs.empty()) return;
    Parts changed = parts();
    if (!changed.query) changed.query.emplace();
    if (!changed.query->empty()) *changed.query += '&';
    *changed.query += form_encode(pairs);
    *this = assemble(changed);
}

void Url::set_query_pairs(const QueryPairs& pairs) {
    Parts changed = parts();
    changed.query.reset();
    if (!pairs.empty()) changed.query = form_encode(pairs);
    *this = assemble(changed);
}

Url Url::without_fragment() const {
    Parts changed = parts();
    changed.fragment.reset();
    return assemble(changed);
}

std::optional<std::string> Url::origin() const {
    const SpecialScheme* special = find_special(scheme());
    if (!special || !special->port) return std::nullopt;
    return fmt::format("{}://{}", scheme(), between(host_begin_, path_begin_));
}

bool Url::same_origin(const Url& other) const {
    const auto mine = origin();
    return mine && mine == other.origin();
}

Result<std::filesystem::path> Url::file_path() const {
    if (scheme() != "file") return wrong("the address names no file");
    if (!host().empty()) return wrong("the file lies on another machine");
    std::string path_bytes = percent_decode(path());
    if (path_bytes.find('\0') != std::string::npos) return wrong("the file name has a zero byte");
    return std::filesystem::path(std::move(path_bytes));
}

std::string without_login(std::string_view address) {
    constexpr std::string_view mark = "://";
    const std::size_t scheme = address.find(mark);
    if (scheme == std::string_view::npos) return std::string(address);
    const std::size_t begin = scheme + mark.size();
    const std::string_view authority = address.substr(begin, address.find_first_of("/\\?#", begin) - begin);
    return std::string(address).erase(begin, authority.rfind('@') + 1);
}

}  // namespace qv
