#include "src/guests/ui_storage.h"

#include <algorithm>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/numbers.h"
#include "base/text.h"
#include "host/storage_file.h"
#include "src/media/history_settings.h"
#include "src/media/media_source.h"

namespace qv::guests {
namespace {

using host::find_storage_entry;
using host::read_storage_object;
using host::set_storage_entry;
using media::PrivateMediaList;
using media::read_private_media_settings;
using media::texts_in;

using Texts = std::vector<std::string>;

bool holds(const Texts& texts, const std::string& text) {
    return std::ranges::find(texts, text) != texts.end();
}

// The source that an item of a store belongs to.
std::string storage_item_source(std::string_view store, std::string_view item) {
    if (store == "quorvane.covers") return std::string(item.substr(0, item.find('\n')));
    if (store == "quorvane.torrents") return "torrent:" + ascii_lower(item) + "/";
    return std::string(item);
}

// --- The history settings ---------------------------------------------------------------------------

struct ListPatch {
    Texts result;
    bool added = false;
    bool removed = false;
};

ListPatch apply_list_patch(const JsonObject& settings, std::string_view name, const Json* add,
                           const Json* del) {
    ListPatch patch{.result = texts_in(settings.find(name))};
    Texts fresh = texts_in(add);
    std::erase_if(fresh, [&](const std::string& text) { return holds(patch.result, text); });
    const Texts unwanted = texts_in(del);
    patch.removed =
        std::erase_if(patch.result, [&](const std::string& text) { return holds(unwanted, text); }) > 0;
    patch.added = !fresh.empty();
    std::ranges::move(fresh, std::back_inserter(patch.result));
    return patch;
}

JsonArray as_json(Texts texts) {
    return {std::move_iterator(texts.begin()), std::move_iterator(texts.end())};
}

// Whether the settings may call something private now that they did not call private before.
bool excludes_more(const PrivateMediaList& before, const PrivateMediaList& now, const ListPatch& excluded,
                   const ListPatch& allowed) {
    if (excluded.added) return true;
    if (!now.has_allowed_folders()) return false;
    return !before.has_allowed_folders() || allowed.removed || (before.links && !now.links) ||
           (before.all && !now.all);
}

// True when what is stored must be looked through.
bool patch_settings(JsonArray& entries, const std::string& key, const Json& patch) {
    const PrivateMediaList before = read_private_media_settings(entries, key);
    JsonObject settings = read_storage_object(entries, key).value_or(JsonObject());

    ListPatch excluded = apply_list_patch(settings, "excluded", patch.find("add"), patch.find("del"));
    settings.set("excluded", as_json(excluded.result));
    ListPatch allowed = apply_list_patch(settings, "allowed", patch.find("allowAdd"), patch.find("allowDel"));
    if (settings.find("allowed") || patch.find("allowAdd") || patch.find("allowDel")) {
        settings.set("allowed", as_json(allowed.result));
    }
    if (const Json* members = patch.find("set"); members && members->is_object()) {
        for (const JsonMember& member : members->object()) settings.set(member.key, member.value);
    }
    set_storage_entry(entries, key, write_json(settings));
    return excludes_more(before, read_private_media_settings(entries, key), excluded, allowed);
}

// --- Taking out what has become private -------------------------------------------------------------

using IsPrivate = std::function<bool(std::string_view source)>;

// Returns the new text of an array when an element had to go.
std::optional<std::string> purged_list(const JsonArray& list, const IsPrivate& is_private) {
    JsonArray kept = list;
    const auto gone = std::erase_if(
        kept, [&](const Json& element) { return element.is_text() && is_private(element.text()); });
    return gone > 0 ? std::optional(write_json(kept)) : std::nullopt;
}

void purge_store(JsonArray& entries, const std::string& key, const JsonObject& store,
                 const IsPrivate& is_private) {
    if (const Json* path = store.find("path"); path && path->is_text()) {
        if (is_private(path->text())) set_storage_entry(entries, key, std::nullopt);
        return;
    }
    JsonObject kept;
    for (const JsonMember& item : store) {
        if (!is_private(storage_item_source(key, item.key))) kept.append(item.key, item.value);
    }
    if (kept.size() < store.size()) set_storage_entry(entries, key, write_json(kept));
}

void purge(JsonArray& entries, const std::string& settings, const Texts& stores, const Texts& lists) {
    set_storage_entry(entries, "quorvane.privacyPurge", "1");
    PrivateMediaList rule = read_private_media_settings(entries, settings);
    // Only where the viewer excluded the torrents' folder do they go for its sake.
    if (!media::path_is_under_any_folder(rule.torrent_root, rule.paths)) rule.torrent_root.clear();
    rule.all = false;
    const IsPrivate is_private = [&](std::string_view source) {
        return media::source_is_private_in(source, rule);
    };
    const auto purge_entry = [&](const std::string& key, bool may_be_store) {
        const std::string* text = find_storage_entry(entries, key);
        const Result<Json> value = text ? parse_json(*text) : Json();
        if (!value) return;
        if (value->is_array()) {
            if (auto kept = purged_list(value->array(), is_private)) set_storage_entry(entries, key, kept);
        } else if (may_be_store && value->is_object()) {
            purge_store(entries, key, value->object(), is_private);
        }
    };
    for (const std::string& key : lists) purge_entry(key, false);
    for (const std::string& key : stores) purge_entry(key, true);
}

// --- Everything else ----------------------------------------------------------------------------------

double number_in(const Json* value) { return value ? value->as_f64().value_or(0) : 0; }

// What a batch says about its entries, and what the settings say now.
struct Rules {
    Texts stores;
    Texts lists;
    Texts recent_stores;
    PrivateMediaList privacy;
    double forgotten = 0;  // items from before these times must not come back
    double recent_forgotten = 0;

    bool takes(const std::string& store, const JsonMember& item) const {
        if (!holds(stores, store)) return true;
        if (source_matches_private_list(storage_item_source(store, item.key), privacy)) return false;
        const Json* time = item.value.find("ts");
        const double oldest = holds(recent_stores, store) ? recent_forgotten : forgotten;
        return !time || !time->is_number() || !(*time->as_f64() < oldest);
    }
};

void read_times(Rules& rules, const JsonArray& entries, const Json* recent) {
    const auto forgotten = read_storage_object(entries, "quorvane.forgotten");
    rules.forgotten = forgotten ? number_in(forgotten->find("cleared")) : 0;
    double recently = 0;
    if (recent) {
        rules.recent_stores = texts_in(recent->find("keys"));
        const Json* key = recent->find("cleared");
        const std::string* text = key && key->is_text() ? find_storage_entry(entries, key->text()) : nullptr;
        if (text) recently = parse_decimal(*text).value_or(0);
    }
    rules.recent_forgotten = std::max(rules.forgotten, recently);  // the first one when the second is NaN
}

// The last item takes the place of the removed one, as the interface does it.
void remove_item(JsonObject& store, const std::string& key) {
    const auto item = std::ranges::find(store, key, &JsonMember::key);
    if (item == store.end()) return;
    std::swap(*item, *(store.end() - 1));
    store.remove(key);
}

void merge_store(JsonArray& entries, const std::string& key, const Json& change, const Rules& rules) {
    JsonObject store = read_storage_object(entries, key).value_or(JsonObject());
    for (const JsonMember& item : change.find("e")->object()) {
        if (rules.takes(key, item)) store.set(item.key, item.value);
    }
    for (const std::string& item : texts_in(change.find("r"))) remove_item(store, item);
    set_storage_entry(entries, key, write_json(store));
}

void write_list(JsonArray& entries, const std::string& key, const std::string& text, const Rules& rules) {
    const auto value = parse_json(text);
    if (rules.privacy.all || !value || !value->is_array()) return;
    Texts sources = texts_in(&*value);
    std::erase_if(sources, [&](const std::string& source) {
        return source_matches_private_list(source, rules.privacy);
    });
    set_storage_entry(entries, key, write_json(as_json(std::move(sources))));
}

void apply_change(JsonArray& entries, const std::string& key, const Json& change, const Rules& rules) {
    const Json* items = change.find("e");
    const Json* patch = change.find("p");
    const Json* text = change.find("v");
    if (items && items->is_object()) {
        merge_store(entries, key, change, rules);
    } else if (patch && !patch->is_null()) {
        return;
    } else if (!text || !text->is_text()) {
        set_storage_entry(entries, key, std::nullopt);
    } else if (holds(rules.lists, key)) {
        write_list(entries, key, text->text(), rules);
    } else if (!holds(rules.stores, key)) {
        set_storage_entry(entries, key, text->text());
    }
}

struct Change {
    const std::string& key;
    const Json& content;

    const Json* patch() const {
        const Json* found = content.find("p");
        return found && found->is_object() ? found : nullptr;
    }
};

std::vector<Change> changes_in(const Json& batch) {
    std::vector<Change> changes;
    const Json* list = batch.find("changes");
    if (!list || !list->is_array()) return changes;
    for (const Json& change : list->array()) {
        if (const Json* key = change.find("k"); key && key->is_text())
            changes.push_back({key->text(), change});
    }
    return changes;
}

}  // namespace

void persist_ui_storage(JsonArray& entries, const Json& batch) {
    Rules rules{.stores = texts_in(batch.find("stores")), .lists = texts_in(batch.find("lists"))};
    const std::vector<Change> changes = changes_in(batch);

    // Settings first: they decide over everything else in the batch.
    std::optional<std::string> settings;
    for (const Change& change : changes) {
        const Json* patch = change.patch();
        if (!patch) continue;
        if (!settings) settings = change.key;
        if (patch_settings(entries, change.key, *patch))
            purge(entries, change.key, rules.stores, rules.lists);
    }

    rules.privacy = read_private_media_settings(entries, settings.value_or("quorvane.history"));
    read_times(rules, entries, batch.find("recent"));
    for (const Change& change : changes) apply_change(entries, change.key, change.content, rules);
}

}  // namespace qv::guests
