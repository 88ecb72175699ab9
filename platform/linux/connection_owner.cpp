#include "platform/connection_owner.h"

#include <fmt/core.h>
#include <linux/inet_diag.h>
#include <linux/netlink.h>
#include <linux/sock_diag.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <optional>
#include <string>

#include "base/numbers.h"
#include "base/text_parsing.h"
#include "platform/descriptor.h"
#include "platform/files.h"

namespace qv::platform {

namespace {

// A socket that its program has closed counts as root's, so only an open connection tells its owner.

std::optional<uid_t> ask_for_owner(const Endpoint& client, const Endpoint& server) {
    const Descriptor kernel(::socket(AF_NETLINK, SOCK_RAW | SOCK_CLOEXEC, NETLINK_SOCK_DIAG));
    struct {
        nlmsghdr header{};
        inet_diag_req_v2 wanted{};
    } question;
    question.header.nlmsg_len = sizeof question;
    question.header.nlmsg_type = SOCK_DIAG_BY_FAMILY;
    question.header.nlmsg_flags = NLM_F_REQUEST;
    question.wanted.sdiag_family = AF_INET;
    question.wanted.sdiag_protocol = IPPROTO_TCP;
    inet_diag_sockid& id = question.wanted.id;
    id.idiag_sport = htons(client.port);
    id.idiag_dport = htons(server.port);
    std::memcpy(id.idiag_src, client.address.bytes().data(), 4);
    std::memcpy(id.idiag_dst, server.address.bytes().data(), 4);
    std::ranges::fill(id.idiag_cookie, INET_DIAG_NOCOOKIE);
    if (::send(kernel.get(), &question, sizeof question, 0) < 0) return std::nullopt;

    struct {
        nlmsghdr header{};
        inet_diag_msg found{};
    } answer;  // without the details behind it
    const ssize_t count = ::recv(kernel.get(), &answer, sizeof answer, MSG_DONTWAIT);
    const bool is_found = count == sizeof answer && answer.header.nlmsg_type == SOCK_DIAG_BY_FAMILY;
    if (!is_found || answer.found.idiag_state != TCP_ESTABLISHED) return std::nullopt;
    return answer.found.idiag_uid;
}

std::optional<uid_t> find_owner_in_table(const Endpoint& client, const Endpoint& server) {
    const auto column = [](const Endpoint& endpoint) {
        std::uint32_t address = 0;
        std::memcpy(&address, endpoint.address.bytes().data(), sizeof address);
        return fmt::format(" {:08X}:{:04X}", address, endpoint.port);
    };
    const std::string table = read_file("/proc/thread-self/net/tcp").value_or("");
    const std::string connection = column(client) + column(server) + fmt::format(" {:02X} ", TCP_ESTABLISHED);
    const std::size_t found = table.find(connection);
    if (found == table.npos) return std::nullopt;
    std::string_view rest = std::string_view(table).substr(found + connection.size());
    for (int queues_and_timers = 0; queues_and_timers < 3; ++queues_and_timers) take_word(rest);
    return parse_number<uid_t>(take_word(rest));
}

}  // namespace

bool is_own_client(const Endpoint& client, const Endpoint& server) {
    auto owner = ask_for_owner(client, server);
    if (!owner) owner = find_owner_in_table(client, server);
    return owner == ::geteuid() || owner == uid_t{0};
}

}  // namespace qv::platform
