// An argument that is a record, read by the command's work: one that does not fit then fails the request,
// under the argument's name, and not the call.
#pragma once

#include <string>
#include <utility>

#include "base/json_record.h"

namespace qv::commands {

template <class Record>
Result<Record> read_record(Json argument, std::string name) {
    return with_context(from_json<Record>(std::move(argument)), std::move(name));
}

}  // namespace qv::commands
