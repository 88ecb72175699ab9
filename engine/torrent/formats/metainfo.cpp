#include "engine/torrent/formats/metainfo.h"

#include <fmt/core.h>

#include <algorithm>
#include <cstring>
#include <limits>
#include <string_view>

#include "base/encoding.h"
#include "base/text.h"
#include "engine/bencode/reader.h"
#include "engine/bencode/writer.h"
#include "platform/log.h"
#include "platform/paths.h"

namespace qv::engine {
namespace {

constexpr std::string_view nameless_file = "torrent-content";
constexpr std::string_view default_encoding = "utf-8";
// The label is looked up for every name, so it must be short. A longer one is no label that anybody knows.
constexpr std::size_t max_encoding_label = 64;
// The longest name that Linux takes. Other systems count characters, of which 255 may have a thousand bytes.
constexpr std::size_t max_name_size = 255;
constexpr std::size_t max_extension_size = 16;
// In all paths together. A name of three bytes takes about a hundred in memory.
constexpr std::size_t max_path_components = 2'000'000;

// --- Decoding: the fields as they stand, pointing into the bytes ----------------------------------

struct RawFile {
    std::vector<std::string_view> path;
    std::uint64_t length = 0;
    std::string_view attributes;
};

struct RawInfo {
    std::string_view name;
    std::string_view pieces;
    std::uint32_t piece_length = 0;
    bool is_private = false;
    std::optional<std::uint64_t> length;  // of the only file
    std::string_view attributes;          // likewise
    std::optional<std::vector<RawFile>> files;
};

struct RawTorrent {
    RawInfo info;
    ByteView info_bytes;
    std::string_view encoding;
    std::vector<std::string> trackers;
};

Result<std::string_view> optional_string(const bencode::Dictionary& dictionary, std::string_view key) {
    QV_TRY(const auto text, dictionary.optional<std::string_view>(key));
    return text.value_or("");
}

Result<RawFile> decode_file(bencode::Value value, std::size_t& components) {
    QV_TRY(const auto entry, value.as<bencode::Dictionary>());
    RawFile file;
    QV_TRY(file.length, entry.required<std::uint64_t>("length"));
    QV_TRY(file.attributes, optional_string(entry, "attr"));
    QV_TRY(const auto path, entry.required<bencode::List>("path"));
    for (const bencode::Value component : path) {
        QV_TRY(const auto name, component.as<std::string_view>());
        if (++components > max_path_components)
            return fail("the torrent has too many files", ErrorKind::too_large);
        file.path.push_back(name);
    }
    return file;
}

Result<RawInfo> decode_info(const bencode::Dictionary& dictionary) {
    RawInfo info;
    QV_TRY(info.name, optional_string(dictionary, "name"));
    QV_TRY(info.pieces, dictionary.required<std::string_view>("pieces"));
    QV_TRY(info.piece_length, dictionary.required<std::uint32_t>("piece length"));
    QV_TRY(const auto is_private, dictionary.optional<std::int64_t>("private"));
    info.is_private = is_private.value_or(0) != 0;
    QV_TRY(info.length, dictionary.optional<std::uint64_t>("length"));
    QV_TRY(info.attributes, optional_string(dictionary, "attr"));
    QV_TRY(const auto files, dictionary.optional<bencode::List>("files"));
    if (!files) return info;
    info.files.emplace();
    std::size_t components = 0;
    for (const bencode::Value value : *files) {
        QV_TRY(RawFile file, decode_file(value, components));
        info.files->push_back(std::move(file));
    }
    return info;
}

Result<std::vector<std::string>> decode_trackers(const bencode::Dictionary& root) {
    std::vector<std::string> trackers;
    QV_TRY(const auto tiers, root.optional<bencode::List>("announce-list"));
    if (tiers) {
        for (const bencode::Value value : *tiers) {
            QV_TRY(const auto tier, value.as<bencode::List>());
            for (const bencode::Value entry : tier) {
                QV_TRY(const auto url, entry.as<std::string_view>());
                trackers.emplace_back(url);
            }
        }
    }
    QV_TRY(const auto announce, optional_string(root, "announce"));
    if (trackers.empty() && !announce.empty()) trackers.emplace_back(announce);
    return trackers;
}

Result<RawTorrent> decode_torrent(ByteView bytes) {
    // Only a prefix: web servers append line breaks, and worse.
    QV_TRY(const auto value, bencode::parse_prefix(bytes));
    if (platform::log_enabled(platform::LogLevel::trace, "tavex::session")) {
        platform::log_trace("tavex::session", "all fields in torrent: {}", bencode::describe(value));
    }
    QV_TRY(const auto root, value.as<bencode::Dictionary>());
    QV_TRY(const auto info, root.required<bencode::Dictionary>("info"));
    RawTorrent torrent;
    torrent.info_bytes = info.raw();
    QV_TRY(torrent.info, decode_info(info));
    QV_TRY(torrent.encoding, optional_string(root, "encoding"));
    QV_TRY(torrent.trackers, decode_trackers(root));
    return torrent;
}

// --- Validation -----------------------------------------------------------------------------------

std::unexpected<Error> refuse(std::string text) { return fail(std::move(text), ErrorKind::invalid_input); }

std::string decode_name(std::string_view bytes, std::string_view encoding) {
    return decode_text(bytes, marked_encoding(bytes).value_or(encoding));
}

FileAttributes read_file_attributes(std::string_view letters) {
    // Only the first, however many a hostile torrent has.
    if (const auto unknown = letters.find_first_not_of("phxl"); unknown != std::string_view::npos)
        platform::log_debug("tavex::session", "unknown file attribute {}",
                            qv::quoted(letters.substr(unknown, 1)));
    return {.padding = letters.contains('p'),
            .hidden = letters.contains('h'),
            .executable = letters.contains('x'),
            .symlink = letters.contains('l')};
}

// Names are judged after decoding, because an encoding can hide a separator.
Result<std::filesystem::path> torrent_file_relative_path(const RawFile& file, std::string_view encoding) {
    if (file.path.empty()) return refuse("a file of the torrent has no name");
    std::string path;
    for (const std::string_view component : file.path) {
        const std::string name = decode_name(component, encoding);
        if (!platform::is_plain_name(name)) return refuse("path traversal in torrent name detected");
        if (!path.empty()) path += '/';
        path += shorten_name(name);
    }
    return std::filesystem::path(std::move(path));
}

// Two files under one path would overwrite each other's verified bytes.
Result<> check_distinct_paths(const std::vector<TorrentFile>& files) {
    std::vector<std::string_view> paths;
    for (const TorrentFile& file : files) {
        if (!file.attributes.padding) paths.push_back(file.relative_path.native());
    }
    std::ranges::sort(paths);
    const auto twice = std::ranges::adjacent_find(paths);
    if (twice != paths.end()) return refuse("the torrent has two files named " + qv::quoted(*twice));
    return {};
}

Result<std::vector<TorrentFile>> lay_out_files(const std::vector<RawFile>& raw_files,
                                               std::string_view encoding) {
    if (raw_files.empty()) return refuse("the torrent has no files");
    std::vector<TorrentFile> files;
    files.reserve(raw_files.size());
    std::uint64_t offset = 0;
    for (const RawFile& raw : raw_files) {
        if (raw.length > std::numeric_limits<std::uint64_t>::max() - offset) {
            return fail("the torrent is too large", ErrorKind::too_large);
        }
        QV_TRY(auto path, torrent_file_relative_path(raw, encoding));
        files.push_back({.relative_path = std::move(path),
                         .attributes = read_file_attributes(raw.attributes),
                         .offset = offset,
                         .length = raw.length});
        offset += raw.length;
    }
    QV_TRY(check_distinct_paths(files));
    return files;
}

Result<std::vector<TorrentFile>> list_files(const RawInfo& info, std::string_view encoding) {
    if (info.length.has_value() == info.files.has_value()) {
        return refuse("a torrent needs either `length` or `files`");
    }
    if (info.files) return lay_out_files(*info.files, encoding);
    if (decode_name(info.name, encoding).empty()) {
        return lay_out_files({{{nameless_file}, *info.length, info.attributes}}, default_encoding);
    }
    return lay_out_files({{{info.name}, *info.length, info.attributes}}, encoding);
}

Result<std::vector<Sha1Sum>> read_piece_hashes(std::string_view pieces, const Lengths& lengths) {
    if (pieces.size() != std::uint64_t{lengths.total_pieces()} * sizeof(Sha1Sum)) {
        return refuse(fmt::format("the torrent has {} pieces, but {} bytes of hashes", lengths.total_pieces(),
                                  pieces.size()));
    }
    std::vector<Sha1Sum> hashes(lengths.total_pieces());
    std::memcpy(hashes.data(), pieces.data(), pieces.size());
    return hashes;
}

// `raw` may point into `bytes`.
Result<std::shared_ptr<const InfoDictionary>> validate(const RawInfo& raw, Bytes bytes,
                                                       std::string_view encoding) {
    QV_TRY(auto files, list_files(raw, encoding));
    QV_TRY(const Lengths lengths,
           Lengths::create(files.back().offset + files.back().length, raw.piece_length));
    QV_TRY(auto hashes, read_piece_hashes(raw.pieces, lengths));
    for (TorrentFile& file : files) {
        file.first_piece = lengths.piece_at(file.offset);
        file.end_piece =
            file.length == 0 ? file.first_piece : lengths.piece_at(file.offset + file.length - 1) + 1;
    }
    std::optional<std::string> name = decode_name(raw.name, encoding);
    if (name->empty()) name.reset();
    const Id160 info_hash{sha1(bytes)};
    return std::make_shared<const InfoDictionary>(InfoDictionary{.info_hash = info_hash,
                                                                 .bytes = std::move(bytes),
                                                                 .name = std::move(name),
                                                                 .is_private = raw.is_private,
                                                                 .lengths = lengths,
                                                                 .piece_hashes = std::move(hashes),
                                                                 .files = std::move(files)});
}

Result<Metainfo> validate(RawTorrent raw) {
    const std::string_view encoding =
        raw.encoding.size() > max_encoding_label ? default_encoding : raw.encoding;
    QV_TRY(auto info, validate(raw.info, Bytes(raw.info_bytes.begin(), raw.info_bytes.end()), encoding));
    return Metainfo{std::move(info), std::move(raw.trackers)};
}

}  // namespace

// Keeps the beginning and the extension. A digest of the whole keeps apart names that differ in the middle,
// such as those of a season's episodes.
std::string shorten_name(const std::string& name) {
    if (name.size() <= max_name_size) return name;
    std::string extension = std::filesystem::path(name).extension().native();
    if (extension.size() > max_extension_size) extension.clear();
    const std::string digest = hex(sha1(name)).substr(0, 8);
    const std::size_t rest = max_name_size - extension.size() - digest.size() - 1;
    return fmt::format("{}~{}{}", first_bytes(name, rest), digest, extension);
}

Result<Metainfo> parse_metainfo(ByteView torrent_bytes) {
    QV_TRY(RawTorrent raw, decode_torrent(torrent_bytes));
    return validate(std::move(raw));
}

Result<Metainfo> decode_torrent_bytes(ByteView torrent_bytes) {
    QV_TRY(RawTorrent raw, with_context(decode_torrent(torrent_bytes), "error decoding torrent"));
    return validate(std::move(raw));
}

Result<std::shared_ptr<const InfoDictionary>> parse_info_dictionary(Bytes info_bytes) {
    QV_TRY(const auto dictionary, bencode::parse_dictionary(info_bytes));
    QV_TRY(const RawInfo raw, decode_info(dictionary));
    return validate(raw, std::move(info_bytes), default_encoding);
}

Bytes encode_metainfo(ByteView info_bytes, const std::vector<std::string>& trackers) {
    bencode::ListWriter tier;
    for (const std::string& tracker : trackers) tier.add(tracker);
    return bencode::DictionaryWriter()
        .set("announce", trackers.empty() ? std::string() : trackers.front())
        .set("announce-list", bencode::ListWriter().add(tier))
        .set("info", bencode::Encoded::raw(info_bytes))
        .encode();
}

}  // namespace qv::engine
