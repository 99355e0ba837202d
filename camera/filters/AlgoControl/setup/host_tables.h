#pragma once

#include "camera/filters/AlgoControl/descriptor.h"

namespace algo {

/// Writes what the host gets of a set of tone tables; the grid itself only `withGrid`.
void LtmTablesReport(const sAlgoControlChDescr& d, const HostBlock& host,
                     const sLTMMetaDataBuffer& tables, bool withGrid);

/// It lies in the output's section; null without that.
inline sCIspHistMetaData* HostHistogram(const HostBlock& host) {
    constexpr std::size_t start = 8;
    const std::span<std::byte> section = host.bytes(CISP_META_DATA_OUTPUT);
    return section.empty() ? nullptr : reinterpret_cast<sCIspHistMetaData*>(&section[start]);
}

} // namespace algo
