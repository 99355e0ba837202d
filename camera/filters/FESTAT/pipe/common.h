#pragma once
// What the files of StatsPipe share.

#include "camera/filters/FESTAT/pipe/StatsPipe.h"
#include "camera/records/metadata.h"
#include "pellum/check.h"

namespace festat {

constexpr bool has_area(const sBTRect& it) { return it.width != 0 && it.height != 0; }
constexpr bool same(const sBTRect& a, const sBTRect& b) {
    return a.x == b.x && a.y == b.y && a.width == b.width && a.height == b.height;
}
constexpr std::uint16_t half_word(std::int64_t value) { return static_cast<std::uint16_t>(value); }

} // namespace festat
