#pragma once
// One of the face detector's channels: 0 to 2 read the picture, 3 to 9 write results. Of the
// settings it uses the address, the stride and the format.

#include "camera/IspEngine/driver/CISPLogicalDMA.h"

class CISPLogicalFDDMAFiske final : public CISPLogicalDMA {
  public:
    using _eLogicalFDDMAFiske = unsigned int;
    static constexpr unsigned int firstOutput = 3, ISPHWFiskeFDDMAId_MAX_ITEM = 10;

    CISPLogicalFDDMAFiske(const char* name, CObject* parent, _eLogicalFDDMAFiske idIn);

    void GetDmaInfo(unsigned int& regOffset, unsigned int& isSource) const override;
    void Dump(CBundle* pBundle, unsigned int dirId) override { DumpBuffer(*pBundle, dirId, dmaId); }
    /// Straight into the registers, enabled or not. Only the outputs have banks.
    void WriteToHW(unsigned int bank) const;

    const _eLogicalFDDMAFiske dmaId;
};
