#include "src/windows/preview/verdict_store.h"

#include <utility>

#include "platform/files.h"
#include "src/windows/preview/preview_log.h"

namespace qv::windows {

namespace {

constexpr std::uint64_t max_file_size = 4 << 20;

}  // namespace

VerdictStore::VerdictStore(std::filesystem::path file, std::string machine)
    : path_(std::move(file)), machine_(std::move(machine)) {
    auto kept = read_json<File>(platform::read_file(path_, max_file_size).value_or(""));
    if (kept && kept->version == current_version) file_ = *std::move(kept);
}

std::optional<Verdict> VerdictStore::find(const std::string& kind) const {
    const auto machine = file_.machines.find(machine_);
    if (machine == file_.machines.end()) return std::nullopt;
    const auto entry = machine->second.find(kind);
    if (entry == machine->second.end()) return std::nullopt;
    return entry->second;
}

void VerdictStore::keep(const std::string& kind, const Verdict& verdict) {
    file_.machines[machine_][kind] = verdict;
    if (const auto written = write(); !written)
        log_preview("the verdict for {} was not kept: {}", kind, written.error().message());
}

Result<> VerdictStore::write() const {
    if (path_.has_parent_path()) QV_TRY(platform::create_folders(path_.parent_path()));
    const auto temporary = std::filesystem::path(path_).replace_extension("json.tmp");
    static_cast<void>(platform::remove_file(temporary));  // only a crash leaves one
    QV_TRY(platform::create_file(temporary, write_json_pretty(to_json(file_))));
    return platform::rename_path(temporary, path_);
}

}  // namespace qv::windows
