// Packs matrices as configurations hold them, and compares the products with plain loops. Then
// shows in which order terms are summed, by numbers that lose a 1 beside them.

#include "camera/numerics/packed_products.h"
#include "camera/numerics/packing.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cstdio>
#include <iterator>

int CLogger::Print(const char* format, ...) { return std::puts(format); }

namespace {

int failures = 0;

float weights[1 << 15], packed[1 << 15], from[1 << 14], to[1 << 12];

/// Whole numbers up to 8: every order of summing them is exact.
float any() {
    static std::uint32_t state = 1;
    state = state * 1664525 + 1013904223;
    return static_cast<float>(static_cast<int>(state >> 28) - 7);
}

void expect(const char* what, int a, int b, int c, float value, float expected) {
    if (value == expected) return;
    if (++failures < 10)
        std::printf("%s, %d x %d x %d: %g, not %g\n", what, a, b, c, value, expected);
}

float plain(int row, int column, int depth) {
    float sum = 0;
    for (int k = 0; k < depth; ++k)
        sum += weights[row * depth + k] * from[column * depth + k];
    return sum;
}

void compare_products() {
    for (int m = 1; m <= 33; ++m)
        for (int n = 0; n <= 9; ++n)
            for (int k = 1; k <= 70; ++k) {
                std::generate_n(weights, m * k, any);
                std::generate_n(from, n * k, any);
                std::fill(std::begin(to), std::end(to), 5.0f);
                pack_rows(weights, m, k, packed);
                blaslite_lstm_sgemm_arm64(n, m, k, packed, from, to);
                for (int i = 0; i < n * m; ++i)
                    expect("product", m, n, k, to[i] - 5, plain(i % m, i / m, k));
                expect("beyond the product", m, n, k, to[n * m], 5);
            }
}

void compare_dots() {
    for (int outputs = 1; outputs <= 33; ++outputs)
        for (int inputs = 0; inputs <= 70; ++inputs) {
            std::generate_n(weights, outputs * inputs, any);
            std::generate_n(from, 2 * inputs, any);
            std::fill(std::begin(to), std::end(to), 5.0f);
            pack_outputs(weights, outputs, inputs, pack_outputs(weights, outputs, inputs, packed));
            blaslite_lstm_sdot_arm64(inputs, 2 * outputs, 2, packed, from, to);
            for (int i = 0; i < 2 * outputs; ++i)
                expect("dots", outputs, 2, inputs, to[i], plain(i % outputs, i / outputs, inputs));
            expect("beyond the dots", outputs, 2, inputs, to[2 * outputs], 5);
        }
    to[0] = 5;
    blaslite_lstm_sdot_arm64(4, 5, 2, packed, from, to);
    expect("unequal shares", 5, 2, 4, to[0], 5);
}

/// Several blocks of rows, since a row has so many weights.
void compare_deep() {
    constexpr int m = 19, k = 6000;
    static float deep[m * k], column[k];
    std::generate_n(column, k, any);
    float expected[m] = {};
    for (int row = 0; row < 16; ++row)
        for (int i = 0; i < k; ++i)
            expected[row] += (deep[row / 8 * 8 * k + 8 * i + row % 8] = any()) * column[i];
    float result[m] = {};
    blaslite_lstm_sgemm_arm64(1, m, k, deep, column, result);
    for (int row = 0; row < m; ++row)
        expect("deep product", row, 1, k, result[row], expected[row]);
}

/// A block's last output for one column of values, each multiplied by 1.
using Sum = float(int row, int columns, int depth);

float product(int m, int columns, int depth) {
    std::fill_n(weights, m * depth, 1.0f);
    pack_rows(weights, m, depth, packed);
    for (int i = 1; i < columns; ++i)
        std::copy_n(from, depth, from + i * depth);
    std::fill(std::begin(to), std::end(to), 0.0f);
    blaslite_lstm_sgemm_arm64(columns, m, depth, packed, from, to);
    return to[m * columns - 1];
}
float dot(int outputs, int, int inputs) {
    std::fill_n(packed, outputs * inputs, 1.0f);
    blaslite_lstm_sdot_arm64(inputs, outputs, 1, packed, from, to);
    return to[outputs - 1];
}
float core(int, int, int depth) {
    std::fill_n(weights, depth, 1.0f);
    return bmVectorDotCore(weights, from, depth);
}

/// First line: 2^25 is the first term, its negative the last. A 1 between them is lost (.) if it is
/// in their sum. The others have the 1 at a fixed place, and the negative at the place shown: the 1
/// is lost if it meets 2^25 or its negative before these have met.
void show_order(const char* name, Sum* sum, int outputs, int columns, int depth) {
    std::printf("%s, %d terms\n", name, depth);
    const auto show = [&](int one, int negative) {
        std::fill_n(from, depth, 0.0f);
        from[0] = 1 << 25;
        from[one] = 1;
        from[negative] = -from[0];
        std::putchar(sum(outputs, columns, depth) == 1 ? '1' : '.');
    };
    std::printf("     ");
    for (int one = 1; one < depth - 1; ++one)
        show(one, depth - 1);
    for (int one = 1; one < std::min(depth, 9); one += one == 1 ? 3 : 4) {
        std::printf("\n  %d: ", one);
        for (int negative = 1; negative < depth; ++negative)
            if (negative != one) show(one, negative);
    }
    std::putchar('\n');
}

/// Whether a product is rounded before it is added: (1 + 2^-12)^2 then loses its last bit.
void show_rounding(const char* name, int m, int n, bool dots) {
    constexpr float value = 1 + 0x1p-12f;
    std::fill(std::begin(packed), std::end(packed), value);
    std::fill(std::begin(from), std::end(from), value);
    std::fill(std::begin(to), std::end(to), 0.0f);
    // The second term of the same sum for each order: 33 terms with zeros between them.
    for (int column = 0; column < n; ++column)
        for (int k = 0; k < 65; ++k)
            from[column * 65 + k] = k == 0 ? -1 : k == 32 ? value : 0;
    if (dots)
        blaslite_lstm_sdot_arm64(65, m, 1, packed, from, to);
    else
        blaslite_lstm_sgemm_arm64(n, m, 65, packed, from, to);
    std::printf("%s: %a\n", name, static_cast<double>(to[m * n - 1]));
}

} // namespace

int main() {
    compare_products();
    compare_dots();
    compare_deep();
    std::printf("%d differences\n", failures);

    show_order("8 rows, 4 columns", product, 8, 4, 19);
    show_order("8 rows, a pair", product, 8, 2, 19);
    show_order("8 rows, a pair", product, 8, 2, 7);
    show_order("8 rows, last column", product, 8, 1, 19);
    show_order("4 rows, 4 columns", product, 4, 4, 11);
    show_order("4 rows, a pair", product, 4, 2, 11);
    show_order("4 rows, last column", product, 4, 1, 19);
    show_order("2 rows", product, 2, 1, 35);
    show_order("1 row", product, 1, 1, 11);
    show_order("1 row", product, 1, 1, 71);
    show_order("16 outputs", dot, 16, 1, 11);
    show_order("8 outputs", dot, 8, 1, 11);
    show_order("4 outputs", dot, 4, 1, 23);
    show_order("3 outputs", dot, 3, 1, 23);
    show_order("2 outputs", dot, 2, 1, 39);
    show_order("1 output", dot, 1, 1, 71);
    show_order("dot product", core, 1, 1, 11);

    show_rounding("8 rows, 4 columns", 8, 4, false);
    show_rounding("8 rows, a pair", 8, 2, false);
    show_rounding("1 row", 1, 1, false);
    show_rounding("16 outputs", 16, 1, true);
    show_rounding("1 output", 1, 1, true);
    return failures != 0;
}
