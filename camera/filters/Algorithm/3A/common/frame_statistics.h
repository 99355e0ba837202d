#pragma once
// Where a frame's statistics are: in a buffer of their own, or in the host's block, where the
// statistics filter may have put them or the host may have sent them back.

#include "camera/drivers/Algorithm/3A/common/StatsView.h"
#include "camera/records/host_metadata.h"
#include "pellum/buffers/CBuffer.h"

namespace camera {

/// Empty if the block has none. Neither their offset nor their size is trusted.
inline aaa::StatsView statistics_in(const HostBlock& block) {
    using Header = aaa::StatsView::Header;
    const auto head = block.bytes(CISP_META_DATA_STATS, sizeof(Header));
    if (head.empty()) return {};
    const auto* const record = reinterpret_cast<const Header*>(head.data());
    return {record, block.bytes(CISP_META_DATA_STATS, record->statBufferSizeTotal).size()};
}

/// The buffer may be null.
inline aaa::StatsView statistics_in(CBuffer* buffer) {
    if (buffer == nullptr) return {};
    buffer->Invalidate();
    return {static_cast<const aaa::StatsView::Header*>(buffer->DataPointer()), buffer->Size()};
}

} // namespace camera
