/*
 * Turns bins into bits by narrowing an interval, low_ and range_, and writes each bit to a
 * BitWriter once it is certain. put codes a bin with an adaptive context that the caller owns,
 * bypass codes even odds, and terminate with true closes the code and resets the interval. Bits
 * that a later carry could still change are only counted in outstanding_ until emit settles them.
 */
#include "chip/devices/encoder/coding/arithmetic_coder.h"

#include <algorithm>

namespace chip::video {
namespace {

// The range of the less probable value, by state and by quarter of the whole range.
constexpr std::uint8_t lesser_ranges[63][4] = {
    {128, 176, 208, 240}, {128, 167, 197, 227}, {128, 158, 187, 216}, {123, 150, 178, 205},
    {116, 142, 169, 195}, {111, 135, 160, 185}, {105, 128, 152, 175}, {100, 122, 144, 166},
    {95, 116, 137, 158},  {90, 110, 130, 150},  {85, 104, 123, 142},  {81, 99, 117, 135},
    {77, 94, 111, 128},   {73, 89, 105, 122},   {69, 85, 100, 116},   {66, 80, 95, 110},
    {62, 76, 90, 104},    {59, 72, 86, 99},     {56, 69, 81, 94},     {53, 65, 77, 89},
    {51, 62, 73, 85},     {48, 59, 69, 80},     {46, 56, 66, 76},     {43, 53, 63, 72},
    {41, 50, 59, 69},     {39, 48, 56, 65},     {37, 45, 54, 62},     {35, 43, 51, 59},
    {33, 41, 48, 56},     {32, 39, 46, 53},     {30, 37, 43, 50},     {29, 35, 41, 48},
    {27, 33, 39, 45},     {26, 31, 37, 43},     {24, 30, 35, 41},     {23, 28, 33, 39},
    {22, 27, 32, 37},     {21, 26, 30, 35},     {20, 24, 29, 33},     {19, 23, 27, 31},
    {18, 22, 26, 30},     {17, 21, 25, 28},     {16, 20, 23, 27},     {15, 19, 22, 25},
    {14, 18, 21, 24},     {14, 17, 20, 23},     {13, 16, 19, 22},     {12, 15, 18, 21},
    {12, 14, 17, 20},     {11, 14, 16, 19},     {11, 13, 15, 18},     {10, 12, 15, 17},
    {10, 12, 14, 16},     {9, 11, 13, 15},      {9, 11, 12, 14},      {8, 10, 12, 14},
    {8, 9, 11, 13},       {7, 9, 11, 12},       {7, 9, 10, 12},       {7, 8, 10, 11},
    {6, 8, 9, 11},        {6, 7, 9, 10},        {6, 7, 8, 9}};

constexpr std::uint8_t states_after_lesser[63] = {
    0,  0,  1,  2,  2,  4,  4,  5,  6,  7,  8,  9,  9,  11, 11, 12, 13, 13, 15, 15, 16,
    16, 18, 18, 19, 19, 21, 21, 22, 22, 23, 24, 24, 25, 26, 26, 27, 27, 28, 29, 29, 30,
    30, 30, 31, 32, 32, 33, 33, 33, 34, 34, 35, 35, 35, 36, 36, 36, 37, 37, 37, 38, 38};

constexpr unsigned last_state = 62;

} // namespace

ArithmeticCoder::Context ArithmeticCoder::initial(int slope, int intercept, int qp) {
    // The clamp to 1..126 keeps states within 0 to 62. Slope 20, intercept -15 and qp 26 give 32 -
    // 15 = 17, so state 46 with 0 as the more probable value, context 92.
    const int value = std::clamp((slope * std::clamp(qp, 0, 51) >> 4) + intercept, 1, 126);
    return static_cast<Context>(value <= 63 ? 2 * (63 - value) : 2 * (value - 64) + 1);
}

void ArithmeticCoder::put(Context& context, bool bin) {
    // Contexts may have been through the firmware's hands.
    const unsigned state = std::min(context / 2u, last_state);
    const bool probable = context & 1;
    const unsigned lesser = lesser_ranges[state][range_ >> 6 & 3];
    range_ -= lesser;
    if (bin == probable) {
        context = static_cast<Context>(2 * std::min(state + 1, last_state) + probable);
    } else {
        low_ += range_;
        range_ = lesser;
        // At state 0 a miss also swaps the more probable value, as the state can't fall any lower.
        context = static_cast<Context>(2 * states_after_lesser[state] + (probable != (state == 0)));
    }
    renormalise();
    ++bins_;
}

void ArithmeticCoder::bypass(std::uint32_t value, unsigned count) {
    for (bins_ += count; count-- > 0;) {
        // Doubling low_ in place of halving range_ keeps the precision, so the limits are 512 and
        // 1024, twice those of renormalise.
        low_ = 2 * low_ + (value >> count & 1 ? range_ : 0);
        if (low_ >= 1024) {
            emit(true);
            low_ -= 1024;
        } else if (low_ < 512) {
            emit(false);
        } else {
            low_ -= 512;
            ++outstanding_;
        }
    }
}

void ArithmeticCoder::bypass_golomb(std::uint32_t value, unsigned order) {
    // Value 5 at order 0 takes off 1, then 2, and leaves 2 at order 2: bins 1 1 0 1 0.
    for (; value >= 1u << order; value -= 1u << order++)
        bypass(1);
    bypass(0);
    bypass(value, order);
}

void ArithmeticCoder::terminate(bool bin) {
    ++bins_;
    range_ -= 2;
    if (!bin) return renormalise();
    low_ += range_;
    range_ = 2;
    renormalise();
    emit(low_ >> 9 & 1);
    // The second of these bits is forced to one and is the last of the code; zeros then fill the
    // byte.
    out_.put(low_ >> 7 | 1, 2);
    out_.align();
    low_ = 0;
    range_ = 510;
    is_first_bit_ = true;
}

void ArithmeticCoder::renormalise() {
    for (; range_ < 256; range_ *= 2, low_ *= 2) {
        if (low_ < 256) {
            emit(false);
        } else if (low_ >= 512) {
            low_ -= 512;
            emit(true);
        } else {
            // low_ is below the middle but the interval may reach past it, so this bit waits for
            // the next certain one.
            low_ -= 256;
            ++outstanding_;
        }
    }
}

void ArithmeticCoder::emit(bool bit) {
    // A code starts with 0 + 510, below 512, so its first bit is always zero and is dropped.
    // Later, a one with 2 outstanding writes 1 0 0.
    if (!is_first_bit_) out_.put(bit, 1);
    is_first_bit_ = false;
    for (; outstanding_ > 0; --outstanding_)
        out_.put(!bit, 1);
}

} // namespace chip::video
