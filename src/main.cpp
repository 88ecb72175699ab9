#include <cstdio>
#include <cstdlib>

#include "platform/program.h"
#include "src/app/start_up.h"

int main(int count, char** arguments) {
    qv::platform::begin_program();
    const int code = qv::app::run_player_process(qv::platform::take_arguments(count, arguments));
    // Threads of the network runtime still work here, by design: they must not see anything destroyed.
    std::fflush(nullptr);
    std::_Exit(code);
}
