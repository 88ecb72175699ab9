// The services of the program quorvane2_of_a_maker. Their domain never resolves (RFC 6761): a StandInService
// plays the hosts as a proxy. The test makes the key.
#include "platform/environment.h"
#include "src/home/services.h"

namespace qv::home {

const Services& built_in_services() {
    static const Services& services =
        *new Services{.update_origin = "https://updates.maker.test",
                      .site_origin = "https://www.maker.test",
                      .announce_keys = {platform::environment_text("MAKER_ANNOUNCE_KEY").value_or("")},
                      .media_domain = "maker.test"};
    return services;
}

}  // namespace qv::home
