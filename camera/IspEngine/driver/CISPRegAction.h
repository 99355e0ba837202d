#pragma once
// Register writes that go to a bank after a request's image: its DMA settings. They are kept as
// pairs, or as packets for the register DMA. A list belongs to the request that fills it.

#include "camera/IspEngine/registers/map.h"
#include "camera/common/HeapArray.h"
#include "pellum/objects/CObject.h"

class CBundle;
class CIspHWRegConfig;

class CISPRegAction : public CObject {
  public:
    /// The packets' buffer lies in shared memory and stays the caller's; its size is in bytes.
    CISPRegAction(const char* name, CObject* parent, unsigned int maxActionPairs,
                  unsigned int maxOffsetIn, std::uint32_t* pPioPacketBufIn,
                  unsigned int pioPacketBufSizeIn, bool usePio);

    /// Consecutive registers, in the list's own form. Pairs that find no room are left out.
    void AddContents(std::uint32_t offset, std::span<const std::uint32_t> values);
    void AddContentsUisngPio(std::uint32_t offset, const std::uint32_t* pValue,
                             unsigned int NbrOfValue);
    void AddPioPacketForATable(void* pValue, unsigned int count, unsigned int component,
                               unsigned int tableId);

    /// Writes all of it to a bank, and empties the list.
    void TakeAction(CIspHWRegConfig* bank);
    std::span<const _sRegActionPair> Pairs() const { return {pActionList.get(), nbrOfPairs_}; }
    void DumpAction(CBundle* pBundle, unsigned int dirId) const;

  private:
    const HeapArray<_sRegActionPair> pActionList;
    const unsigned int maxActionPairs;
    unsigned int nbrOfPairs_ = 0;
    const unsigned int maxOffset;

    std::uint32_t* const pPioPacketBuf;
    const unsigned int pioPacketBufSizeInDW;
    unsigned int pioPacketBufContentSizeInDW = 0;
    unsigned int nbrOfPackets_ = 0;
    const bool usePio_;
};
