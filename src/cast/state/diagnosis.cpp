#include "src/cast/state/diagnosis.h"

#include <fmt/core.h>

#include <algorithm>

#include "base/numbers.h"
#include "net/race.h"
#include "net/tcp.h"
#include "src/cast/castv2/channel.h"
#include "src/cast/discovery/local_networks.h"

namespace qv::cast {

using net::Task;

namespace {

constexpr std::chrono::seconds diagnosis_timeout{29};
constexpr std::chrono::seconds connect_timeout{3};

DiagnosisStep check_subnet(const IpAddress& device) {
    const auto networks = local_networks();
    const auto local = local_address_toward(device, networks);
    if (!local) return {"subnet", "fail", "no usable network interface"};
    const bool is_near =
        device.is_loopback() ||
        std::ranges::any_of(networks, [&](const LocalNetwork& network) { return network.holds(device); });
    return {"subnet", is_near ? "ok" : "warn", local->text()};
}

Task<DiagnosisStep> check_port(Endpoint receiver) {
    const auto began = net::now();
    const auto stream = co_await net::with_timeout(connect_timeout, net::TcpStream::connect(receiver));
    if (!stream) co_return failed_step("cast_port", stream.error());
    const auto took = std::chrono::floor<std::chrono::milliseconds>(net::now() - began);
    co_return DiagnosisStep{
        "cast_port", "ok",
        fmt::format("{}:{} · {} ms", receiver.address.text(), receiver.port, took.count())};
}

Task<DiagnosisStep> check_handshake(Endpoint receiver, net::Clock::time_point deadline) {
    const auto answer = co_await net::with_deadline(deadline, probe_cast_receiver(receiver));
    if (!answer) co_return failed_step("cast_handshake", answer.error());
    co_return DiagnosisStep{"cast_handshake", "ok", *answer};
}

}  // namespace

DiagnosisStep failed_step(std::string id, const Error& error) {
    return {std::move(id), error.kind() == ErrorKind::timed_out ? "timeout" : "fail", error.message()};
}

Task<Diagnosis> diagnose_receiver(RendererDiagnosis diagnose_renderer, std::string ip,
                                  std::optional<double> cast_port, std::optional<std::string> dlna_location) {
    const auto deadline = net::time_after(diagnosis_timeout);
    const auto device = IpAddress::parse(ip);
    if (!device) co_return Diagnosis{{"address", "fail", "bad device address"}};

    Diagnosis steps{check_subnet(*device)};
    if (cast_port) {
        const Endpoint receiver{*device, to_integer<std::uint16_t>(*cast_port)};
        steps.push_back(co_await check_port(receiver));
        if (steps.back().state == "ok") steps.push_back(co_await check_handshake(receiver, deadline));
    } else {
        steps.push_back({"cast_absent", "info", ""});
    }
    if (!dlna_location || dlna_location->empty()) {
        steps.push_back({"dlna_absent", "info", ""});
    } else {
        const Diagnosis more = co_await diagnose_renderer(*device, *dlna_location, deadline);
        steps.insert(steps.end(), more.begin(), more.end());
    }
    co_return steps;
}

}  // namespace qv::cast
