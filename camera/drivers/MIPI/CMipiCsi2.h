#pragma once
// A MIPI CSI-2 receiver with its D-PHY: the interface, and the driver of a receiver that has all
// its registers in one block. Not thread-safe: the capture filter's task owns it.

#include "camera/devices/CDeviceDriver.h"
#include "camera/drivers/RegisterBlock.h"
#include "camera/records/pixel_formats.h"

/// The number of data lanes less one.
enum eCSO2LaneCnt : std::uint32_t {
    CSI2_ONE_LANE,
    CSI2_TWO_LANES,
    CSI2_THREE_LANES,
    CSI2_FOUR_LANES
};

class CMipiCsi2 : public CDeviceDriver {
  public:
    /// In interrupt context. `address` is that of the status register, or 0.
    using Callback = void (*)(void* context, unsigned int address, unsigned int status);
    /// Other values are bits of the enable register.
    enum eCSI2IntSrc : std::uint32_t { ALL = 0 };

    CMipiCsi2(const char* name, CObject* parent, void* base, int intSrcLine)
        : CMipiCsi2(name, parent, base, intSrcLine, ISR) {}
    ~CMipiCsi2() override;

    int Reset() override;
    int Standby(bool) override { return 0; }

    virtual void InstallCallback(Callback callback, void* context);
    virtual void InterruptEnable(eCSI2IntSrc src);
    virtual void InterruptDisable(eCSI2IntSrc src);
    virtual void ClearAllInt();

    virtual void AnalogControl(unsigned short high, unsigned short low);
    virtual void DataFormatSet(eFEPixelFormat format);
    virtual void DataLaneCountSet(eCSO2LaneCnt lanes);
    virtual void ResolSet(unsigned int width, unsigned int height);
    virtual void ShadowRegistersUpdate();
    /// `rate` is each lane's, in bits a second.
    virtual void DphyControl(bool on, eCSO2LaneCnt lanes, unsigned char settle, unsigned int rate);
    virtual void DphyPolarityControlData(unsigned int /*swappedLanes*/) {}
    virtual void DphyPolarityControlClock(bool /*swapped*/) {}
    virtual void OnOff(bool on);
    virtual std::uint32_t VersionGet();

    /// Resets the receiver and starts it again with the settings that it had.
    virtual void AllRegRecover();
    virtual int ErrorRecover(); ///< 1: the receiver doesn't respond
    virtual void ErrorReport();
    /// 1: there was an error since the last call, which CounterGet() now counts.
    virtual int ErrorCheck() { return 0; }

  protected:
    /// Without a handler the line stays masked until Connect().
    CMipiCsi2(const char* name, CObject* parent, void* base, int intSrcLine, int (*handler)(void*));

    RegisterBlock Receiver() const { return RegisterBlock(baseAddr_); }
    void Connect(int (*handler)(void* driver));
    void Disconnect();
    void Notify(unsigned int address, unsigned int status) const {
        if (callback_ != nullptr) callback_(context_, address, status);
    }

  private:
    static int ISR(void* driver);

    const unsigned int line_;
    std::uint32_t isrhandle = 0;
    Callback callback_ = nullptr;
    void* context_ = nullptr;
    std::uint32_t lastStatus_ = 0;
};

using eCSI2IntSrc = CMipiCsi2::eCSI2IntSrc;
