// Colours as numbers: the primaries of a display, the matrices between its light and that of the eye's cones,
// and the PQ curve (SMPTE ST 2084) that turns light into codes. Light is linear, 1.0 is 10000 nits; codes go
// from 0 to 1.
#pragma once

#include <array>

namespace qv::windows {

struct Chromaticity {
    float x = 0, y = 0;
    bool operator==(const Chromaticity&) const = default;
};

struct Primaries {
    Chromaticity red, green, blue, white;
    bool operator==(const Primaries&) const = default;
};

inline constexpr Chromaticity d65{0.3127F, 0.329F};
inline constexpr Primaries bt2020{{0.708F, 0.292F}, {0.17F, 0.797F}, {0.131F, 0.046F}, d65};

// Red, green and blue, or what the three kinds of cones see of them.
using Colour = std::array<float, 3>;
using Matrix = std::array<Colour, 3>;  // rows

Matrix operator*(const Matrix& a, const Matrix& b);
Matrix inverse(const Matrix& matrix);

inline Colour operator*(const Matrix& matrix, const Colour& colour) {
    const auto row = [&](const Colour& share) {
        return share[0] * colour[0] + share[1] * colour[1] + share[2] * colour[2];
    };
    return {row(matrix[0]), row(matrix[1]), row(matrix[2])};
}

// From red, green and blue to CIE XYZ with the white at Y = 1, or to the cones.
Matrix rgb_to_xyz_matrix(const Primaries& primaries);
Matrix rgb_to_lms_matrix(const Primaries& primaries);

// Light below 0 counts as none; codes beyond their range count as its ends.
float pq_encode(float light);
float pq_decode(float code);
Colour pq_encode(const Colour& light);
Colour pq_decode(const Colour& code);

float pq_to_nits(float code);
float nits_to_pq(float nits);

// Intensity and two axes of hue, in which a colour keeps its hue while it loses strength. Made of the cones'
// PQ codes.
Colour ipt_from_codes(const Colour& lms_codes);
Colour codes_from_ipt(const Colour& ipt);

}  // namespace qv::windows
