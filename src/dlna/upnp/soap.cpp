#include "src/dlna/upnp/soap.h"

#include <fmt/core.h>

#include "base/text.h"
#include "net/race.h"
#include "src/dlna/upnp/trust.h"

namespace qv::dlna {

using net::Task;

namespace {

constexpr std::size_t max_fault_characters = 300;

Result<net::HttpRequest> request_for(const SoapAction& action) {
    QV_TRY(Url url, parse_device_url(action.control_url));
    net::HttpRequest request(std::move(url));
    request.method = "POST";
    request.headers = {{"Content-Type", R"(text/xml; charset="utf-8")"},
                       {"SOAPACTION", fmt::format(R"("{}#{}")", action.service_type, action.name)}};
    request.body = soap_envelope(action);
    return request;
}

std::string fault_text(const std::string& action, const SoapAnswer& answer) {
    std::string text = fmt::format("{}: HTTP {}", action, answer.status);
    if (const auto code = answer.value("errorCode")) {
        text += fmt::format(", UPnP error {} {}", *code, answer.value("errorDescription").value_or(""));
    }
    return std::string(trim(first_characters(text, max_fault_characters)));
}

}  // namespace

std::optional<std::string> SoapAnswer::value(std::string_view name) const {
    const XmlElement* element = envelope.find(name);
    if (element == nullptr) return std::nullopt;
    return element->text;
}

std::string soap_envelope(const SoapAction& action) {
    std::string arguments;
    for (const auto& [name, value] : action.arguments) {
        arguments += fmt::format("<{0}>{1}</{0}>", name, xml_escape(value));
    }
    return fmt::format(R"(<?xml version="1.0" encoding="utf-8"?>)"
                       R"(<s:Envelope xmlns:s="http://schemas.xmlsoap.org/soap/envelope/" )"
                       R"(s:encodingStyle="http://schemas.xmlsoap.org/soap/encoding/">)"
                       R"(<s:Body><u:{0} xmlns:u="{1}">{2}</u:{0}></s:Body></s:Envelope>)",
                       action.name, xml_escape(action.service_type), arguments);
}

Task<Result<SoapAnswer>> send_action(DeviceClient client, SoapAction action) {
    QV_CO_TRY(auto request, with_context(request_for(action), action.name));
    const auto answer = co_await net::with_timeout(action.timeout, client.send(std::move(request)));
    if (!answer) co_return fail(answer.error().with_context(action.name));
    co_return SoapAnswer{answer->status, answer->succeeded(), parse_xml(answer->body).value_or(XmlElement())};
}

Task<Result<SoapAnswer>> call_action(DeviceClient client, SoapAction action) {
    QV_CO_TRY(SoapAnswer answer, co_await send_action(client, action));
    if (!answer.succeeded) co_return fail(fault_text(action.name, answer));
    co_return answer;
}

bool is_upnp_error(const Error& error) {
    return error.text().contains(": HTTP ") && error.text().contains("UPnP error");
}

}  // namespace qv::dlna
