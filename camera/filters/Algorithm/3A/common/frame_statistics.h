#pragma once
// Where a frame's statistics lie: in a buffer of their own, or in the host's block, when the host
// has asked for them or has sent the frame back.

#include "camera/drivers/Algorithm/3A/common/StatsView.h"
#include "camera/records/capture/messages.h"
#include "camera/records/host/metadata.h"
#include "camera/records/metadata.h"
#include "pellum/buffers/CBuffer.h"

namespace camera {

inline bool is_reprocessed(const sMetaData& meta) {
    return meta.format.path == STREAMING_MODE_REPROCESS ||
           meta.format.path == STREAMING_MODE_REPROCESS_2;
}

/// `buffer` may be null.
inline bool has_host_statistics(const sMetaData& meta, CBuffer* buffer, const HostBlock& host) {
    return (buffer == nullptr || is_reprocessed(meta)) &&
           !host.bytes(CISP_META_DATA_STATS, sizeof(aaa::StatsView::Header)).empty();
}

inline aaa::StatsView statistics_of(const sMetaData& meta, CBuffer* buffer, const HostBlock& host) {
    using Header = aaa::StatsView::Header;
    if (has_host_statistics(meta, buffer, host)) {
        const auto head = host.bytes(CISP_META_DATA_STATS, sizeof(Header));
        const auto* const record = reinterpret_cast<const Header*>(head.data());
        if (record == nullptr) return {};
        const auto whole = host.bytes(CISP_META_DATA_STATS, record->statBufferSizeTotal);
        return {reinterpret_cast<const Header*>(whole.data()), whole.size()};
    }
    if (buffer == nullptr) return {};
    return {static_cast<const Header*>(buffer->DataPointer()), buffer->Size()};
}

} // namespace camera
