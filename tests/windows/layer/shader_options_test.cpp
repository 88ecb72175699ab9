#include "src/windows/layer/shader_options.h"

#include <gtest/gtest.h>

namespace qv::windows {
namespace {

TEST(ShaderOptions, ScalesTheSunAlone) {
    const struct {
        const char* options;
        double scale;
        const char* scaled;
    } cases[] = {
        {"sun_x=0.5,sun_z=1,sunny=1,sun_x=abc,gain=3", 2,
         "sun_x=1.000000,sun_z=1,sunny=1,sun_x=abc,gain=3,sun_r=0.740000"},
        {"a=1,,sun_r= 2 ", 1, "a=1,,sun_r=2.000000"},
        {" sun_x=1,sun_r=abc,", 3, " sun_x=1,sun_r=abc,"},
        {"sun_y", 1, "sun_y,sun_r=0.370000"},
        {"sun_r=2", 0.748503, "sun_r=1.497006"},
    };
    for (const auto& [options, scale, scaled] : cases) EXPECT_EQ(scale_sun_values(options, scale), scaled);
}

}  // namespace
}  // namespace qv::windows
