#include "src/windows/tonemap/colour_space.h"

#include <algorithm>

#include "base/transfer_functions.h"

namespace qv::windows {

namespace {

constexpr float brightest = 10000;  // nits

// The cones of Hunt, Pointer and Estevez, each of which sees 4 % of what the others do.
constexpr Matrix xyz_to_lms{{{0.359168798F, 0.697604835F, -0.035788402F},
                             {-0.1921864F, 1.100398421F, 0.075540394F},
                             {0.006957599F, 0.074916795F, 0.84335798F}}};

constexpr Matrix codes_to_ipt{{{0.4F, 0.4F, 0.2F}, {4.455F, -4.851F, 0.396F}, {0.8056F, 0.3572F, -1.1628F}}};
constexpr Matrix ipt_to_codes{
    {{1, 0.09756893F, 0.20522644F}, {1, -0.11387648F, 0.13321716F}, {1, 0.03261511F, -0.6768872F}}};

}  // namespace

Matrix operator*(const Matrix& a, const Matrix& b) {
    Matrix product{};
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t column = 0; column < 3; ++column) {
            for (std::size_t i = 0; i < 3; ++i) product[row][column] += a[row][i] * b[i][column];
        }
    }
    return product;
}

Matrix inverse(const Matrix& m) {
    const auto minor = [&](std::size_t row, std::size_t column) {
        const std::size_t r1 = (row + 1) % 3, r2 = (row + 2) % 3, k1 = (column + 1) % 3,
                          k2 = (column + 2) % 3;
        return m[r1][k1] * m[r2][k2] - m[r1][k2] * m[r2][k1];
    };
    const float determinant = m[0][0] * minor(0, 0) + m[0][1] * minor(0, 1) + m[0][2] * minor(0, 2);
    Matrix result{};
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t column = 0; column < 3; ++column)
            result[column][row] = minor(row, column) / determinant;
    }
    return result;
}

Matrix rgb_to_xyz_matrix(const Primaries& primaries) {
    const auto column = [](const Chromaticity& p) { return Colour{p.x / p.y, 1, (1 - p.x - p.y) / p.y}; };
    const std::array columns{column(primaries.red), column(primaries.green), column(primaries.blue)};
    Matrix matrix{};
    for (std::size_t row = 0; row < 3; ++row) {
        for (std::size_t i = 0; i < 3; ++i) matrix[row][i] = columns[i][row];
    }
    const Colour shares = inverse(matrix) * column(primaries.white);
    for (auto& row : matrix) {
        for (std::size_t i = 0; i < 3; ++i) row[i] *= shares[i];
    }
    return matrix;
}

Matrix rgb_to_lms_matrix(const Primaries& primaries) { return xyz_to_lms * rgb_to_xyz_matrix(primaries); }

float pq_encode(float light) { return linear_to_pq(light); }

float pq_decode(float code) { return pq_to_linear(std::min(code, 1.0F)); }

Colour pq_encode(const Colour& light) {
    return {pq_encode(light[0]), pq_encode(light[1]), pq_encode(light[2])};
}

Colour pq_decode(const Colour& code) { return {pq_decode(code[0]), pq_decode(code[1]), pq_decode(code[2])}; }

float pq_to_nits(float code) { return brightest * pq_decode(code); }
float nits_to_pq(float nits) { return pq_encode(nits / brightest); }

Colour ipt_from_codes(const Colour& lms_codes) { return codes_to_ipt * lms_codes; }
Colour codes_from_ipt(const Colour& ipt) { return ipt_to_codes * ipt; }

}  // namespace qv::windows
