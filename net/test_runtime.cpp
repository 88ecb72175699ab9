#include "net/test_runtime.h"

#include "net/runtime_core.h"

namespace qv::net {

TestRuntime::TestRuntime() : runtime_(std::make_unique<detail::Runtime>(true)) {
    detail::turn.runtime = runtime_.get();
    detail::turn.is_worker = true;
}

TestRuntime::~TestRuntime() {
    runtime_->end_everything();
    detail::turn.runtime = nullptr;
    detail::turn.is_worker = false;
}

}  // namespace qv::net
