#include <vector>

#include "platform/program.h"
#include "src/installer/helper.h"

int main(int count, char** arguments) {
    qv::platform::begin_program();
    return qv::installer::run_helper(std::vector<std::string>(arguments + 1, arguments + count));
}
