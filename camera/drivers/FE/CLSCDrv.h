#pragma once
// A stage that corrects lens shading with a grid of gains, which a DMA channel of its own fetches.

#include "camera/drivers/FE/BankedStage.h"
#include "camera/drivers/FE/CDMADrv.h"
#include "camera/records/geometry.h"

class CLSCDrv : public BankedStage {
  public:
    /// The last two are the banks of the DMA channel, which the generation builds.
    CLSCDrv(const char* name, CObject* parent, void* bank0, void* bank1, void*, void*)
        : BankedStage(name, parent, bank0, bank1) {}

    virtual int DMAInfo() const { return hDMA->Info(); }
    virtual void Enable(bool on) = 0;
    virtual void ConfigFirstPix(eFEFirstPixelType type) = 0;
    virtual void RegionSet(unsigned short startX, unsigned short startY, unsigned short endX,
                           unsigned short endY) = 0;
    virtual void RegionGet(sBTRect* rect) = 0;
    virtual void GridIntervalSet(unsigned short x, unsigned short y, unsigned int) = 0;
    virtual void GridAccessSet(unsigned short x, unsigned short y) = 0;
    virtual void GridOffsetSet(unsigned int x, unsigned int y) = 0;
    virtual void GridSpacingSet(unsigned short x, unsigned short y) = 0;
    virtual void LSCTableSet(void* table, unsigned int stride) = 0;
    virtual void ConfigPixelFormat(eDMAPixelFormat format, eFEPixelPackType pack) = 0;
    /// Has the DMA channel fetch the part of the grid that the region needs.
    virtual void LSCDMASizeConfig() {}

  protected:
    CDMADrv* hDMA = nullptr;
};
