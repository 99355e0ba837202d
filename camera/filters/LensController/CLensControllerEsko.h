#pragma once
// The lens controller at work. Its task drives the lens of each channel: on the host's and the
// capture filter's commands, at the start and end of frames, with the motion of the device, and a
// thousand times a second while any camera captures.

#include "camera/bases/HeldBuffer.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlAfDrv.h"
#include "camera/drivers/LensCtrlDrv/CLensCtrlDrv.h"
#include "camera/filters/LensController/CLensController.h"
#include "camera/filters/LensController/supply.h"
#include "camera/records/channels.h"
#include "camera/records/host/metadata.h"

#include <bitset>
#include <memory>

class CISPTimer;

class CLensControllerEsko : public CLensController {
  public:
    /// What differs between generations.
    struct Generation {
        unsigned firstInterrupt; ///< of the sensor interfaces' sources
        std::span<const lens::SupplyRow> supplies;
    };

    CLensControllerEsko(const char* name, CObject* parent, int priority, std::size_t channels,
                        const Generation& generation = {55, lens::esko_supplies});
    ~CLensControllerEsko() override;

    void NVMDataExchange() override;
    void HostMetaDataEnable(std::size_t channel, std::uint32_t section, bool enable) override;

  protected:
    void TearDownExecute() override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;
    int SignalProcessor(SEMA semaphore) override;
    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;

  private:
    /// What a channel's semaphores tell.
    enum Event : std::size_t {
        measured,
        frameStarted,
        frameEnded,
        modeSwitched,
        delayed,
        EVENT_TOT
    };
    struct Channel {
        std::unique_ptr<CLensCtrlDrv> driver;     ///< null: no lens that moves
        std::unique_ptr<CLensCtrlAfDrv> afDriver; ///< null: the capture filter steers
        HeldBuffer focusFrame;                    ///< whose record that fills
        bool streaming = false;
        bool boosted = false;                      ///< the supply is, for its stabiliser
        bool hasCaptured = false;                  ///< since it was set up
        bool apsMotion = false, oisMotion = false; ///< whose loop follows the device's motion
        /// Of the host's metadata. The capture filter has them on until the host switches them off.
        std::bitset<CISP_META_DATA_TOT> sections;
        int interrupt = 0;
        std::uint64_t frameStart = 0, frameEnd = 0; ///< the interrupt writes them
    };
    struct Commands;
    struct Properties;
    using Head = camera::ChannelHead;

    Channel& ChannelOf(const Head& head);
    SEMA& Signal(std::size_t ch, Event event) { return signals_[ch * EVENT_TOT + event]; }
    bool Captures() const;
    void ChannelRelease(std::size_t ch);
    static void SectionsFollow(const Channel& channel); ///< the driver gathers what is on

    template <auto operation, typename... Arguments>
    void Drive(const Head& head, Arguments... arguments);
    void CmdSetupLensDeviceByChannel(const Head& head, CAutoFocusDevice* focus,
                                     COisDevice* stabiliser, CImageSensor* sensor, void* context);
    void CmdChannelReset(const Head& head);
    void CmdPropertyWrite(const Head& head, std::uint32_t id, std::uint32_t value);
    void CmdPropertyRead(const Head& head, std::uint32_t id, std::uint32_t& value);
    void CmdOisBoostModeSet(const Head& head, eLCOpticalImageStabilizationBoostMode mode);
    void CmdApsFieldCalibration(const Head& head, sLCApsFieldCalibration& result);
    void CmdDynamicVoltageEnable(const Head&, bool on) { supplyOn_ = on && supply_ != nullptr; }
    void CmdDynamicVoltageMarginSet(const Head&, std::int16_t margin);
    void CmdCaptureStart(const Head& head, bool start);
    void CmdChannelPrepareToStop(const Head& head) { CmdCaptureStart(head, false); }
    void CmdApsMotionProcessStart(const Head& head, bool on) { ChannelOf(head).apsMotion = on; }
    void CmdOisMotionProcessStart(const Head& head, bool on) { ChannelOf(head).oisMotion = on; }
    void CmdPflDacFitGet(const Head& head, sLCPflDacGet& fit);
    void CmdEnableAFRingingControlSet(const Head& head, std::uint8_t on);
    void CmdEnableAFRingingControlGet(const Head& head, std::uint8_t& on);
    void CmdRecover(const Head& head);
    void CmdSuspend(const Head& head);
    void CmdFocusPositionSet(const Head& head, std::uint32_t motion, std::uint16_t position);
    void CmdFocusGravityZOverride(const Head& head, bool enable, std::int16_t gravity);

    void LensCtrlStart(unsigned rate);
    void LensCtrlStop();
    void InterruptsRegister(std::size_t ch);
    void InterruptsUnregister(std::size_t ch);
    void FrameInterrupt(std::size_t ch, unsigned status);
    void Tick();
    void DynamicVoltage();
    void FrameDone(Channel& channel, std::span<CBuffer* const> buffers);

    const unsigned firstInterrupt_;
    Channel channels_[ISP_CAMERA_CHANNEL_TOT];
    SEMA signals_[ISP_CAMERA_CHANNEL_TOT * EVENT_TOT + 1]; ///< the last is the control timer's
    CISPTimer* lensCtrlTimer = nullptr;
    unsigned timerRate_ = 0; ///< Hz; 0: it stands
    std::uint32_t ticks_ = 0;

    const lens::SupplyRow* supply_ = nullptr; ///< null: this board's isn't known
    bool supplyOn_ = false;
    float supplyMargin_ = 0.2f; ///< volts
    int supplyCode_ = 0;
};
