#include "chip/host/dma/segment_list.h"

#include <algorithm>

namespace chip {

std::optional<std::uint32_t> SegmentList::add(std::span<const std::byte> record) {
    const auto units =
        static_cast<std::uint32_t>((record.size() + dmaio::segment_unit - 1) / dmaio::segment_unit);
    std::uint32_t first = 0;
    for (const auto& [begin, end] : ends_) {
        if (begin - first >= units) break;
        first = end;
    }
    if (!memory_ || units > dmaio::most_segment_units - first) return std::nullopt;
    std::ranges::copy(record, memory_.data + std::size_t{first} * dmaio::segment_unit);
    ends_[first] = first + units;
    return first;
}

} // namespace chip
