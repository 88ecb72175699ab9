#include "src/plugins/index/signed_index.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/digest.h"
#include "base/json_record.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/text_parsing.h"
#include "src/plugins/disk/primitives.h"

namespace qv {

template <>
struct JsonForm<plugins::Picture> {
    static constexpr JsonField fields[] = {json_field<&plugins::Picture::path>("path"),
                                           json_field<&plugins::Picture::hash>("hash")};
    static constexpr JsonRecordView view{"Picture", fields, false};

    static bool read(JsonReader& reader, const Json& from, plugins::Picture& to) {
        return read_json_record(reader, from, &to, view);
    }
    static Json write(const plugins::Picture& picture) { return write_json_record(&picture, view); }
};

template <>
struct JsonForm<plugins::IndexEntry> {
    using Entry = plugins::IndexEntry;
    static constexpr JsonField fields[] = {
        json_field<&Entry::id>("id"),
        json_field<&Entry::version>("version"),
        json_field<&Entry::package>("package"),
        json_field<&Entry::size>("size"),
        json_field<&Entry::hash>("hash"),
        json_field<&Entry::name>("name", json_may_miss),
        json_field<&Entry::names>("names", json_may_miss),
        json_field<&Entry::description>("description", json_may_miss),
        json_field<&Entry::author>("author"),
        json_field<&Entry::glyph>("glyph"),
        json_field<&Entry::category>("category"),
        json_field<&Entry::hosts>("hosts", json_may_miss),
        json_field<&Entry::user_hosts>("userHosts", json_may_miss),
        json_field<&Entry::media_hosts>("mediaHosts", json_may_miss),
        json_field<&Entry::avatar>("avatar"),
        json_field<&Entry::icon>("icon"),
        json_field<&Entry::accent>("accent"),
    };
    static constexpr JsonRecordView view{"Entry", fields, false};

    static bool read(JsonReader& reader, const Json& from, Entry& to) {
        return read_json_record(reader, from, &to, view);
    }
    static Json write(const Entry& entry) { return write_json_record(&entry, view); }
};

}  // namespace qv

namespace qv::plugins {
namespace {

namespace fs = std::filesystem;

constexpr std::uint32_t index_format = 1;
constexpr std::chrono::seconds lock_timeout{5};

struct Format {
    std::uint32_t format = 0;

    static constexpr JsonField json[] = {json_field<&Format::format>("format")};
};

struct IndexFile {
    std::uint64_t sequence = 0;
    std::vector<IndexEntry> plugins;

    static constexpr JsonField json[] = {json_field<&IndexFile::sequence>("sequence"),
                                         json_field<&IndexFile::plugins>("plugins")};
};

// The file holds "SEQUENCE SIGNER".
struct SequenceRecord {
    std::uint64_t sequence = 0;
    std::optional<Ed25519Key> signer;

    std::uint64_t floor(std::span<const Ed25519Key> keys) const {
        return signer && std::ranges::count(keys, *signer) == 0 ? 0 : sequence;
    }
    bool operator==(const SequenceRecord&) const = default;
};

template <class T>
FetchResult<T> or_failure(Result<T> result, FailureKind kind, std::string context) {
    if (!result) return fail_fetch(kind, result.error().with_context(std::move(context)).message());
    if constexpr (std::is_void_v<T>) {
        return {};
    } else {
        return *std::move(result);
    }
}

Result<SequenceRecord> read_sequence_file(const fs::path& file) {
    QV_TRY(const auto text, read_file_with_retry(file));
    if (!text) return SequenceRecord();
    std::string_view rest = *text;
    if (trim(rest).empty()) return fail("empty");
    const auto sequence = parse_number<std::uint64_t>(take_word(rest));
    if (!sequence) return fail("not a number");
    const std::string_view key = take_word(rest);
    const auto signer = parse_hex<sizeof(Ed25519Key)>(key);
    if (!key.empty() && !signer) return fail("not a key");
    if (!trim(rest).empty()) return fail("more than a sequence and a key");
    return SequenceRecord{*sequence, signer};
}

FetchResult<SequenceRecord> read_index_sequence(const fs::path& file) {
    return or_failure(read_sequence_file(file), FailureKind::catalog_unavailable,
                      "the plugin catalog's last sequence cannot be read");
}

FetchResult<Ed25519Key> find_signer(std::string_view document, std::string_view signature_text,
                                    std::span<const Ed25519Key> keys) {
    const Bytes signature = parse_hex(trim(signature_text)).value_or(Bytes());
    const std::string message = std::string(index_signature_domain).append(document);
    if (const auto signer = find_ed25519_signer(keys, message, signature)) return *signer;
    return fail_fetch(FailureKind::catalog_unverified,
                      "the catalog's index is not signed by a key this player trusts");
}

template <class View>
FetchResult<View> read_document(std::string_view document) {
    return or_failure(read_json<View>(document), FailureKind::catalog_unverified,
                      "the catalog's index cannot be read");
}

}  // namespace

FetchResult<Index> read_index(std::string_view document) {
    QV_TRY(const Format format, read_document<Format>(document));
    if (format.format != index_format) {
        return fail_fetch(
            FailureKind::catalog_outdated,
            fmt::format(
                "the catalog's index is of format {}, which this player cannot read: update the player",
                format.format));
    }
    QV_TRY(IndexFile file, read_document<IndexFile>(document));
    return Index{file.sequence, std::move(file.plugins)};
}

FetchResult<std::uint64_t> read_sequence_floor(const fs::path& sequence_file,
                                               std::span<const Ed25519Key> keys) {
    QV_TRY(const SequenceRecord record, read_index_sequence(sequence_file));
    return record.floor(keys);
}

FetchResult<Index> verify_plugin_index(const fs::path& sequence_file, std::string_view document,
                                       std::string_view signature, std::span<const Ed25519Key> keys) {
    const fs::path lock_file = fs::path(sequence_file).replace_extension("lock");
    QV_TRY(const platform::FileLock lock,
           or_failure(lock_file_with_deadline(lock_file, lock_timeout), FailureKind::catalog_unavailable,
                      "the plugin catalog's sequence cannot be locked"));
    QV_TRY(const SequenceRecord last, read_index_sequence(sequence_file));
    QV_TRY(const Ed25519Key signer, find_signer(document, signature, keys));
    QV_TRY(Index index, read_index(document));
    if (index.sequence < last.floor(keys)) {
        return fail_fetch(FailureKind::catalog_unverified,
                          "the catalog's index is older than one this player has seen");
    }
    if (last != SequenceRecord{index.sequence, signer}) {
        QV_TRY(or_failure(
            write_file_atomically(sequence_file, fmt::format("{} {}", index.sequence, hex(signer))),
            FailureKind::catalog_unavailable, "the plugin catalog's sequence cannot be written down"));
    }
    return index;
}

}  // namespace qv::plugins
