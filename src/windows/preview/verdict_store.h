// What exact frames have cost for each kind of file, by machine, in the file "preview-verdicts.json".
//
// One thread at a time. Blocks on the disk.
#pragma once

#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <string>

#include "base/json_record.h"

namespace qv::windows {

struct Verdict {
    bool hardware = false;
    double median_ms = 0;
    bool drops_tripped = false;  // previews made playback drop frames
    bool drops_checked = false;  // that could be told

    bool allows_exact_frames(double budget_ms) const { return !drops_tripped && median_ms <= budget_ms; }
    bool operator==(const Verdict&) const = default;

    static constexpr JsonField json[] = {
        json_field<&Verdict::hardware>("hardware"),
        json_field<&Verdict::median_ms>("median_ms"),
        json_field<&Verdict::drops_tripped>("drops_tripped"),
        json_field<&Verdict::drops_checked>("drops_checked"),
    };
};

class VerdictStore {
public:
    // A file that is missing, damaged or of another version counts as empty.
    VerdictStore(std::filesystem::path file, std::string machine);

    std::optional<Verdict> find(const std::string& kind) const;
    // A failure to write is logged, and the verdict holds all the same.
    void keep(const std::string& kind, const Verdict& verdict);

private:
    static constexpr std::uint32_t current_version = 2;

    struct File {
        std::uint32_t version = current_version;
        std::map<std::string, std::map<std::string, Verdict>> machines;

        static constexpr JsonField json[] = {
            json_field<&File::version>("version"),
            json_field<&File::machines>("machines"),
        };
    };

    Result<> write() const;

    std::filesystem::path path_;
    std::string machine_;
    File file_;
};

}  // namespace qv::windows
