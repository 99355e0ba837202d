#pragma once
// A statistics engine that measures frames while they arrive. Its driver writes straight into one
// of two banks, and belongs to the statistics filter's task.

#include "camera/drivers/FE/CDMADrv.h"
#include "camera/drivers/FE/CGOCDrv.h"
#include "camera/drivers/FE/CLSCDrv.h"
#include "camera/drivers/STAT/StageDrivers.h"

class CFEStatsDrv : public CDeviceDriver, public StageDrivers<CGOCDrv, CLSCDrv> {
  public:
    /// Restores all engines after a loss of power; null until there is a driver.
    static inline void (*resumeFunc)() = nullptr;

    virtual CDMADrv* RawDMADrvGet() = 0; ///< brings a frame from memory
    virtual CDMADrv* OutDMADrvGet() = 0; ///< writes the engine's own pixels

    /// Resets the logic of a channel's engine, and takes a tick for it.
    virtual void ProcBlockReset(std::size_t channel) = 0;
    virtual void RegDump() = 0; ///< only the first after a reset prints

    // Addresses are multiples of 64, sizes are in bytes.
    virtual void StatsDMATransfer(void* miscDstAddr, void* tileDstAddr, u32 miscSize, u32 tileSize,
                                  u32 rowSumSize, u32 columnSumSize) = 0;
    virtual void TileMiscStatDMAOutputEnable(bool on) = 0;
    virtual void AFTileDMATransfer(void* afTileDstAddr, u32 size) = 0;
    virtual void AFTileDMAOutputEnable(bool on) = 0;
    // Null switches these two off.
    virtual void ThumbnailDMATransfer(void* address, u32 size) = 0;
    virtual void LocalHistogramDMATransfer(void* address, u32 size) = 0;

  protected:
    using CDeviceDriver::CDeviceDriver;
};
