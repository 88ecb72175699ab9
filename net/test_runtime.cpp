#include "net/test_runtime.h"

#include "net/runtime_core.h"

namespace qv::net {

TestRuntime::TestRuntime() : runtime_(std::make_unique<detail::Runtime>(true)) {
    detail::turn.runtime = runtime_.get();
    detail::turn.works = true;
}

TestRuntime::~TestRuntime() {
    runtime_->end_everything();
    detail::turn.runtime = nullptr;
    detail::turn.works = false;
}

}  // namespace qv::net
