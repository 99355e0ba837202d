/*
 * Builds register tables of a fixed length. A table starts as filler; add() overwrites it from the
 * front and end_with() at the back, so the number of pairs sent stays the same however much is
 * filled in.
 */
#include "camera/drivers/SENSOR/family/RegisterList.h"

#include "camera/drivers/SENSOR/family/stand_ins.h"

#include <algorithm>

namespace imx {

RegisterList::RegisterList(std::size_t count) : pairs_(2 * count, "pairs != 0"), count_(count) {
    constexpr unsigned first_filler = 0xE200;
    for (std::size_t i = 0; i < count; ++i)
        pairs_[2 * i] = static_cast<unsigned short>(first_filler + i);
}

RegisterList::RegisterList(unsigned first, std::size_t count) : RegisterList(count) {
    for (unsigned i = 0; i < count; ++i) {
        pairs_[2 * i] = static_cast<unsigned short>(first + i);
        pairs_[2 * i + 1] = stand_in(first + i);
    }
}

void RegisterList::put(std::size_t& place, Script writes) {
    for (const Write& write : writes) {
        PELLUM_CHECK(ASSERT, place + write.size <= count_);
        // A write of several bytes takes one pair for each, at successive addresses. The caller's
        // place moves along, which is how add() continues where it stopped.
        for (unsigned i = 0; i < write.size; ++i, ++place) {
            pairs_[2 * place] = static_cast<unsigned short>(write.address + i);
            pairs_[2 * place + 1] = write.byte(i);
        }
    }
}

RegisterList& RegisterList::add(Script writes) {
    put(added_, writes);
    return *this;
}

RegisterList& RegisterList::end_with(Script writes) {
    // Steps back by the total size, so the last byte lands in the last pair: sizes 1 and 2 in 100
    // pairs start at 97. Call it after add(), which doesn't check for these writes.
    std::size_t place = count_;
    for (const Write& write : writes)
        place -= write.size;
    PELLUM_CHECK(ASSERT, added_ <= place);
    put(place, writes);
    return *this;
}

RegisterList& RegisterList::add_pixel_clock(std::uint32_t hz) {
    constexpr std::int64_t step = 2 * 12'000'000; // two pixels in each cycle
    constexpr std::int64_t largest_divider = 32;
    const auto multiplier = [hz](std::int64_t divider) { return (hz * divider + step / 2) / step; };
    const auto error = [&](std::int64_t divider) {
        const std::int64_t difference = step * multiplier(divider) / divider - hz;
        return std::max(difference, -difference);
    };
    std::int64_t best = 1;
    // Tries each divider with its nearest multiplier. For 100 MHz, 6 and 25 are exact: 24 * 25 /
    // 6. The strict comparison keeps the smallest divider among equals, so 12 and 50 don't replace
    // them.
    for (std::int64_t divider = 2; divider <= largest_divider; ++divider)
        if (error(divider) < error(best)) best = divider;
    return add(
        {word(0x0124, 12 << 8), {0x0301, best}, {0x0304, 1}, word(0x0306, multiplier(best))});
}

} // namespace imx
