/*
 * Passes operations named by stage on to the driver of that stage. The deriving class fills in
 * four pointers, and these must be set before the first operation, because they are used without a
 * test for null.
 */
#pragma once
// The operations of StatsEngine that go to the drivers of its stages. Banks and register images
// have different classes of those, with the same operations.

#include "camera/drivers/STAT/StatsEngine.h"

template <typename GOCDriver, typename LSCDriver>
class StageDrivers : public StatsEngine {
  public:
    GOCDriver* BLCDrvGet() const { return hBLC; }
    GOCDriver* IBLCDrvGet() const { return hIBLC; }
    GOCDriver* AFIBLCDrvGet() const { return hAFIBLC; }
    LSCDriver* LSCDrvGet() const { return hLSC; }

    // LSC and BLC each mean one driver; any other stage reaches both IBLC and AFIBLC.
    void StageEnable(eCFEStatComponent stage, bool on) override {
        ForStage(stage, [&](auto& driver) { driver.Enable(on); });
    }
    void StageRegionSet(eCFEStatComponent stage, const sBTRegion& it) override {
        ForStage(stage,
                 [&](auto& driver) { driver.RegionSet(it.startX, it.startY, it.endX, it.endY); });
    }
    // A GainStage picks exactly one driver, so here IBLC and AFIBLC can differ, unlike their
    // switch and region.
    void StageGainSet(GainStage stage, eColorChannel color, u16 gain) override {
        DriverOf(stage).GainSet(color, gain);
    }
    void StageOffsetsSet(GainStage stage, eColorChannel color, u32 first, u32 second) override {
        DriverOf(stage).OffsetsSet(color, first, second);
    }
    void StageClipsSet(GainStage stage, eColorChannel color, u32 low, u32 high) override {
        DriverOf(stage).ClipsSet(color, low, high);
    }

  protected:
    // Protected and not virtual: nobody can delete a driver through this type.
    ~StageDrivers() = default;

    // The generation's driver owns them.
    GOCDriver *hBLC = nullptr, *hIBLC = nullptr, *hAFIBLC = nullptr;
    LSCDriver* hLSC = nullptr;

  private:
    GOCDriver& DriverOf(GainStage stage) const {
        return *(stage == GainStage::BLC ? hBLC : stage == GainStage::IBLC ? hIBLC : hAFIBLC);
    }
    // The shading driver has another type than the rest, so change has to be generic, such as a
    // lambda taking auto&.
    void ForStage(eCFEStatComponent stage, auto change) {
        if (stage == FESTAT_LSC) return change(*hLSC);
        if (stage == FESTAT_BLC) return change(*hBLC);
        // Both inverse stages get the same change, which keeps their regions and switches in step.
        change(*hIBLC);
        change(*hAFIBLC);
    }
};
