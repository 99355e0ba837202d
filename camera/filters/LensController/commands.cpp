// What others ask of the lens controller. Most of it is an operation of the channel's driver.

#include "camera/filters/LensController/CLensControllerEsko.h"

#include "camera/devices/CAutoFocusDevice.h"
#include "camera/devices/CImageSensor.h"
#include "camera/devices/COisDevice.h"
#include "camera/drivers/LensCtrlDrv/LensBench.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/records/channels.h"
#include "camera/records/host/metadata.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/optics_calibration.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>

// Turns a driver's member function into an entry of the table. The parameter types are taken from
// the operation's own signature and Drive is instantiated with exactly those, so a reference
// parameter stays a reference and the driver can write its answer through it.
struct CLensControllerEsko::Commands {
    /// The handler that calls an operation of the driver with the command's values.
    template <auto operation, typename Half, typename... Arguments>
    static constexpr auto handler(int (Half::*)(Arguments...)) {
        return &CLensControllerEsko::Drive<operation, Arguments...>;
    }
    // A const member function has a type of its own that the overload above doesn't match, so the
    // const operations need this one.
    template <auto operation, typename Half, typename... Arguments>
    static constexpr auto handler(int (Half::*)(Arguments...) const) {
        return &CLensControllerEsko::Drive<operation, Arguments...>;
    }
    // The operation is passed twice: as a template value, to be called, and as an argument, to
    // have its types deduced. Half is deduced too, because an operation inherited from a base of
    // the driver has that base in its type.
    template <auto operation>
    static constexpr auto driven = handler<operation>(operation);

    // CmdProcessor indexes it with the opcode and takes a null entry for an unsupported command. A
    // new command therefore needs its row here, or its opcode in the idle list.
    static const camera::Handlers<74> table;
};

using Esko = CLensControllerEsko;

// clang-format off
constinit const camera::Handlers<74> Esko::Commands::table{
    lc_command::ChannelReset.on<&Esko::CmdChannelReset>(),
    lc_command::SetupLensDeviceByChannel.on<&Esko::CmdSetupLensDeviceByChannel>(),
    lc_command::PropertyWrite.on<&Esko::CmdPropertyWrite>(),
    lc_command::PropertyRead.on<&Esko::CmdPropertyRead>(),
    lc_command::OisRunModeSet.on<driven<&CLensCtrlDrv::OisModeSet>>(),
    lc_command::OisRunModeGet.on<driven<&CLensCtrlDrv::OisModeGet>>(),
    lc_command::OisPositionSet.on<driven<&CLensCtrlDrv::OisPositionSet>>(),
    lc_command::OisPositionGet.on<driven<&CLensCtrlDrv::OisPositionGet>>(),
    lc_command::OisActuatorSet.on<driven<&CLensCtrlDrv::OisActuatorSet>>(),
    lc_command::OisActuatorGet.on<driven<&CLensCtrlDrv::OisActuatorGet>>(),
    lc_command::OisBoostModeSet.on<&Esko::CmdOisBoostModeSet>(),
    lc_command::OisBoostModeGet.on<driven<&CLensCtrlDrv::OisBoostModeGet>>(),
    lc_command::OisAFEOn.on<driven<&CLensCtrlDrv::OisAfeBiasOn>>(),
    lc_command::OisTemperatureGet.on<driven<&CLensCtrlDrv::OisTemperatureGet>>(),
    lc_command::OisEndstopGet.on<driven<&CLensCtrlDrv::OisEndstopGet>>(),
    lc_command::OisActivePreviewLimit.on<driven<&CLensCtrlDrv::OisActivePreviewLimitSet>>(),
    lc_command::ApsRunModeSet.on<driven<&CLensCtrlDrv::ApsModeSet>>(),
    lc_command::ApsRunModeGet.on<driven<&CLensCtrlDrv::ApsRequestedModeGet>>(),
    lc_command::ApsRunModeInUseGet.on<driven<&CLensCtrlDrv::ApsModeGet>>(),
    lc_command::ApsPositionSet.on<driven<&CLensCtrlDrv::ApsPositionSet>>(),
    lc_command::ApsPositionGet.on<driven<&CLensCtrlDrv::ApsPositionGet>>(),
    lc_command::ApsActuatorSet.on<driven<&CLensCtrlDrv::ApsActuatorSet>>(),
    lc_command::ApsActuatorGet.on<driven<&CLensCtrlDrv::ApsActuatorGet>>(),
    lc_command::PWMModeSet.on<driven<&CLensCtrlDrv::PWMModeset>>(),
    lc_command::ApsAFEOn.on<driven<&CLensCtrlDrv::ApsAfeBiasOn>>(),
    lc_command::ApsDistanceSet.on<driven<&CLensCtrlDrv::ApsDistanceSet>>(),
    lc_command::ApsDistanceGet.on<driven<&CLensCtrlDrv::ApsDistanceGet>>(),
    lc_command::ApsGetEFL.on<driven<&CLensCtrlDrv::ApsGetEFL>>(),
    lc_command::ApsFocusOffsetOverwrite.on<driven<&CLensCtrlDrv::ApsFocusOffsetOverwrite>>(),
    lc_command::ApsReCalSet.on<driven<&CLensCtrlDrv::ApsReCalSet>>(),
    lc_command::ApsRawOffset.on<driven<&CLensCtrlDrv::ApsRawOffset>>(),
    lc_command::AFSearchLimitsSet.on<driven<&CLensCtrlDrv::AFSearchLimitsSet>>(),
    lc_command::ApsFieldCalibration.on<&Esko::CmdApsFieldCalibration>(),
    lc_command::ApsFieldCalibrationSet.on<driven<&CLensCtrlDrv::ApsFieldCalibrationSet>>(),
    lc_command::APSClampingModeSet.on<driven<&CLensCtrlDrv::APSClampingModeSet>>(),
    lc_command::APSClampingModeGet.on<driven<&CLensCtrlDrv::APSClampingModeGet>>(),
    lc_command::ApsOffsetEstCalibrationSet.on<driven<&CLensCtrlDrv::ApsOffsetCalParamSet>>(),
    lc_command::ApsOffsetEstCalibrationGet.on<driven<&CLensCtrlDrv::ApsOffsetCalParamGet>>(),
    lc_command::ApsStartupCalibrationGet.on<driven<&CLensCtrlDrv::ApsStartupCalStatsGet>>(),
    lc_command::ApsOffsetCorrectionSchemeSet.on<driven<&CLensCtrlDrv::ApsOffsetCorrModeSet>>(),
    lc_command::DynamicVoltageEnable.on<&Esko::CmdDynamicVoltageEnable>(),
    lc_command::DynamicVoltageMarginSet.on<&Esko::CmdDynamicVoltageMarginSet>(),
    lc_command::GldIdentCalibration.on<driven<&CLensCtrlDrv::GldIdentCalibration>>(),
    lc_command::GldIdentCalibrationSet.on<driven<&CLensCtrlDrv::GldIdentCalibrationSet>>(),
    lc_command::AfIdentCalibration.on<driven<&CLensCtrlDrv::AfIdentCalibration>>(),
    lc_command::AfIdentCalibrationSet.on<driven<&CLensCtrlDrv::AfIdentCalibrationSet>>(),
    lc_command::ApsGldIntrCalibration.on<driven<&CLensCtrlDrv::ApsGldIntrCalibration>>(),
    lc_command::ApsGldIntrCalibrationSet.on<driven<&CLensCtrlDrv::ApsGldIntrCalibrationSet>>(),
    lc_command::GldEndStopCalibration.on<driven<&CLensCtrlDrv::GldEndStopCalibration>>(),
    lc_command::GldEndStopCalibrationSet.on<driven<&CLensCtrlDrv::GldEndStopCalibrationSet>>(),
    lc_command::CaptureStart.on<&Esko::CmdCaptureStart>(),
    lc_command::ChannelPrepareToStop.on<&Esko::CmdChannelPrepareToStop>(),
    lc_command::ApsMotionProcessStart.on<&Esko::CmdApsMotionProcessStart>(),
    lc_command::OisMotionProcessStart.on<&Esko::CmdOisMotionProcessStart>(),
    lc_command::MoveToPosition.on<driven<&CLensCtrlDrv::MoveToPosition>>(),
    lc_command::PflDacFitGet.on<&Esko::CmdPflDacFitGet>(),
    lc_command::EnableAFRingingControlSet.on<&Esko::CmdEnableAFRingingControlSet>(),
    lc_command::EnableAFRingingControlGet.on<&Esko::CmdEnableAFRingingControlGet>(),
    lc_command::Recover.on<&Esko::CmdRecover>(),
    lc_command::FocusPositionSet.on<&Esko::CmdFocusPositionSet>(),
    lc_command::Suspend.on<&Esko::CmdSuspend>(),
    lc_command::FocusGravityZOverride.on<&Esko::CmdFocusGravityZOverride>(),
    lc_command::AFTestScriptSet.on<driven<&CLensCtrlDrv::AFTestScriptSet>>(),
    lc_command::OisSafeControllerSelect.on<driven<&CLensCtrlDrv::OisSafeControllerSelect>>(),
};
// clang-format on

int CLensControllerEsko::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                      void* arguments) {
    // These are part of the set, but no generation has anything to do for them.
    constexpr std::size_t idle[] = {4, 5, 7, 8, 9, 56, 70, 71};
    // Has to come before the lookup: an idle opcode without a row would otherwise end in the
    // assertion below.
    if (std::ranges::find(idle, opcode) != std::end(idle)) return 0;
    const auto handler = Commands::table[opcode];
    // Logged ahead of the check, since the condition there doesn't tell which opcode it was.
    if (handler == nullptr)
        PELLUM_ERROR(debugLevel_, "%s: %s: Unsupported command %zu\n", NameGet(), "CmdProcessor",
                     opcode);
    PELLUM_CHECK(ASSERT, handler != nullptr);
    // The handler's outcome isn't part of this function's result. A driver that declines is
    // reported in Drive, where the channel is known.
    handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    return 0;
}

// The bound is the size of the array, not the number of channels the constructor was given. A
// channel that passes may still have no driver, so callers test for null before they use it.
Esko::Channel& CLensControllerEsko::ChannelOf(const Head& head) {
    PELLUM_CHECK_TEXT(ASSERT, "ch < inchannels", head.channel < std::size(channels_));
    return channels_[head.channel];
}

/// A channel without a driver ignores it.
template <auto operation, typename... Arguments>
void CLensControllerEsko::Drive(const Head& head, Arguments... arguments) {
    // Operations return 0 for success, and anything else is refused with the channel's number.
    // With no driver nothing is called, so whatever a getter should have filled keeps the caller's
    // value.
    CLensCtrlDrv* const driver = ChannelOf(head).driver.get();
    if (driver != nullptr && (driver->*operation)(arguments...) != 0)
        CAMERA_REFUSE("%s: ch %zu: the lens's driver can't do that", NameGet(), head.channel);
}

// Restarts the driver alone. The streaming flag, the control timer and the frame interrupts stay
// as they are, so a capturing channel goes on capturing.
void CLensControllerEsko::CmdChannelReset(const Head& head) {
    CLensCtrlDrv* const driver = ChannelOf(head).driver.get();
    if (driver == nullptr) return;
    driver->Stop();
    driver->Start(false);
    PELLUM_MESSAGE(debugLevel_, "%s: %s: Reset unsupported!\n", NameGet(), "CmdChannelReset");
}

// Makes the channel's drivers anew. With a context the capture filter steers the focus and the
// channel gets no focus driver; without one it gets its own, which works on top of the lens
// driver.
void CLensControllerEsko::CmdSetupLensDeviceByChannel(const Head& head, CAutoFocusDevice* focus,
                                                      COisDevice* stabiliser, CImageSensor* sensor,
                                                      void* context) {
    constexpr std::uint32_t timer_rate = 1000;
    Channel& channel = ChannelOf(head);
    const std::size_t ch = head.channel;
    ChannelRelease(ch); // a host may take a camera apart and set it up again
    char name[24];
    std::snprintf(name, sizeof(name), "LensDrv%zu", ch);
    // Each channel owns EVENT_TOT = 5 consecutive semaphores. For channel 1, measured is 1 * 5 + 0
    // = 5 and modeSwitched is 1 * 5 + 3 = 8, so neighbouring channels don't share any.
    channel.driver = pellum::make<CLensCtrlDrv>(
        "pCtrlDrvArray", name, this, focus, stabiliser, sensor, context,
        CLensCtrlDrv::Semaphores{Signal(ch, measured), Signal(ch, modeSwitched)},
        static_cast<std::uint32_t>(ch), timer_rate, nullptr);
    // The new driver has learned nothing yet, so NVMDataExchange may give it another calibration
    // until its first capture.
    channel.hasCaptured = false;
    // The host may have switched sections while there was no driver to tell. The channel has kept
    // them, and the new driver gets the whole set here.
    SectionsFollow(channel);
    if (context != nullptr) return;
    std::snprintf(name, sizeof(name), "LensAfDrv%zu", ch);
    // It is handed the plain pointer of the lens driver, which must therefore exist first and
    // outlive it. Channel declares afDriver after driver, so destruction takes the focus driver
    // first.
    channel.afDriver =
        pellum::make<CLensCtrlAfDrv>("pAfDrvArray", name, this, static_cast<std::uint32_t>(ch),
                                     channel.driver.get(), Signal(ch, delayed));
}

// Starts or stops a channel's part in the control loop. Starting goes from the drivers to the
// timer and the interrupts; stopping takes the interrupts and the timer away before it stops a
// driver.
void CLensControllerEsko::CmdCaptureStart(const Head& head, bool start) {
    Channel& channel = ChannelOf(head);
    // Repeating the present state does nothing. A ChannelPrepareToStop followed by CaptureStart
    // with false thus takes the channel down once.
    if (channel.driver == nullptr || channel.streaming == start) return;
    const std::size_t ch = head.channel;
    const auto failed = [&](const char* line) {
        PELLUM_ERROR(debugLevel_, line, NameGet(), "CmdCaptureStart");
    };
    // Changed before the rest, so that what is called below, Captures among it, already meets the
    // new state.
    channel.streaming = start;
    if (start) {
        channel.hasCaptured = true;
        // A sleep ends it in the driver while the supply can't be told.
        eLCOpticalImageStabilizationBoostMode boost{};
        channel.driver->OisBoostModeGet(boost);
        // The flag holds what the supply was last told. If it is set while the driver answers 0,
        // setting mode 0 clears the flag and switches the output back, so both agree before the
        // driver starts.
        if (channel.boosted && boost == 0) CmdOisBoostModeSet(head, {});
        // The lens driver goes first because the focus driver works through it. A focus driver
        // that fails to start is logged and the capture continues.
        channel.driver->Start(false);
        if (channel.afDriver && channel.afDriver->Start() != 0)
            failed("%s: %s: AF driver start failed\n");
        // The same 1000 Hz that the driver was given as its timer rate at setup; the two have to
        // be changed together.
        LensCtrlStart(1000);
        InterruptsRegister(ch);
        return;
    }
    // No frame of this channel should reach drivers that are being stopped, so its interrupts go
    // first.
    InterruptsUnregister(ch);
    // The timer serves all channels, so it keeps running while another one still captures.
    if (!Captures()) LensCtrlStop();
    // Where there is a focus driver the stop goes through it, and the lens driver isn't stopped
    // from here.
    if (channel.afDriver == nullptr)
        channel.driver->Stop();
    else if (channel.afDriver->Stop() != 0)
        failed("%s: %s: AF driver stop failed\n");
    // Given back last, once the driver has been told to stop, so that an idle channel doesn't keep
    // a buffer from its owner.
    channel.focusFrame.Release();
}

// The boost has two halves, the driver's mode and the supply's output, and this keeps them
// together. Setting the mode in the driver alone would leave the boosted flag wrong for the next
// CmdCaptureStart.
void CLensControllerEsko::CmdOisBoostModeSet(const Head& head,
                                             eLCOpticalImageStabilizationBoostMode mode) {
    Drive<&CLensCtrlDrv::OisBoostModeSet>(head, mode);
    ChannelOf(head).boosted = mode != 0;
    // A board may have no power supply object; then the driver's mode and the flag change and no
    // output is switched.
    if (CPowerSupply* const supply = CPowerSupply::Instance())
        supply->MiscOutputSet(POWER_OUTPUT_BOOST, 0.0f, static_cast<int>(mode), SIZE_MAX);
}

/// The second rear camera's lens feels the magnets of the first one's stabiliser.
void CLensControllerEsko::CmdApsFieldCalibration(const Head& head, sLCApsFieldCalibration& result) {
    const Channel& channel = ChannelOf(head);
    if (channel.driver == nullptr) return;
    // Lives to the end of the function, so it spans both the reading of the neighbour's position
    // and the calibration.
    const RearCameraPower power;
    const bool second = head.channel == TELE_CAM_CH;
    if (second) {
        // The neighbour counts when it has a driver and a stabiliser. Otherwise its position is
        // given as zero and no offset between the two lenses is set.
        CLensCtrlDrv* const neighbour = channels_[0].driver.get();
        const bool moves = neighbour != nullptr && neighbour->Stabiliser() != nullptr;
        channel.driver->AdjacentLensPositionSet(moves ? neighbour->GetLensPosition()
                                                      : sLCOISPosition{});
        if (moves)
            channel.driver->Focus()->ApsOisInterOffsetSet(
                neighbour->Focus()->ApsOisInterOffsetGet());
    }
    // The reference type is spelled out because deduction would choose a plain value: the driver
    // would then fill Drive's copy and the result would be lost.
    Drive<&CLensCtrlDrv::ApsFieldCalibration, sLCApsFieldCalibration&>(head, result);
    // The offset holds for this calibration alone, so it is taken out again before the lens is
    // used normally.
    if (second) channel.driver->Focus()->ApsOisInterOffsetSet(0);
}

// The margin comes as a signed fixed-point number with 256 to the volt: 64 gives 0.25 V and -128
// gives -0.5 V.
void CLensControllerEsko::CmdDynamicVoltageMarginSet(const Head&, std::int16_t margin) {
    supplyMargin_ = static_cast<float>(margin) / 256;
}

// Without a driver or a sensor the caller's record is left untouched.
void CLensControllerEsko::CmdPflDacFitGet(const Head& head, sLCPflDacGet& fit) {
    const Channel& channel = ChannelOf(head);
    if (channel.driver == nullptr || channel.driver->Sensor() == nullptr) return;
    float values[3] = {};
    channel.driver->Sensor()->PFLToDacGet(&values[0], &values[1], &values[2]);
    // The three floats are copied over the record as they lie in memory, so it must have their
    // size and order. The assertion catches a change of size, not one of order.
    static_assert(sizeof(values) == sizeof(fit));
    std::memcpy(&fit, values, sizeof(fit));
}

// The missing driver is logged here because Drive passes over it in silence.
void CLensControllerEsko::CmdEnableAFRingingControlSet(const Head& head, std::uint8_t on) {
    if (ChannelOf(head).driver == nullptr)
        CLogger::Print("LC_CMD_AF_RINGING_CONTROL_SET pCtrlDrvArray = null\n");
    Drive<&CLensCtrlDrv::EnableAFRingingControlSet>(head, on);
}
void CLensControllerEsko::CmdEnableAFRingingControlGet(const Head& head, std::uint8_t& on) {
    if (ChannelOf(head).driver == nullptr)
        CLogger::Print("LC_CMD_AF_RINGING_CONTROL_GET pCtrlDrvArray = null\n");
    // Here too the reference must be named, or the answer would stay in a copy. With no driver the
    // caller's value remains.
    Drive<&CLensCtrlDrv::EnableAFRingingControlGet, std::uint8_t&>(head, on);
}

// Outside safe mode the command has no effect, so a host may send it without asking first.
void CLensControllerEsko::CmdRecover(const Head& head) {
    CLensCtrlDrv* const driver = ChannelOf(head).driver.get();
    if (driver != nullptr && driver->InSafeMode()) driver->RecoverFromSafeMode();
}

// Leaves the channel's streaming flag alone, so capture still has to be ended with its own
// command.
void CLensControllerEsko::CmdSuspend(const Head& head) {
    if (CLensCtrlDrv* const driver = ChannelOf(head).driver.get()) driver->Suspend();
}

// Where the capture filter steers, these two are for it alone.
void CLensControllerEsko::CmdFocusPositionSet(const Head& head, std::uint32_t motion,
                                              std::uint16_t position) {
    // A channel without a focus driver drops the position, and the host isn't told.
    if (CLensCtrlAfDrv* const focus = ChannelOf(head).afDriver.get())
        focus->FocusPositionSet(motion, position);
}
void CLensControllerEsko::CmdFocusGravityZOverride(const Head& head, bool enable,
                                                   std::int16_t gravity) {
    if (CLensCtrlAfDrv* const focus = ChannelOf(head).afDriver.get())
        focus->FocusGravityZOverride(enable, gravity);
}

// The choice is stored in the channel first and then passed on, so it also holds for a driver that
// is set up later. Sections beyond the known ones are ignored, while a bad channel fails the
// check.
void CLensControllerEsko::HostMetaDataEnable(std::size_t ch, std::uint32_t section, bool enable) {
    PELLUM_CHECK(PRE, ch < std::size(channels_), return );
    if (section >= CISP_META_DATA_TOT) return;
    channels_[ch].sections[section] = enable;
    SectionsFollow(channels_[ch]);
}

// Passes on the whole set each time, so the driver can't drift from what the channel stores. Call
// it after any change of the sections and after making a driver.
void CLensControllerEsko::SectionsFollow(const Channel& channel) {
    CLensCtrlDrv* const driver = channel.driver.get();
    if (driver == nullptr) return;
    const auto& on = channel.sections;
    driver->EnableOisMetaData(on[CISP_META_DATA_OIS]);
    driver->EnableApsMetaData(on[CISP_META_DATA_APS]);
    driver->EnableApsReducedMetaData(on[CISP_META_DATA_APS_REDUCED]);
    // Three sections share one switch in the driver. If the host turns the APS statistics off
    // while those of the OIS are still on, gathering continues.
    driver->EnableStatsMetaData(on[CISP_META_DATA_MOTION_STATS] || on[CISP_META_DATA_APS_STATS] ||
                                on[CISP_META_DATA_OIS_STATS]);
}

// Lends the first camera the second one's extrinsic calibration when its own sensor has none. Both
// channels must already have drivers with sensors, otherwise nothing happens.
void CLensControllerEsko::NVMDataExchange() {
    constexpr const char* name = "NVMDataExchange";
    const CLensCtrlDrv *const wide = channels_[0].driver.get(), *const tele =
                                                                    channels_[1].driver.get();
    if (wide == nullptr || tele == nullptr || wide->Sensor() == nullptr ||
        tele->Sensor() == nullptr)
        return;
    // The records are allocated rather than put on the stack, and if memory is short the exchange
    // is skipped without a message.
    const auto pair = pellum::try_make<sExtBaseCalData>();
    const auto aps = pellum::try_make<sApsCalData>();
    if (pair == nullptr || aps == nullptr) return;
    // A result of 0 means a valid record. The wide sensor's own has precedence, so the tele sensor
    // is asked only when this fails, and the same buffer then takes its data.
    if (wide->Sensor()->ExtBaseCalDataGet(pair.get()) == 0) {
        CLogger::Print("%s: Valid WIDE Extrinsic Cal data, void exchange\n", name);
    } else if (tele->Sensor()->ExtBaseCalDataGet(pair.get()) == 0) {
        wide->Sensor()->ExtBaseCalDataSet(pair.get());
        // A lens in use would lose what it has learned of its sensors, and jump. Its next session
        // begins with the sensor's record.
        if (!channels_[0].hasCaptured && wide->Sensor()->ApsCalDataGet(aps.get()) == 0)
            wide->Focus()->APSCalibrationDataSet(aps.get());
    } else {
        CLogger::Print("%s: Blank TELE Extrinsic Cal data, exchange failed\n", name);
    }
}
