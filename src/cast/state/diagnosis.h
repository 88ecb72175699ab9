// Why a receiver may not be reachable, step by step. It only asks: it launches and changes nothing.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/address.h"
#include "base/json_record.h"
#include "net/task.h"
#include "net/timer.h"

namespace qv::cast {

struct DiagnosisStep {
    std::string id;
    std::string state;  // "ok", "fail", "warn", "info" or "timeout"
    std::string detail;

    static constexpr JsonField json[] = {
        json_field<&DiagnosisStep::id>("id"),
        json_field<&DiagnosisStep::state>("state"),
        json_field<&DiagnosisStep::detail>("detail"),
    };
};
using Diagnosis = std::vector<DiagnosisStep>;

// "timeout" or "fail", with the error's text.
DiagnosisStep failed_step(std::string id, const Error& error);

// The steps for a DLNA renderer's description address, to be done by the deadline.
using RendererDiagnosis = std::function<net::Task<Diagnosis>(IpAddress device, std::string location,
                                                             net::Clock::time_point deadline)>;

// Takes at most 30 s.
net::Task<Diagnosis> diagnose_receiver(RendererDiagnosis diagnose_renderer, std::string ip,
                                       std::optional<double> cast_port,
                                       std::optional<std::string> dlna_location);

}  // namespace qv::cast
