#include "base/transfer_functions.h"

#include <algorithm>
#include <cmath>

namespace qv {
namespace {

constexpr float pq_m1 = 0.1593017578125F;
constexpr float pq_m2 = 78.84375F;
constexpr float pq_c1 = 0.8359375F;
constexpr float pq_c2 = 18.8515625F;
constexpr float pq_c3 = 18.6875F;

constexpr float hlg_a = 0.17883277F;
constexpr float hlg_b = 0.28466892F;
constexpr float hlg_c = 0.55991073F;
constexpr float hlg_system_gamma = 1.2F;
constexpr float hlg_peak = 0.1F;

}  // namespace

float pq_to_linear(float signal) {
    const float root = std::pow(std::max(signal, 0.0F), 1 / pq_m2);
    return std::pow(std::max(root - pq_c1, 0.0F) / (pq_c2 - pq_c3 * root), 1 / pq_m1);
}

float linear_to_pq(float light) {
    const float power = std::pow(std::max(light, 0.0F), pq_m1);
    return std::pow((pq_c1 + pq_c2 * power) / (1 + pq_c3 * power), pq_m2);
}

float hlg_to_linear(float signal) {
    const float e = std::clamp(signal, 0.0F, 1.0F);
    const float scene = e <= 0.5F ? e * e / 3 : (std::exp((e - hlg_c) / hlg_a) + hlg_b) / 12;
    return std::pow(scene, hlg_system_gamma) * hlg_peak;
}

}  // namespace qv
