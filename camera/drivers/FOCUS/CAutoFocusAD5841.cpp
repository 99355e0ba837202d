/*
 * Drives a focus chip whose settings depend on the actuator fitted. IsAttached accepts one
 * revision and one identification, and the constructor calibrates the stabiliser before it resets
 * the chip. The actuator's type selects a row of a small table, which supplies the softening word
 * and the longest step. That word is kept in memory until Reset sends it.
 */
#include "camera/drivers/FOCUS/CAutoFocusAD5841.h"

#include "camera/drivers/FOCUS/ad584x_registers.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

namespace {

using focus::word;
namespace regs = focus::ad584x;

// The usual limit of 682 is two thirds of 1023, the same ratio as oldCodes.
constexpr CAutoFocusWithoutAps::Row ad5841 = {
    .chip = {.driver = "CAutoFocusAD5841",
             .id = 0x5841,
             .hallTrims = 0x07,
             .streamBytes = 5,
             .limitBits = 10,
             .stabiliser = {.records = focus::StabiliserChip::Records::flagged,
                            .hallsFeelOtherCoil = true,
                            .oldCodes = 2.0f / 3,
                            .usualLimit = 682,
                            .farthest = 90}},
    .thermometer = 0x1C,
    .countsAtZero = 1948,
    .countsADegree = 7.2f};

constexpr std::uint8_t step_softening = 0x0C;
constexpr std::uint16_t only_revision = 1;

/// What differs between the two makers whose actuators it drives.
constexpr struct {
    // Indexed by actuator type. Row 0 is the fallback for a type that is neither 1 nor 2.
    std::uint16_t softening, longestStep;
} makers[] = {{0, 255}, {0x029F, 230}, {0x0274, 170}};

} // namespace

CAutoFocusDevice* CAutoFocusAD5841::IsAttached(CSMBusController* ioCtrl, const char* name,
                                               CObject* parent, const sCImageSensorInfo* sensorInfo,
                                               unsigned long) {
    PELLUM_CHECK(ASSERT, sensorInfo != nullptr);
    // A missing answer compares unequal as well, so this also covers a bus with no such chip.
    if (Ask(ioCtrl, regs::revision) != only_revision) return nullptr;
    const auto answer = Ask(ioCtrl, regs::identification);
    if (!answer || (*answer & 0xFF) != 0x02) return nullptr;
    CAutoFocusDevice* const hFocus =
        pellum::create<CAutoFocusAD5841>("hFocus != 0", name, parent, ioCtrl);
    return hFocus;
}

CAutoFocusAD5841::CAutoFocusAD5841(const char* name, CObject* parent, CSMBusController* ioCtrl)
    : CAutoFocusWithoutAps(name, parent, ioCtrl, ad5841) {
    // Set before Calibrate, which turns these numbers into the stabiliser's working values.
    oisData_.hToMicrons[0] = oisData_.hToMicrons[1] = 10496;
    stabiliser_.Calibrate(oisData_, Bends(), chip_.stabiliser);
    if (CAutoFocusAD5841::Reset() != 0) PELLUM_ERROR(debugLevel_, "%s: Init failed\n", NameGet());
}

int CAutoFocusAD5841::Reset() {
    static constexpr focus::Write sensors[] = {
        word(0x08, 0x1919).queued(),           word(0x09, 0x009F).queued(),
        word(0x0B, 0x0009).queued(),           word(0x07, 0x8080).queued(),
        word(0x0D, 0x03E9).queued(),           word(0x11, 0x1DE3).queued(),
        word(0x12, 0x1010).queued(),           word(regs::control, 0x00BF).queued(),
        word(regs::start, 0xE003).then_wait(2)};
    static constexpr focus::Write drives[] = {word(regs::ois_x, 0x1000).queued(),
                                              word(regs::ois_y, 0x0000).queued(),
                                              word(regs::focus_drive, 0x0000)};
    Send(word(regs::control, 0x0100));
    // Another revision is reported and then left without its start-up words.
    if (ReadRevision() && chipRevision_ != only_revision)
        CLogger::Print("ERROR: deprecated hardware.  This device is not supported \n");
    if (chipRevision_ == only_revision) {
        Send(word(regs::control, 0x0080).queued());
        // Sends the kept word, not a constant, so a value chosen earlier takes effect at a reset.
        Send(word(step_softening, focusArcImage_));
        // The list ends with a wait after the start word, so the drives are set once that has
        // passed.
        Send(sensors);
        Send(drives);
        readings_ = 0;
        Send(HallTrims(chip_.hallTrims).then_wait(1));
    }
    return Dropped();
}

int CAutoFocusAD5841::DriveFocus(int code) {
    // On a later revision nothing is sent and 0 is returned, so the caller sees success. Otherwise
    // the code goes out as 11 signed bits: -5 becomes 0x7FB.
    return chipRevision_ > only_revision ? 0 : Send(word(regs::focus_drive, code & 0x7FF));
}

int CAutoFocusAD5841::FocusARCControlSet(unsigned int value) {
    // Only stores the value; the chip gets it at the next Reset.
    focusArcImage_ = static_cast<std::uint16_t>(value);
    return 0;
}

void CAutoFocusAD5841::StabiliserCalibrated() {
    const int type = ActuatorType();
    // Guards the table index. An unknown type is logged and gets row 0, whose softening is 0.
    const bool isKnown = type == 1 || type == 2;
    if (!isKnown) PELLUM_ERROR(debugLevel_, "%s: Invalid Actuator\n", NameGet());
    focusArcImage_ = makers[isKnown ? type : 0].softening;
    // Called last, so the base class runs with the new softening word already in place.
    CAutoFocusWithoutAps::StabiliserCalibrated();
}

void CAutoFocusAD5841::SoftwareSlewRateControlConfigGet(CAutoFocusSoftwareSlewRateConfigGet* config,
                                                        bool towardInfinity) {
    // The base fills in the whole configuration first, since the longest step below must replace
    // its value. Type 2 gets 170 and an unknown type 255.
    CAutoFocusStabilised::SoftwareSlewRateControlConfigGet(config, towardInfinity);
    const int type = ActuatorType();
    config->maxStep = makers[type == 1 || type == 2 ? type : 0].longestStep;
}
