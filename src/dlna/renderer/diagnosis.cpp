#include "src/dlna/renderer/diagnosis.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/text.h"
#include "net/race.h"
#include "src/dlna/renderer/renderer.h"
#include "src/home/logs/private_terms.h"

namespace qv::dlna {

using cast::DiagnosisStep;
using cast::failed_step;
using net::Task;
using Deadline = net::Clock::time_point;

namespace {

// A failure that the viewer can live with.
DiagnosisStep lesser_failure(std::string id, std::string state, const Error& error) {
    DiagnosisStep step = failed_step(std::move(id), error);
    if (step.state == "fail") step.state = std::move(state);
    return step;
}

std::string summary_of(const Device& device) {
    std::string services;
    for (const Service& service : device.services) {
        if (!services.empty()) services += ", ";
        services += service.name();
    }
    return fmt::format("{} · services: {}", device.name, services);
}

// Those by time among the allowed values of a service description.
std::string time_seek_modes(const XmlElement& description) {
    std::string modes;
    for (const XmlElement& variable : description.child("serviceStateTable").children) {
        if (variable.child("name").text != "A_ARG_TYPE_SeekMode") continue;
        for (const XmlElement& value : variable.child("allowedValueList").children) {
            if (is_one_of(value.text, "REL_TIME", "ABS_TIME"))
                modes += (modes.empty() ? "" : ", ") + value.text;
        }
    }
    return modes;
}

Task<DiagnosisStep> check_transport(Renderer renderer, Deadline deadline) {
    const auto info = co_await net::with_deadline(deadline, renderer.transport_info());
    if (!info) co_return failed_step("avtransport", info.error());
    co_return DiagnosisStep{"avtransport", "ok", info->state};
}

Task<DiagnosisStep> check_formats(DeviceClient client, Device device, Deadline deadline) {
    const auto mimes = co_await net::with_deadline(deadline, fetch_mimes(client, std::move(device)));
    if (!mimes) co_return lesser_failure("formats", "warn", mimes.error());
    const auto count = std::ranges::count_if(*mimes, [](const std::string& mime) {
        return starts_with_ignoring_ascii_case(mime, "video/") ||
               starts_with_ignoring_ascii_case(mime, "audio/");
    });
    co_return DiagnosisStep{"formats", count > 0 ? "ok" : "warn", std::to_string(count)};
}

Task<DiagnosisStep> check_seeking(DeviceClient client, Service transport, IpAddress address,
                                  Deadline deadline) {
    if (!transport.description_url) co_return DiagnosisStep{"seeking", "info", ""};
    const auto document =
        co_await net::with_deadline(deadline, client.fetch_document(*transport.description_url, address));
    if (!document) co_return lesser_failure("seeking", "info", document.error());
    const auto description = parse_xml(document->text);
    if (!description) co_return lesser_failure("seeking", "info", description.error());
    const std::string modes = time_seek_modes(*description);
    co_return DiagnosisStep{"seeking", modes.empty() ? "warn" : "ok", modes};
}

Task<DiagnosisStep> check_volume(Renderer renderer, Deadline deadline) {
    if (!renderer.rendering_url()) co_return DiagnosisStep{"volume", "info", ""};
    const auto volume = co_await net::with_deadline(deadline, renderer.volume());
    if (!volume) co_return lesser_failure("volume", "warn", volume.error());
    co_return DiagnosisStep{"volume", "ok", std::to_string(*volume)};
}

}  // namespace

Task<cast::Diagnosis> diagnose_renderer(DeviceClient client, IpAddress address, std::string location,
                                        Deadline deadline) {
    const auto devices = co_await net::with_deadline(deadline, fetch_description(client, location, address));
    if (!devices) co_return cast::Diagnosis{failed_step("dlna_description", devices.error())};
    cast::Diagnosis steps{{"dlna_description", "ok", ""}};

    const auto found = std::ranges::find_if(
        *devices, [](const Device& device) { return device.service("AVTransport") != nullptr; });
    const Device& device = found == devices->end() ? devices->front() : *found;
    home::register_private_term(device.name);
    const auto renderer = Renderer::of(client, device);
    steps.push_back({"dlna_renderer", renderer ? "ok" : "fail", summary_of(device)});
    if (!renderer) co_return steps;

    steps.push_back(co_await check_transport(*renderer, deadline));
    steps.push_back(co_await check_formats(client, device, deadline));
    steps.push_back(co_await check_seeking(client, *device.service("AVTransport"), address, deadline));
    steps.push_back(co_await check_volume(*renderer, deadline));
    co_return steps;
}

}  // namespace qv::dlna
