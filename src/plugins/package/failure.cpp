#include "src/plugins/package/failure.h"

#include "base/json_record.h"
#include "platform/log.h"

namespace qv::plugins {

constexpr auto json_names(FailureKind) {
    using enum FailureKind;
    return json_enum<FailureKind>({
        {"catalogUnavailable", catalog_unavailable},
        {"catalogUnverified", catalog_unverified},
        {"catalogOutdated", catalog_outdated},
        {"notListed", not_listed},
        {"catalogMismatch", catalog_mismatch},
        {"catalogChanged", catalog_changed},
        {"unreachable", unreachable},
        {"refused", refused},
        {"tooLarge", too_large},
        {"badRedirect", bad_redirect},
        {"slow", slow},
        {"notHttps", not_https},
        {"credentials", credentials},
        {"privateAddress", private_address},
        {"badAddress", bad_address},
        {"noHash", no_hash},
        {"mismatch", mismatch},
        {"badPackage", bad_package},
        {"noRelease", no_release},
        {"manyPackages", many_packages},
        {"busy", busy},
        {"gone", gone},
        {"devFolder", dev_folder},
        {"older", older},
        {"changed", changed},
        {"locked", locked},
        {"unwritable", unwritable},
    });
}

bool FetchFailure::has_status(int status) const {
    const Json* answered = fields.find("status");
    return answered != nullptr && *answered == status;
}

std::unexpected<FetchFailure> fail_fetch(FailureKind kind, std::string message, JsonObject fields) {
    return fail(FetchFailure{kind, std::move(message), std::move(fields)});
}

std::string describe_fetch_failure(const FetchFailure& failure) {
    platform::log_line("[plugins] {}", failure.message);
    JsonObject report{{"kind", to_json(failure.kind)}};
    for (const JsonMember& field : failure.fields) report.append(field.key, field.value);
    return "plugin-failure:" + write_json(std::move(report));
}

std::unexpected<Error> report_failure(FailureKind kind, std::string message, JsonObject fields) {
    return fail(describe_fetch_failure({kind, std::move(message), std::move(fields)}));
}

}  // namespace qv::plugins
