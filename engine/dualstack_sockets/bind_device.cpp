#include "engine/dualstack_sockets/bind_device.h"

#include <cerrno>

#include "platform/network_interfaces.h"

namespace qv::sockets {

Result<BindDevice> resolve_bind_device(std::string_view name) {
    constexpr auto invalid = "invalid bind device";
    if (name.contains('\0')) return fail(invalid, ErrorKind::invalid_input);
    QV_TRY(const auto interfaces, with_context(platform::network_interfaces(), invalid));
    for (const auto& interface : interfaces) {
        if (interface.name == name) return BindDevice{interface.name, interface.index};
    }
    return fail(Error::from_system(ENODEV).with_context(invalid));
}

std::optional<IpAddress> bind_device_ipv4_address(const BindDevice& device) {
    const auto interfaces = platform::network_interfaces();
    if (!interfaces) return std::nullopt;
    for (const auto& interface : *interfaces) {
        if (interface.index != device.index) continue;
        for (const auto& own : interface.addresses) {
            if (own.address.is_v4() && !own.address.is_link_local()) return own.address;
        }
    }
    return std::nullopt;
}

}  // namespace qv::sockets
