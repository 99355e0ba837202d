#pragma once
// The way of the data that a sensor's link carries beside the image: an input picks streams out and
// hands them to an output, which writes them to memory. The generation sets the register bases.

#include "camera/devices/CDeviceDriver.h"
#include "camera/drivers/FE/routing.h"

class CSideBandInDrv : public CDeviceDriver {
  public:
    CSideBandInDrv(const char* name, CObject* parent, unsigned long blockIndex)
        : CDeviceDriver(name, parent, static_cast<void*>(nullptr)), blockIndex_(blockIndex) {}

    std::uint64_t SpecialFn(std::uint64_t, std::uint64_t value, std::uint64_t,
                            std::uint64_t) override {
        debugWord_ = static_cast<std::uint32_t>(value);
        return 0;
    }
    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }

    virtual void StreamIDSelect(bool enable, unsigned char index, unsigned char streamId,
                                eSBDataDestination destination) = 0;
    virtual void Destination(eSBDataDestination destination) = 0;
    virtual void Go() = 0;
    virtual void Enable(bool on) = 0;

  protected:
    const unsigned long blockIndex_;
    std::uint32_t debugWord_ = 1;
};

class CSideBandOutDrv : public CDeviceDriver {
  public:
    CSideBandOutDrv(const char* name, CObject* parent, eSBDataDestination destination)
        : CDeviceDriver(name, parent, static_cast<void*>(nullptr)), destination_(destination) {}

    int Reset() override { return 0; }
    int Standby(bool) override { return 0; }

    virtual void StreamSize(unsigned long bytes) = 0;
    virtual void QChainSet(unsigned int queue) = 0;
    virtual void UpdateBandwidth(unsigned int /*read*/, unsigned int /*write*/) {}
    virtual void OutputDMAConfig(void* addr, unsigned int dataSize) = 0;
    virtual void OutputDMAEnable(bool on) = 0;
    virtual void Enable(bool on) = 0;

  protected:
    const eSBDataDestination destination_;
};
