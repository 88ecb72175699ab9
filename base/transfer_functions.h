// The transfer functions of HDR video, in single precision. A signal goes from 0 to 1; light is linear, and
// 1.0 stands for 10,000 cd/m².
#pragma once

namespace qv {

// The PQ EOTF (SMPTE ST 2084). A signal below 0 counts as 0. One above 1 is not clamped, and from about 2 on
// the result is NaN.
float pq_to_linear(float signal);

// Its inverse. Light below 0 counts as none.
float linear_to_pq(float light);

// The HLG inverse OETF (ARIB STD-B67) with a system gamma of 1.2, for a display that peaks at 1,000 cd/m².
// The signal is clamped to its range.
float hlg_to_linear(float signal);

}  // namespace qv
