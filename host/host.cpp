#include "host/host.h"

namespace qv::host {

Result<End> run(Setup setup) {
    for (const Module& module : setup.modules) QV_TRY(module.error());
    return fail("this build has no window yet", ErrorKind::unsupported);
}

}  // namespace qv::host
