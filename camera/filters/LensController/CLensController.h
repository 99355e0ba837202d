/*
 * Turns what other tasks want from the lenses into numbered commands, so that callers need not
 * touch the lens drivers themselves. An entry in lc_command ties a number to a list of argument
 * types, and a wrapper on CLensController puts the channel in front and passes its arguments on in
 * that same order. A result comes back through a pointer the caller gives, where the command has
 * an Answer; the int is what sending the command returned. A few calls do not fit this pattern:
 * the two metadata hooks are plain virtual functions, and TearDown goes to the base class.
 */
#pragma once
// What other tasks ask of the filter that moves and steadies the lenses of all channels.

#include "camera/bases/command.h"
#include "camera/records/lens/control.h"
#include "pellum/filters/CMultiFilter.h"

// Only pointers to these devices travel through this header, so declaring them is enough. Code
// that uses a device has to include that device's own header.
class CAutoFocusDevice;
class CImageSensor;
class COisDevice;

// Input pins are counted within a channel: the implementation compares these values with `pin %
// in_.pins`. If a channel has four pins, pin 7 gives 3 and so means LC_INPUT_AF_CONTROL. The value
// 2 has no name here, and BufferProcessor just releases whatever arrives on it.
enum eLCInput : std::uint32_t {
    LC_INPUT_FRAME_DONE,
    LC_INPUT_MOTION,
    LC_INPUT_AF_CONTROL = 3,
};

namespace lc_command {

using camera::Answer;
// Fixes the head of the command as a ChannelHead, so the lists below name just what follows the
// channel.
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

// The number in braces is what tells one command from another, so sender and handler must agree on
// it and a new command needs a free one. Not taken in this list are 4 to 9, 56, 57, 70 and 71.
// This command has no wrapper in the class below.
inline constexpr Command<> ChannelReset{0};
// The last argument is a bare void*, so the compiler cannot check it: the caller has to pass the
// very type that the handler casts it back to.
inline constexpr Command<CAutoFocusDevice*, COisDevice*, CImageSensor*, void*>
    SetupLensDeviceByChannel{1};
inline constexpr Command<std::uint32_t, std::uint32_t> PropertyWrite{2};
// Answer<T> marks a result instead of an input, and the wrapper takes a T* in that place. Here the
// id goes in as a value and the property comes back through the pointer.
inline constexpr Command<std::uint32_t, Answer<std::uint32_t>> PropertyRead{3};
inline constexpr Command<eLCOpticalImageStabilizationMode> OisRunModeSet{10};
inline constexpr Command<Answer<eLCOpticalImageStabilizationMode>> OisRunModeGet{11};
inline constexpr Command<std::int32_t, std::int32_t> OisPositionSet{12};
inline constexpr Command<Answer<sLCOisPosition>> OisPositionGet{13};
inline constexpr Command<std::int16_t, std::int16_t> OisActuatorSet{14};
inline constexpr Command<Answer<sLCOisActuator>> OisActuatorGet{15};
inline constexpr Command<eLCOpticalImageStabilizationBoostMode> OisBoostModeSet{16};
inline constexpr Command<Answer<eLCOpticalImageStabilizationBoostMode>> OisBoostModeGet{17};
inline constexpr Command<bool> OisAFEOn{18};
inline constexpr Command<Answer<std::uint16_t>> OisTemperatureGet{19};
inline constexpr Command<Answer<sLCOisEndstop>> OisEndstopGet{20};
inline constexpr Command<std::int32_t> OisActivePreviewLimit{21};
inline constexpr Command<eLCAbsolutePositionSystemMode> ApsRunModeSet{22};
inline constexpr Command<Answer<eLCAbsolutePositionSystemMode>> ApsRunModeGet{23};
inline constexpr Command<Answer<eLCAbsolutePositionSystemMode>> ApsRunModeInUseGet{24};
inline constexpr Command<std::int32_t> ApsPositionSet{25};
inline constexpr Command<Answer<sLCApsPosition>> ApsPositionGet{26};
inline constexpr Command<std::int16_t> ApsActuatorSet{27};
inline constexpr Command<Answer<std::int16_t>> ApsActuatorGet{28};
inline constexpr Command<std::int8_t, std::int8_t> PWMModeSet{29};
inline constexpr Command<bool> ApsAFEOn{30};
inline constexpr Command<std::int32_t> ApsDistanceSet{31};
inline constexpr Command<Answer<sLCApsDistance>> ApsDistanceGet{32};
inline constexpr Command<Answer<std::uint32_t>> ApsGetEFL{33};
inline constexpr Command<std::int32_t, bool> ApsFocusOffsetOverwrite{34};
inline constexpr Command<const void*, std::uint64_t> ApsReCalSet{35};
// The first five values are 16 bits wide and the last two 32. Two values of the same width that
// are swapped still compile, so the order has to be kept by hand in the wrapper and in the
// handler.
inline constexpr Command<std::int16_t, std::int16_t, std::int16_t, std::int16_t, std::int16_t,
                         std::int32_t, std::int32_t>
    ApsRawOffset{36};
inline constexpr Command<std::uint32_t, std::uint32_t> AFSearchLimitsSet{37};
inline constexpr Command<Answer<sLCApsFieldCalibration>> ApsFieldCalibration{38};
inline constexpr Command<sLCApsFieldCalibration> ApsFieldCalibrationSet{39};
inline constexpr Command<eLCAPSClampingMode> APSClampingModeSet{40};
inline constexpr Command<Answer<eLCAPSClampingMode>> APSClampingModeGet{41};
inline constexpr Command<sLCApsOffsetEstCal> ApsOffsetEstCalibrationSet{42};
inline constexpr Command<Answer<sLCApsOffsetEstCal>> ApsOffsetEstCalibrationGet{43};
inline constexpr Command<Answer<sLCApsStartupCalStats>> ApsStartupCalibrationGet{44};
inline constexpr Command<eLCAPSOffsetCorrScheme> ApsOffsetCorrectionSchemeSet{45};
inline constexpr Command<bool> DynamicVoltageEnable{46};
inline constexpr Command<std::int16_t> DynamicVoltageMarginSet{47};
inline constexpr Command<Answer<sLCGldIdentCalibration>> GldIdentCalibration{48};
inline constexpr Command<sLCGldIdentCalibration> GldIdentCalibrationSet{49};
inline constexpr Command<Answer<sLCAfIdentCalibration>> AfIdentCalibration{50};
inline constexpr Command<sLCAfIdentCalibration> AfIdentCalibrationSet{51};
inline constexpr Command<Answer<sLCApsGldIntrCalibration>> ApsGldIntrCalibration{52};
inline constexpr Command<sLCApsGldIntrCalibration> ApsGldIntrCalibrationSet{53};
inline constexpr Command<Answer<sLCGldEndStopCalibration>> GldEndStopCalibration{54};
inline constexpr Command<sLCGldEndStopCalibration> GldEndStopCalibrationSet{55};
inline constexpr Command<bool> CaptureStart{58};
inline constexpr Command<> ChannelPrepareToStop{59};
inline constexpr Command<bool> ApsMotionProcessStart{60};
inline constexpr Command<bool> OisMotionProcessStart{61};
// Position, fraction, and a flag that says whether the caller gave a fraction at all. The flag is
// needed because a fraction of 0 is a valid value too.
inline constexpr Command<std::uint16_t, std::uint16_t, bool> MoveToPosition{62};
inline constexpr Command<Answer<sLCPflDacGet>> PflDacFitGet{63};
inline constexpr Command<std::uint8_t> EnableAFRingingControlSet{64};
inline constexpr Command<Answer<std::uint8_t>> EnableAFRingingControlGet{65};
inline constexpr Command<> Recover{66};
inline constexpr Command<std::uint32_t, std::uint16_t> FocusPositionSet{67};
inline constexpr Command<> Suspend{68};
inline constexpr Command<bool, std::int16_t> FocusGravityZOverride{69};
// Holds the address and the size of the text, not the text itself, so the caller's memory must
// stay readable until the handler has used it.
inline constexpr Command<const void*, std::uint64_t, bool> AFTestScriptSet{72};
inline constexpr Command<> OisSafeControllerSelect{73};

} // namespace lc_command

// Has no fields of its own and checks nothing: a channel, a range or a pointer goes on just as the
// caller gave it, so a check belongs in the handler. The derived filter holds the drivers and
// carries out the commands, as CLensControllerEsko does.
class CLensController : public CMultiFilter {
  public:
    // Gives the channel count to the base class twice and fixes the other numbers here, so a
    // derived filter chooses the count and nothing else about the shape. The derived class has to
    // check the count against its own tables.
    CLensController(const char* name, CObject* parent, int priority, std::size_t channels)
        : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 4, 0, 0) {}

    /// With a `focusController`, that steers the focus; without one the filter does.
    int SetupLensDeviceByChannel(std::size_t channel, CAutoFocusDevice* focus,
                                 COisDevice* stabiliser, CImageSensor* sensor,
                                 void* focusController) {
        return lc_command::SetupLensDeviceByChannel.send(*this, {channel, true}, focus, stabiliser,
                                                         sensor, focusController);
    }
    // One command serves both ends of a capture: true starts it and false ends it. Releasing a
    // channel in CLensControllerEsko uses the same handler with false.
    int CaptureStart(std::size_t channel, bool start) {
        return lc_command::CaptureStart.send(*this, {channel, true}, start);
    }
    int ChannelPrepareToStop(std::size_t channel) {
        return lc_command::ChannelPrepareToStop.send(*this, {channel, true});
    }
    // Separate from OisMotionProcessStart, so that either loop can be switched without the other.
    // The implementation likewise keeps two flags for a channel and hands both to the driver with
    // the motion data.
    int ApsMotionProcessStart(std::size_t channel, bool start) {
        return lc_command::ApsMotionProcessStart.send(*this, {channel, true}, start);
    }
    int OisMotionProcessStart(std::size_t channel, bool start) {
        return lc_command::OisMotionProcessStart.send(*this, {channel, true}, start);
    }
    int Recover(std::size_t channel) { return lc_command::Recover.send(*this, {channel, true}); }
    int Suspend(std::size_t channel) { return lc_command::Suspend.send(*this, {channel, true}); }
    // None of these waits.
    /// For a lens that swings as if it had lost its gel.
    int OisSafeControllerSelect(std::size_t channel) {
        // Built and handed to Cmd with 0 in place of `send`, which is what keeps the caller from
        // waiting. A command sent this way must not have an Answer, since the caller may have gone
        // on before a result could be written.
        sCIOObjectCmd cmd = lc_command::OisSafeControllerSelect.build(*this, {channel, true});
        return Cmd(&cmd, 0);
    }
    // Sends a fraction of 0 with the flag false. That is not the same command as calling the other
    // overload with a fraction of 0, which sends the flag as true.
    int MoveToPosition(std::size_t channel, std::uint16_t position) {
        return Move(channel, position, 0, false);
    }
    int MoveToPosition(std::size_t channel, std::uint16_t position, std::uint16_t fraction) {
        return Move(channel, position, fraction, true);
    }

    // --- what the host asks of the loops ---
    int PropertyWrite(std::size_t channel, std::uint32_t id, std::uint32_t value) {
        return lc_command::PropertyWrite.send(*this, {channel, true}, id, value);
    }
    // The property lands in `value`, while the returned int speaks of the command. Look at the int
    // before using what the pointer holds. The same goes for the other calls here that take a
    // result pointer.
    int PropertyRead(std::size_t channel, std::uint32_t id, std::uint32_t* value) {
        return lc_command::PropertyRead.send(*this, {channel, true}, id, value);
    }
    int OisRunModeSet(std::size_t channel, eLCOpticalImageStabilizationMode mode) {
        return lc_command::OisRunModeSet.send(*this, {channel, true}, mode);
    }
    int OisRunModeGet(std::size_t channel, eLCOpticalImageStabilizationMode* mode) {
        return lc_command::OisRunModeGet.send(*this, {channel, true}, mode);
    }
    // The target goes in as two plain numbers, whereas OisPositionGet fills a record, so what was
    // read cannot be passed straight back.
    int OisPositionSet(std::size_t channel, std::int32_t x, std::int32_t y) {
        return lc_command::OisPositionSet.send(*this, {channel, true}, x, y);
    }
    int OisPositionGet(std::size_t channel, sLCOisPosition* position) {
        return lc_command::OisPositionGet.send(*this, {channel, true}, position);
    }
    int OisActuatorSet(std::size_t channel, std::int16_t a, std::int16_t b) {
        return lc_command::OisActuatorSet.send(*this, {channel, true}, a, b);
    }
    int OisActuatorGet(std::size_t channel, sLCOisActuator* drive) {
        return lc_command::OisActuatorGet.send(*this, {channel, true}, drive);
    }
    int OisBoostModeSet(std::size_t channel, eLCOpticalImageStabilizationBoostMode mode) {
        return lc_command::OisBoostModeSet.send(*this, {channel, true}, mode);
    }
    int OisBoostModeGet(std::size_t channel, eLCOpticalImageStabilizationBoostMode* mode) {
        return lc_command::OisBoostModeGet.send(*this, {channel, true}, mode);
    }
    int OisAFEOn(std::size_t channel, bool on) {
        return lc_command::OisAFEOn.send(*this, {channel, true}, on);
    }
    int OisTemperatureGet(std::size_t channel, std::uint16_t* temperature) {
        return lc_command::OisTemperatureGet.send(*this, {channel, true}, temperature);
    }
    int OisEndstopGet(std::size_t channel, sLCOisEndstop* endstop) {
        return lc_command::OisEndstopGet.send(*this, {channel, true}, endstop);
    }
    int OisActivePreviewLimit(std::size_t channel, std::int32_t limit) {
        return lc_command::OisActivePreviewLimit.send(*this, {channel, true}, limit);
    }
    int ApsRunModeSet(std::size_t channel, eLCAbsolutePositionSystemMode mode) {
        return lc_command::ApsRunModeSet.send(*this, {channel, true}, mode);
    }
    int ApsRunModeGet(std::size_t channel, eLCAbsolutePositionSystemMode* mode) {
        return lc_command::ApsRunModeGet.send(*this, {channel, true}, mode);
    }
    // Has the same answer type as ApsRunModeGet but a number of its own, 24 instead of 23. Mixing
    // up the two compiles without complaint.
    int ApsRunModeInUseGet(std::size_t channel, eLCAbsolutePositionSystemMode* mode) {
        return lc_command::ApsRunModeInUseGet.send(*this, {channel, true}, mode);
    }
    int ApsPositionSet(std::size_t channel, std::int32_t position) {
        return lc_command::ApsPositionSet.send(*this, {channel, true}, position);
    }
    int ApsPositionGet(std::size_t channel, sLCApsPosition* position) {
        return lc_command::ApsPositionGet.send(*this, {channel, true}, position);
    }
    int ApsActuatorSet(std::size_t channel, std::int16_t drive) {
        return lc_command::ApsActuatorSet.send(*this, {channel, true}, drive);
    }
    int ApsActuatorGet(std::size_t channel, std::int16_t* drive) {
        return lc_command::ApsActuatorGet.send(*this, {channel, true}, drive);
    }
    // Both values are signed 8-bit numbers, so a wider one from the caller is cut to -128 to 127
    // before the command is built.
    int PWMModeSet(std::size_t channel, std::int8_t first, std::int8_t second) {
        return lc_command::PWMModeSet.send(*this, {channel, true}, first, second);
    }
    int ApsAFEOn(std::size_t channel, bool on) {
        return lc_command::ApsAFEOn.send(*this, {channel, true}, on);
    }
    int ApsDistanceSet(std::size_t channel, std::int32_t distance) {
        return lc_command::ApsDistanceSet.send(*this, {channel, true}, distance);
    }
    int ApsDistanceGet(std::size_t channel, sLCApsDistance* distance) {
        return lc_command::ApsDistanceGet.send(*this, {channel, true}, distance);
    }
    int ApsGetEFL(std::size_t channel, std::uint32_t* length) {
        return lc_command::ApsGetEFL.send(*this, {channel, true}, length);
    }
    int ApsFocusOffsetOverwrite(std::size_t channel, std::int32_t offset, bool flag) {
        return lc_command::ApsFocusOffsetOverwrite.send(*this, {channel, true}, offset, flag);
    }
    // `data` travels as an address with its size in the command. The bytes have to stay valid
    // until the handler has read them.
    int ApsReCalSet(std::size_t channel, const void* data, std::uint64_t size) {
        return lc_command::ApsReCalSet.send(*this, {channel, true}, data, size);
    }
    int ApsRawOffset(std::size_t channel, std::int16_t a, std::int16_t b, std::int16_t c,
                     std::int16_t d, std::int16_t e, std::int32_t f, std::int32_t g) {
        return lc_command::ApsRawOffset.send(*this, {channel, true}, a, b, c, d, e, f, g);
    }
    // Both limits have the same type and go on in the order lower, upper. Nothing on this side
    // compares them.
    int AFSearchLimitsSet(std::size_t channel, std::uint32_t lower, std::uint32_t upper) {
        return lc_command::AFSearchLimitsSet.send(*this, {channel, true}, lower, upper);
    }
    // Reads the calibration although its name has no Get; ApsFieldCalibrationSet writes it. The
    // Gld and Af calibrations below are named the same way. Each such pair shares one record type,
    // so a record that was read can be given back as it is.
    int ApsFieldCalibration(std::size_t channel, sLCApsFieldCalibration* result) {
        return lc_command::ApsFieldCalibration.send(*this, {channel, true}, result);
    }
    int ApsFieldCalibrationSet(std::size_t channel, const sLCApsFieldCalibration& calibration) {
        return lc_command::ApsFieldCalibrationSet.send(*this, {channel, true}, calibration);
    }
    int APSClampingModeSet(std::size_t channel, eLCAPSClampingMode mode) {
        return lc_command::APSClampingModeSet.send(*this, {channel, true}, mode);
    }
    int APSClampingModeGet(std::size_t channel, eLCAPSClampingMode* mode) {
        return lc_command::APSClampingModeGet.send(*this, {channel, true}, mode);
    }
    int ApsOffsetEstCalibrationSet(std::size_t channel, const sLCApsOffsetEstCal& calibration) {
        return lc_command::ApsOffsetEstCalibrationSet.send(*this, {channel, true}, calibration);
    }
    int ApsOffsetEstCalibrationGet(std::size_t channel, sLCApsOffsetEstCal* result) {
        return lc_command::ApsOffsetEstCalibrationGet.send(*this, {channel, true}, result);
    }
    int ApsStartupCalibrationGet(std::size_t channel, sLCApsStartupCalStats* result) {
        return lc_command::ApsStartupCalibrationGet.send(*this, {channel, true}, result);
    }
    int ApsOffsetCorrectionSchemeSet(std::size_t channel, eLCAPSOffsetCorrScheme scheme) {
        return lc_command::ApsOffsetCorrectionSchemeSet.send(*this, {channel, true}, scheme);
    }
    // Takes no channel because the supply is shared: the implementation keeps one switch, one
    // margin and one last code for all modules. The head still needs a channel, so 0 is sent.
    int DynamicVoltageEnable(bool on) {
        return lc_command::DynamicVoltageEnable.send(*this, {0, true}, on);
    }
    // The margin goes into the calculation of the supply code, which runs on every fifth timer
    // tick, so a new value shows at the next such tick and not at once.
    int DynamicVoltageMarginSet(std::int16_t margin) {
        return lc_command::DynamicVoltageMarginSet.send(*this, {0, true}, margin);
    }
    int GldIdentCalibration(std::size_t channel, sLCGldIdentCalibration* result) {
        return lc_command::GldIdentCalibration.send(*this, {channel, true}, result);
    }
    int GldIdentCalibrationSet(std::size_t channel, const sLCGldIdentCalibration& calibration) {
        return lc_command::GldIdentCalibrationSet.send(*this, {channel, true}, calibration);
    }
    int AfIdentCalibration(std::size_t channel, sLCAfIdentCalibration* result) {
        return lc_command::AfIdentCalibration.send(*this, {channel, true}, result);
    }
    int AfIdentCalibrationSet(std::size_t channel, const sLCAfIdentCalibration& calibration) {
        return lc_command::AfIdentCalibrationSet.send(*this, {channel, true}, calibration);
    }
    int ApsGldIntrCalibration(std::size_t channel, sLCApsGldIntrCalibration* result) {
        return lc_command::ApsGldIntrCalibration.send(*this, {channel, true}, result);
    }
    int ApsGldIntrCalibrationSet(std::size_t channel, const sLCApsGldIntrCalibration& calibration) {
        return lc_command::ApsGldIntrCalibrationSet.send(*this, {channel, true}, calibration);
    }
    int GldEndStopCalibration(std::size_t channel, sLCGldEndStopCalibration* result) {
        return lc_command::GldEndStopCalibration.send(*this, {channel, true}, result);
    }
    int GldEndStopCalibrationSet(std::size_t channel, const sLCGldEndStopCalibration& calibration) {
        return lc_command::GldEndStopCalibrationSet.send(*this, {channel, true}, calibration);
    }
    int PflDacFitGet(std::size_t channel, sLCPflDacGet* fit) {
        return lc_command::PflDacFitGet.send(*this, {channel, true}, fit);
    }
    // An 8-bit number and not a bool, so a value such as 2 reaches the handler as 2 and is not
    // turned into 1. The getter answers in the same type.
    int EnableAFRingingControlSet(std::size_t channel, std::uint8_t enable) {
        return lc_command::EnableAFRingingControlSet.send(*this, {channel, true}, enable);
    }
    int EnableAFRingingControlGet(std::size_t channel, std::uint8_t* enable) {
        return lc_command::EnableAFRingingControlGet.send(*this, {channel, true}, enable);
    }
    // The 32-bit motion comes before the 16-bit position. Swapped arguments would still compile,
    // and a motion above 65535 would then lose its upper bits.
    int FocusPositionSet(std::size_t channel, std::uint32_t motion, std::uint16_t position) {
        return lc_command::FocusPositionSet.send(*this, {channel, true}, motion, position);
    }
    // Switch and value travel in one command, so the handler never sees one without the other.
    // `gravity` is sent even when `enable` is false.
    int FocusGravityZOverride(std::size_t channel, bool enable, std::int16_t gravity) {
        return lc_command::FocusGravityZOverride.send(*this, {channel, true}, enable, gravity);
    }
    // The length is given by `size`, so this call does not look for a terminating zero. `append`
    // tells the handler whether the text continues what came before, which lets a long script come
    // in several pieces.
    int AFTestScriptSet(std::size_t channel, const void* text, std::uint64_t size, bool append) {
        return lc_command::AFTestScriptSet.send(*this, {channel, true}, text, size, append);
    }

    /// Gives the first rear camera the pair's calibration where only the second one has it.
    virtual void NVMDataExchange() {}
    /// Whether it gathers a section of the host's metadata. On the caller's task.
    virtual void HostMetaDataEnable(std::size_t /*channel*/, std::uint32_t /*section*/,
                                    bool /*enable*/) {}
    /// Lets go of all devices and stops.
    int TearDown() {
        // Stop comes before the base's teardown, so that the devices are let go on a filter that
        // has already been told to stop.
        Stop();
        return CMultiFilter::TearDown();
    }

  private:
    // Both overloads of MoveToPosition meet here, so the number and order of the arguments are
    // written down once. Cmd gets 0 as in OisSafeControllerSelect, and the caller does not wait
    // for the lens to arrive.
    int Move(std::size_t channel, std::uint16_t position, std::uint16_t fraction, bool fine) {
        sCIOObjectCmd cmd =
            lc_command::MoveToPosition.build(*this, {channel, true}, position, fraction, fine);
        return Cmd(&cmd, 0);
    }
};
