/*
 * Owns the channel objects of a request, creates each at first use and gathers their register
 * words in one action. Work goes section by section: the map lists a section's channels, and the
 * methods walk that list. Converting, measuring and dumping a section require all its channels to
 * exist, so DisableAllDMABySection, or GetDma for each channel, has to come first. The face
 * detector's channels are kept in a list of their own and bypass the action, writing to the
 * registers directly.
 */
#include "camera/IspEngine/driver/Fiske/CISPLogicalDMAManagerFiske.h"

#include "camera/IspEngine/common/shared_memory.h"
#include "camera/IspEngine/registers/blocks/vision.h"
#include "camera/IspEngine/registers/routes.h"
#include "camera/drivers/PIODMA/CPIODMA.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

namespace {

/// More than all channels can need together.
constexpr unsigned int max_action_pairs = 13312;

// All methods that work on a section get their channels here, so this is the one place where the
// section's number is checked.
const auto& channels_of(unsigned int sectionId) {
    PELLUM_CHECK_TEXT(ASSERT, "sectionId < ISPHWFiskeSectionId_MaxNbr",
                      sectionId < ISPHWFISKESectionId_MaxNbr);
    return isp::map.sections[sectionId].channels;
}

} // namespace

// The patch table is the only table that channels send as packets, so its largest packet sets the
// size.
std::size_t CISPLogicalDMAManagerFiske::MemorySize() {
    return CPIODMA::GenPIOTableWriteMaximumSize(isp::vision::patch_table);
}

CISPLogicalDMAManagerFiske::CISPLogicalDMAManagerFiske(const char* name, CObject* parent)
    : CObject(name, parent) {
    const auto size = static_cast<unsigned int>(MemorySize());
    // The memory must exist before the action, which is built on top of it.
    pPatchDmaSettingSharedMemory = isp::shared_memory(size, memoryTag);
    PELLUM_CHECK(ASSERT, NULL != pPatchDmaSettingSharedMemory);
    pAction = pellum::make<CISPRegActionFiske>(
        "NULL != pAction", name, this, max_action_pairs, isp::register_space,
        static_cast<std::uint32_t*>(pPatchDmaSettingSharedMemory), size, false);
}

CISPLogicalDMAManagerFiske::~CISPLogicalDMAManagerFiske() {
    // Members are destroyed after this body, so the destructor of pAction must not touch this
    // memory.
    CSharedMemory::Free(pPatchDmaSettingSharedMemory);
}

CISPLogicalDMAFiske* CISPLogicalDMAManagerFiske::GetDma(_eISPHWFiskeDMAId dmaId, bool compEn) {
    PELLUM_CHECK(ASSERT, dmaId < ISPHWFiskeDMAId_MaxNbr);
    // A reference to the slot, so that a new channel lands in the list. The list keeps ownership,
    // and the returned pointer is valid until DeleteAllDMA or the manager's end.
    auto& pDma = pDmaList[dmaId];
    if (!pDma)
        pDma = pellum::make<CISPLogicalDMAFiske>("NULL != pDma", NameGet(), this, dmaId, compEn);
    pDma->setCompEn(compEn);
    return pDma.get();
}

CISPLogicalFDDMAFiske*
CISPLogicalDMAManagerFiske::GetFDDma(CISPLogicalFDDMAFiske::_eLogicalFDDMAFiske dmaId) {
    PELLUM_CHECK(ASSERT, dmaId < CISPLogicalFDDMAFiske::ISPHWFiskeFDDMAId_MAX_ITEM);
    auto& pDma = pFDDmaList[dmaId];
    if (!pDma) pDma = pellum::make<CISPLogicalFDDMAFiske>("NULL != pDma", NameGet(), this, dmaId);
    return pDma.get();
}

void CISPLogicalDMAManagerFiske::DisableAllDMABySection(unsigned int sectionId) {
    // Going through GetDma creates a channel that is not there yet, and also turns its compression
    // off.
    for (const std::uint8_t dmaId : channels_of(sectionId))
        GetDma(dmaId, false)->Enable(false);
}

void CISPLogicalDMAManagerFiske::DisableAllDMAByDestination(eDataDestination dst) {
    // The last destination is included, whereas the sources below end before their total.
    PELLUM_CHECK(ASSERT, dst >= DATA_DST_VELMO_START && dst <= DATA_DST_VELMO_END);
    for (const std::uint8_t sectionId : isp::sections_of(dst))
        DisableAllDMABySection(sectionId);
}

void CISPLogicalDMAManagerFiske::DisableAllDMABySource(eDataSource source) {
    PELLUM_CHECK(ASSERT, source >= DATA_SOURCE_VELMO_START && source < DATA_SOURCE_VELMO_TOTAL);
    for (const std::uint8_t sectionId : isp::route_of(source).sections)
        DisableAllDMABySection(sectionId);
}

// Walks the lists instead of the map, so it creates nothing and leaves the compression setting
// alone.
void CISPLogicalDMAManagerFiske::DisableAllDMA() {
    for (const auto& pDma : pDmaList)
        if (pDma) pDma->Enable(false);
    for (const auto& pDma : pFDDmaList)
        if (pDma) pDma->Enable(false);
}

void CISPLogicalDMAManagerFiske::DeleteAllDMA() {
    // Assigning empty lists destroys the channels. The action stays, with whatever was already
    // added to it.
    pDmaList = {};
    pFDDmaList = {};
}

CISPLogicalDMAFiske& CISPLogicalDMAManagerFiske::Existing(unsigned int sectionId,
                                                          _eISPHWFiskeDMAId dmaId) const {
    // The check's text has no numbers, so they are logged before it.
    if (!pDmaList[dmaId])
        PELLUM_MESSAGE(debugLevel_, "sectionId: %d, dmaId: %d, pDmaList[%d]: %p\n", sectionId,
                       dmaId, dmaId, static_cast<void*>(nullptr));
    PELLUM_CHECK_TEXT(ASSERT, "pDmaList[dmaId] !=NULL", pDmaList[dmaId] != nullptr);
    return *pDmaList[dmaId];
}

void CISPLogicalDMAManagerFiske::Convert2HWActionForSection(unsigned int sectionId) {
    // Disabled channels are converted too, so that the hardware is told they are off.
    for (const std::uint8_t dmaId : channels_of(sectionId))
        Existing(sectionId, dmaId).Convert2HWAction(pAction.get());
}

void CISPLogicalDMAManagerFiske::WriteFDOutputsToHW(unsigned int bank) const {
    // Skips the inputs, numbers 0 to 2, and those outputs that were never created.
    for (const auto& pDma : std::span(pFDDmaList).subspan(CISPLogicalFDDMAFiske::firstOutput))
        if (pDma) pDma->WriteToHW(bank);
}

unsigned int CISPLogicalDMAManagerFiske::GetWholeDMASizeBySection(unsigned int sectionId) const {
    unsigned int size = 0;
    for (const std::uint8_t dmaId : channels_of(sectionId))
        if (const CISPLogicalDMAFiske& dma = Existing(sectionId, dmaId); dma.enabled)
            size += std::uint32_t{dma.height} * dma.stride;
    return size;
}

int CISPLogicalDMAManagerFiske::DumpDMABySection(unsigned int sectionId, CBundle* pBundle,
                                                 unsigned int dirId) const {
    PELLUM_CHECK(ASSERT, NULL != pBundle);
    // Disabled channels are passed on as well, and the result is 0 in every case.
    for (const std::uint8_t dmaId : channels_of(sectionId))
        Existing(sectionId, dmaId).Dump(pBundle, dirId);
    return 0;
}
