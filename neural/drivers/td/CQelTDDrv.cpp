/*
 * Changes TD headers in place: it copies the header out, checks it, writes the new words and then
 * cleans the cache. That order matters, since a clean before the write would leave the change in
 * the cache.
 */
#include "neural/drivers/td/CQelTDDrv.h"

#include "kernel/memory/cache.h"
#include "pellum/check.h"

namespace td = neural::td;

namespace {

nexo_TD_HEADER_t short_header(const void* pTD, std::size_t tdSize) {
    PELLUM_CHECK_TEXT(PRE, "__null != pTD && tdSize >= (sizeof(nexo_TD_HEADER_t) - 4)",
                      pTD != nullptr && tdSize >= td::size_min);
    // Zeroed first because only 28 bytes are copied: Hdr7 stays 0 even if the TD has one.
    nexo_TD_HEADER_t header = {};
    std::memcpy(&header, pTD, td::size_min);
    return header;
}

} // namespace

bool CQelTDDrv::AssignNID(void* pTD, std::size_t tdSize, std::uint32_t nid) {
    PELLUM_CHECK(PRE, nid && nid < 0x100);
    std::uint32_t word = short_header(pTD, tdSize).Hdr0;
    // Replaces the NID bits alone; the task id and flags in Hdr0 survive.
    td::NetID.put(word, nid);
    std::memcpy(pTD, &word, sizeof(word));
    KOR_cache_clean(pTD, tdSize);
    return true;
}

bool CQelTDDrv::UpdateTDHdr(void* pTD, std::size_t tdSize, const nexo_TD_HEADER_t* pInTd) {
    PELLUM_CHECK_TEXT(PRE, "__null != pInTd", pInTd != nullptr);
    if (tdSize < pInTd->size()) return false;
    PELLUM_CHECK_TEXT(PRE, "pCurTd->r.Hdr4.f.TDE == pInTd->r.Hdr4.f.TDE",
                      short_header(pTD, tdSize).size() == pInTd->size(), return false);
    std::memcpy(pTD, pInTd, pInTd->size());
    KOR_cache_clean(pTD, pInTd->size());
    return true;
}
