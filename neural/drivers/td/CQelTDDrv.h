#pragma once
// Changes to the header of a TD in shared memory. What they write is cleaned from the cache.

#include "neural/drivers/td/wire.h"

class CQelTDDrv {
  public:
    CQelTDDrv() = delete;

    static bool AssignNID(void* pTD, std::size_t tdSize, std::uint32_t nid);
    /// False, and nothing written, when the TD has a header of another length or no room for it.
    static bool UpdateTDHdr(void* pTD, std::size_t tdSize, const nexo_TD_HEADER_t* pInTd);
};
