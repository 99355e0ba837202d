#pragma once

#include "camera/drivers/FE/CGOCDrv.h"

class CGOCDrvFiske final : public CGOCDrv {
  public:
    using CGOCDrv::CGOCDrv;

    void Enable(bool on) override;
    /// Rounded down to multiples of 4.
    void RegionSet(unsigned short startX, unsigned short startY, unsigned short endX,
                   unsigned short endY) override;
    void RegionGet(sBTRect* rect) override;
    void GainSet(eColorChannel channel, unsigned short gain) override;
    void OffsetsSet(eColorChannel channel, unsigned int first, unsigned int second) override;
    void ClipsSet(eColorChannel channel, unsigned int low, unsigned int high) override;
    std::uint32_t GetLowCount(eColorChannel channel) override;
    std::uint32_t GetHighCount(eColorChannel channel) override;
};
