/*
 * Holds the dot projector's arithmetic: which currents a pattern or mode asks for, how they become
 * register codes, and what limits they must keep. FloodPace and Protection carry state from one
 * request to the next, so their answers depend on the calls before. The rest of the light code
 * works from its arguments alone. The temperature code decodes raw readings and averages the
 * recent ones, leaving out those marked unread.
 */
#include "camera/drivers/STROBE/laser/fenwa.h"

#include "arch/saturate.h"

#include <algorithm>
#include <cmath>

namespace fenwa {

namespace {

constexpr sProjectorPulse pulse(u32 current, u32 width = 2940) { return {current, 0, width}; }
constexpr ProjectorMode mode(u32 b0, u32 a0, u32 flood, u32 width = 2940, u32 word = 0) {
    return {0, 0, word, pulse(b0, width), pulse(a0, width), pulse(flood, width), {}, {}};
}

/// A pattern's mode, which is scaled to its level.
constexpr u8 modes_of_patterns[] = {flood, 1, 1, flood, 3, 1, 2, 4, dark};
constexpr u32 calibrated_flood = 3;

constexpr u32 strong = 1301; ///< dots that the depth engine calls so

} // namespace

// The order is fixed, because modes_of_patterns picks entries by number. The arguments are the
// currents of B0, A0 and the flood, in milliamperes.
const std::array<ProjectorMode, 7> modes = {
    mode(0, 0, 0, 2940, 1), mode(1529, 0, 0),      mode(1242, 0, 0), mode(1529, 1824, 0),
    mode(828, 986, 0),      mode(0, 0, 222, 1000), mode(394, 0, 0)};

// --- currents and modes --------------------------------------------------------------------------

u8 current_code(Channel channel, u32 microamperes) {
    // Capped first, then rounded. A dot step is 9860 µA, so 20'000 µA gives 2. The flood's scale
    // has an offset: 0 µA gives code 10, not 0.
    return static_cast<u8>(channel == B1 ? (std::min(microamperes, most_flood) + 87'118) / 8297
                                         : (std::min(microamperes, most_dots) + 4930) / 9860);
}

Currents currents_of(const ProjectorMode& mode) {
    const auto current = [](const sProjectorPulse& pulse) -> u32 {
        // Only the low 16 bits are the current, and all ones there count as none.
        const u32 it = pulse.current & 0xFFFF;
        return it == 0xFFFF ? 0 : it;
    };
    return {current(mode.high), current(mode.low), current(mode.flood), current(mode.fourth),
            current(mode.fifth)};
}

u32 pulse_width_of(const ProjectorMode& mode) {
    // The first pulse with a width decides. 0 and all ones both mean that none is given.
    for (const auto pulse : ProjectorMode::pulses)
        if (const u32 width = (mode.*pulse).pulseWidth; width != 0 && width != ~0u) return width;
    return 0;
}

u32 longest_of(const ProjectorMode& mode) {
    return mode.attributes == ProjectorMode::applied ? mode.mode : pulse_width_of(mode);
}

const ProjectorMode* pattern(u32 type, u32 level, const FloodCalibration& calibration,
                             ProjectorMode& mode) {
    const bool exists = type < std::size(modes_of_patterns);
    // An unknown type still fills the caller's mode with the dark one, and the answer is null.
    mode = modes[exists ? modes_of_patterns[type] : dark];
    // Types 0 and 3 both start from the flood mode, but only 3 gets a flood current.
    mode.flood.current = type == calibrated_flood ? calibration.current() : 0;
    if (type == calibrated_flood && calibration.width != 0)
        mode.flood.pulseWidth = calibration.width;
    for (sProjectorPulse* const it : {&mode.low, &mode.high, &mode.flood})
        it->current = static_cast<u32>(std::uint64_t{it->current} * level / 255);
    return exists ? &mode : nullptr;
}

Pattern pattern_of(const ProjectorMode& mode) {
    const Currents it = currents_of(mode);
    const auto followers = static_cast<u16>((it[S0] != 0) | (it[S1] != 0) << 1);
    const bool is_strong = it[B0] >= strong;
    // A0 is tested first, since a mode with both groups differs from one with B0 alone. B0 decides
    // the strength either way: 1529 with 1824 gives 2, and 828 with 986 gives 4.
    if (it[A0] != 0) return {4, static_cast<u16>(is_strong ? 2 : 4), followers, true};
    if (it[B0] != 0) return {5, static_cast<u16>(is_strong ? 1 : 3), followers, true};
    return it[B1] != 0 ? Pattern{3, 0x1000, 0, false} : Pattern{8, 0, 0, false};
}

// --- limits --------------------------------------------------------------------------------------

/// Codes of eight bits that straddle the bytes. A low one wasn't programmed: the dots then have the
/// weak mode's limit, and the flood has none of its own, so it stays dark.
std::array<u32, 3> limits_of(std::span<const u8> memory) {
    // The high half of one byte is the code's low half: 0x50 and then 0x03 give 0x35. The last
    // code needs memory[0x38], so at least 57 bytes must be there.
    const auto code = [&](std::size_t at) -> u32 {
        return memory[at] >> 4 | (memory[at + 1] & 0x0F) << 4;
    };
    const auto dots = [](u32 it) { return it > 40 ? (it * 9860 + 990) / 1000 : 395; };
    // Codes below 10 would take the unsigned subtraction under zero and wrap to a huge limit.
    const u32 flood_code = code(0x37);
    return {dots(code(0x35)), dots(code(0x36)),
            flood_code > 9 ? (flood_code * 8297 - 82'108) / 1000 : 0};
}

eFloodFault FloodPace::Check(u64 start, u32 spacing, u32 most) const {
    if (last_ == start) return FLOOD_IS_FINE; // it is that one
    // A gap of exactly the spacing is still too close: after 1000 with a spacing of 500, 1501 is
    // the first start that passes.
    const bool is_close = last_ && start <= *last_ + spacing, are_many = in_a_row_ >= most;
    return eFloodFault{(is_close ? FLOOD_TOO_CLOSE : 0u) | (are_many ? FLOOD_TOO_MANY : 0u)};
}

void FloodPace::Add(bool isFlood, u64 start, u32 period) {
    last_ = isFlood ? std::optional(start) : std::nullopt;
    if (!isFlood)
        in_a_row_ = 0;
    else if (period < fast_period)
        ++in_a_row_;
}

const ProjectorMode& Protection::Pass(const ProjectorMode& mode, bool spares_floods) {
    const Currents it = currents_of(mode);
    const bool has_dots = it[A0] != 0 || it[B0] != 0;
    // Any dots start this count anew, and a flood is let through only once it is full.
    withoutDots_ = has_dots ? 0 : std::min(withoutDots_ + 1, longest_sequence);
    const bool may_flood = it[B1] != 0 && withoutDots_ == longest_sequence;
    const bool is_weak = has_dots || (may_flood && spares_floods);
    // Only one weak request in each period shines, and the others get the dark mode. With a period
    // of 4 that is one lit and three dark.
    if (is_weak && requests_ == period) {
        requests_ = 1;
        return modes[has_dots ? weak_dots : flood];
    }
    requests_ = std::min(requests_ + 1, period);
    return may_flood && !is_weak ? mode : modes[dark];
}

/// What an eye bears of the dots or the flood, as their makers have worked it out. Never raise the
/// budget, and never lower a weight.
u32 pulses_allowed(const Currents& currents, u32 width, u32 rate, bool is_moskar) {
    constexpr u32 one = 256;
    constexpr float moskar_seconds = 1.66f;                // of floods, however long each is
    constexpr u64 budget = 77'205'544'554'455;             // of µs a second, by rate and weight
    constexpr u32 flood = 439, followers = 65;             // weights
    constexpr u32 sparse = 1760, dense = 2091, all = 3914; // of the dots' groups: B0, A0, and both
    const bool is_flood = currents[B1] != 0;
    if (is_flood && is_moskar)
        return arch::saturate<u32>(static_cast<float>(rate) * moskar_seconds / float{one});
    u64 weight = is_flood ? flood : currents[A0] == 0 ? sparse : currents[B0] == 0 ? dense : all;
    if (!is_flood && (currents[S0] | currents[S1]) != 0) weight += followers;
    u64 load = 0;
    // Width times rate fits 64 bits, as each has 32. Only the weight can make it overflow, and
    // then no pulse is allowed.
    if (__builtin_mul_overflow(u64{width} * rate, weight, &load)) return 0;
    const u64 rest = load == 0 ? 0 : budget / load;
    const double each = std::pow(static_cast<float>(rest) / 1000.0, 4.0 / 3);
    return arch::saturate<u32>(static_cast<float>(rate * each + one / 2) / float{one});
}

// --- temperatures --------------------------------------------------------------------------------

std::array<unsigned, 3> unpack(std::span<const u8, 4> b) {
    // Three codes of ten bits, the lowest first: bytes 0x01, 0x08, 0x30, 0x00 give 1, 2 and 3. The
    // top two bits are dropped.
    const u32 word = b[0] | b[1] << 8 | b[2] << 16 | u32{b[3]} << 24;
    return {word & 0x3FF, word >> 10 & 0x3FF, word >> 20 & 0x3FF};
}

float chip_celsius(unsigned code) {
    // Code 709 is 27 degrees, and higher codes are colder.
    return code == 0 ? unread : static_cast<float>((code - 709.0) / -2.4213 + 27.0);
}

float module_celsius(unsigned code) {
    if (code == 0) return unread;
    return static_cast<float>(1 / (std::log(ohms_of(code) / 10'000.0) / 3400 + 1.0 / 298) - 273);
}

float Smoothed::Add(float celsius, bool answers) {
    // Moves the readings back by one, from the end because the ranges overlap. The oldest drops
    // out.
    std::ranges::copy_backward(readings_.begin(), readings_.end() - 1, readings_.end());
    readings_[0] = celsius;
    failures_ = answers ? 0 : failures_ + 1;
    float sum = 0;
    int count = 0;
    for (const float it : readings_)
        if (is_read(it)) sum += it, ++count;
    return count != 0 ? sum / static_cast<float>(count) : unread;
}

void Smoothed::Restart(bool wasHot) {
    readings_.fill(unread);
    // After a hot spell, a single failure brings the count up to the number of readings.
    if (wasHot) failures_ = readings_.size() - 1;
}

} // namespace fenwa
