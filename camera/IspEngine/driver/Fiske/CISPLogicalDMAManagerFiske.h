#pragma once
// The DMA channels of one request. Its user disables all channels of the sections that the request
// runs through, which also creates them, and then fills in and enables those it needs. The client
// converts them when the request starts.
//
// Not thread-safe: a manager belongs to the task that took it from its client.

#include "arch/tag.h"
#include "camera/IspEngine/driver/Fiske/CISPLogicalDMAFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPLogicalFDDMAFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPRegActionFiske.h"
#include "camera/drivers/FE/routing.h"

#include <memory>

class CISPLogicalDMAManagerFiske final : public CObject {
  public:
    static constexpr std::uint32_t memoryTag = arch::tag("PDMA");
    static std::size_t MemorySize(); ///< that each takes of the host's

    CISPLogicalDMAManagerFiske(const char* name, CObject* parent);
    ~CISPLogicalDMAManagerFiske() override;

    /// Created at the first call. Every call sets whether the channel compresses.
    CISPLogicalDMAFiske* GetDma(_eISPHWFiskeDMAId dmaId, bool compEn);
    CISPLogicalFDDMAFiske* GetFDDma(CISPLogicalFDDMAFiske::_eLogicalFDDMAFiske dmaId);

    void DisableAllDMABySection(unsigned int sectionId);
    void DisableAllDMAByDestination(eDataDestination dst);
    void DisableAllDMABySource(eDataSource source);

    // --- for the engine ---
    void DisableAllDMA(); ///< those that exist
    void DeleteAllDMA();
    void Convert2HWActionForSection(unsigned int sectionId);
    void WriteFDOutputsToHW(unsigned int bank) const;
    /// Bytes of the enabled channels' buffers.
    unsigned int GetWholeDMASizeBySection(unsigned int sectionId) const;
    int DumpDMABySection(unsigned int sectionId, CBundle* pBundle, unsigned int dirId) const;
    void DumpAction(CBundle* pBundle, unsigned int dirId) const {
        pAction->DumpAction(pBundle, dirId);
    }

    std::unique_ptr<CISPRegActionFiske> pAction;

  private:
    CISPLogicalDMAFiske& Existing(unsigned int sectionId, _eISPHWFiskeDMAId dmaId) const;

    void* pPatchDmaSettingSharedMemory; ///< the action's packets
    std::array<std::unique_ptr<CISPLogicalDMAFiske>, ISPHWFiskeDMAId_MaxNbr> pDmaList;
    std::array<std::unique_ptr<CISPLogicalFDDMAFiske>,
               CISPLogicalFDDMAFiske::ISPHWFiskeFDDMAId_MAX_ITEM>
        pFDDmaList;
};
