#pragma once
// The stabiliser of one channel: holds the lens against the shake of the hand, a thousand times a
// second, with the same measurement as the focus.
//
// Its loop is still to come. Until then a measurement only serves the focus, and what the host asks
// of the stabiliser is answered -1.

#include "camera/drivers/LensCtrlDrv/CLensCtrlApsDrv.h"
#include "pellum/port/port.h"

/// A place of the lens across its axis, in micrometres with 8 fraction bits.
struct sLCOISPosition {
    std::int32_t x, y;
};

class CLensCtrlOisDrv : public CLensCtrlApsDrv {
  public:
    static constexpr eLCOpticalImageStabilizationMode modeOff{4};

    /// `modeSwitch` is signalled when a temporary mode has run its course.
    CLensCtrlOisDrv(const char* name, CObject* parent, CAutoFocusDevice* af, COisDevice* ois,
                    CImageSensor* sensor, std::uint32_t channel, SEMA modeSwitch)
        : CLensCtrlApsDrv(name, parent, af, ois, sensor, channel), oisModeSwitchSema(modeSwitch) {}

    // --- with the lens and its capture ---
    void OisInit(); ///< once, after the construction
    void OisInitParameter() {}
    void OisStart() {}
    void OisStop() {}

    // --- samples ---
    /// Of both loops, from one measurement.
    int I2CEventApsOis() { return I2CEventApsOnly(); }
    void OisInnerLoopCheckSettle() {} ///< at each tick
    void OisMotionDataProcess(const sMotionDataMeta*) {}

    // --- modes ---
    int OisModeSet(eLCOpticalImageStabilizationMode) { return missing; }
    int OisModeGet(eLCOpticalImageStabilizationMode&) { return missing; }
    void OisModeSwitchEnter(std::uint32_t /*mode*/) {}
    void OisModeSwitchExit() {}
    void OisModeSwitchDone() { oisModeSwitchBusy = false; }

    // --- the host's commands: 0, or -1 where the lens has no such thing ---
    int OisPositionSet(std::int32_t, std::int32_t) { return missing; }
    int OisPositionGet(sLCOisPosition&) { return missing; }
    int OisActuatorSet(std::int16_t, std::int16_t) { return missing; }
    int OisActuatorGet(sLCOisActuator&) { return missing; }
    int OisBoostModeSet(eLCOpticalImageStabilizationBoostMode) { return missing; }
    int OisBoostModeGet(eLCOpticalImageStabilizationBoostMode&) { return missing; }
    int OisAfeBiasOn(bool) { return missing; }
    int OisTemperatureGet(std::uint16_t&) { return missing; }
    int OisEndstopGet(sLCOisEndstop&) { return missing; }
    int OisActivePreviewLimitSet(std::int32_t) { return missing; }

    // --- the host's switches ---
    void OisOutputDisturbanceSet(std::int32_t /*x*/, std::int32_t /*y*/) {}
    void OisInputDisturbanceSet(std::int32_t /*x*/, std::int32_t /*y*/) {}
    void OisSettlingRequestSet(bool) {}
    void OisVerboseFlag(bool) {}
    void OisSetFFWOverride(bool) {}
    void OisInnerLoopSet(bool) {}
    void OisSelectController(std::uint32_t) {}
    void SetPowerRegOffset(std::uint32_t offset) { powerRegOffset = offset; }

    /// Where the stabiliser holds the lens, measured now, with the chip at rest before and after.
    sLCOISPosition GetLensPosition();

  protected:
    static constexpr int missing = -1;

    // --- what a frame's metadata asks ---
    void OisStatsFill(sCIspMetaDataSharedOisStats&) const {}
    void OisWordsFill(sCIspMetaDataSharedInput&) const {}
    void OisFrameStart() {} ///< what the host's frame says of the samples counts from here on
    /// Says that a change of modes isn't over.
    void OisUpdateGaldrinStatus(std::uint32_t& status) const {
        if (oisModeSwitchBusy) status |= 0x10;
    }
    void OisBandwidthsFill(std::int32_t (&)[3]) const {} ///< 8 fraction bits
    /// Feed-forward and rate, as the motion's records choose them.
    void OisMotionSettingsFollow(const sMotionDataMeta&) {}

    ReadState oisReadState = ReadState::none;
    std::uint16_t oisReadMissCount = 0;
    eLCOpticalImageStabilizationMode oisMode = modeOff;
    std::int16_t oisDrive1 = 0, oisDrive2 = 0; ///< codes

    std::uint64_t lastMotionDataTime = 0; ///< 0: none yet
    std::uint32_t powerRegOffset = 0xFFFFFFFF;
    bool tsdForce = false, tsdReport = false; ///< a thermal shutdown: pretend one; tell the host
    bool oisSafeMode = false, apsBackupMode = false;
    bool esdRecoveryMode = false, dynamicElectrostaticBuffer = false;
    bool oisModeSwitchArmed = false, oisModeSwitchRequested = false, oisModeSwitchBusy = false;

    /// Each sample of the stabiliser goes here while the host wants them.
    sCIspMetaDataSharedOis* pOisMetaLog = nullptr;
    bool oisMetaEnable = false;
    /// The words of the frame that is under way: the motion's and the stabiliser's status.
    sCIspMetaDataSharedInput internalMeta = {};

    const SEMA oisModeSwitchSema;
};
