// What a window's changes make of the storage that it shares with the first player.
//
// A batch is a JSON object:
//
//     "changes"   [{"k": KEY, "v": text}                  sets an entry; without "v" it is removed
//                  {"k": KEY, "e": {…}, "r": [names]}     merges items into a store and removes others
//                  {"k": KEY, "p": {…}}, …]               changes the history settings: see the source
//     "stores"    the keys whose entries are stores: JSON objects with an item for each film
//     "lists"     the keys whose entries are lists of sources
//     "recent"    {"keys": stores that can be cleared on their own, "cleared": the key that says when}
//
// Nothing private gets in: neither what the settings now exclude, nor what is older than the viewer's last
// clearing of the history. Settings that exclude more also take it out of the stores and lists named here.
#pragma once

#include "base/json.h"

namespace qv::guests {

// Applies a batch to the entries of a storage. Never fails: what is malformed is left out.
void persist_ui_storage(JsonArray& entries, const Json& batch);

}  // namespace qv::guests
