#pragma once

#include "camera/filters/AlgoControl/descriptor.h"

namespace algo {

/// Writes what the host gets of a set of tone tables; the grid itself only `withGrid`.
void LtmTablesReport(const sAlgoControlChDescr& d, const HostBlock& host,
                     const sLTMMetaDataBuffer& tables, bool withGrid);

} // namespace algo
