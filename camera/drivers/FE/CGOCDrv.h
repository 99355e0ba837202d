#pragma once
// A stage that applies gain, offsets and clipping to each colour.

#include "camera/drivers/FE/BankedStage.h"
#include "camera/records/geometry.h"
#include "camera/records/pixel_formats.h"

class CGOCDrv : public BankedStage {
  public:
    using BankedStage::BankedStage;

    using CObject::Info;
    int Info() const override {
        const int result = CObject::Info();
        if (baseAddr_ == nullptr) return result;
        Outputter()("  Base addr: %p (bank0 %p, bank1 %p)\n", baseAddr_, bank0Addr_, bank1Addr_);
        return Outputter()("  Register bank in use: %d\n", bankInUse_);
    }

    virtual void Enable(bool on) = 0;
    virtual void RegionSet(unsigned short startX, unsigned short startY, unsigned short endX,
                           unsigned short endY) = 0;
    virtual void RegionGet(sBTRect* rect) = 0;
    virtual void GainSet(eColorChannel channel, unsigned short gain) = 0;
    virtual void OffsetsSet(eColorChannel channel, unsigned int first, unsigned int second) = 0;
    virtual void ClipsSet(eColorChannel channel, unsigned int low, unsigned int high) = 0;
    /// How many pixels were clipped.
    virtual std::uint32_t GetLowCount(eColorChannel channel) = 0;
    virtual std::uint32_t GetHighCount(eColorChannel channel) = 0;
};
