/*
 * Drives a voice coil by writing codes to register 0x00, clamped to the chip's range. Drive only
 * writes; Go also records the code in currentDac_ once the write has succeeded. targetCode_ tells
 * the ramp out of standby whether it has arrived, while the ramp into standby looks at
 * currentDac_. With focusing disabled, moves and ramps send the host's dacSetting_ in place of a
 * focus code.
 */
#include "camera/drivers/FOCUS/CAutoFocusSX8750.h"

#include "pellum/objects/CLogger.h"

#include <utility>

namespace {

// The calibration is a placeholder: it is that of the actuator's model.
constexpr CAutoFocusSX8750::Row sx8750 = {{.driver = "CAutoFocusSX8750",
                                           .id = 0x8750,
                                           .address = 0x0C,
                                           .question = {0x00, 2, 0x0140},
                                           .min = 320,
                                           .max = 620,
                                           .settlingTime = 30'000,
                                           .rampTime = 33'333'000,
                                           .landing = {16'667, 170},
                                           .knowsOptics = true,
                                           .dacLimiting = true,
                                           .calibration = {4.4f, 100.0f / 1023, 2000, 100}}};

} // namespace

CAutoFocusDevice* CAutoFocusSX8750::IsAttached(CSMBusController* ioCtrl, const char* name,
                                               CObject* parent, const sCImageSensorInfo* sensorInfo,
                                               unsigned long) {
    return Attach<CAutoFocusSX8750>(sx8750, ioCtrl, name, parent, sensorInfo);
}

CAutoFocusSX8750::CAutoFocusSX8750(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                   const Row& row)
    : CAutoFocusOpenLoop(name, parent, ioCtrl, row.chip) {
    // The position, too: so the first move is never taken for done.
    currentPosition_ = resetPosition_ = currentDac_ = targetCode_ = dacSetting_ = chip_.min;
    // The result is dropped, so the object exists even if the start-up writes fail.
    Reset();
}

int CAutoFocusSX8750::Reset() {
    using focus::word;
    static constexpr focus::Write startUp[] = {word(0x00, 0x01).queued(), word(0x01, 0x40).queued(),
                                               word(0x09, 0x2C).queued(), word(0x0A, 0x0D).queued(),
                                               word(0x0B, 0x07).queued(), word(0x0C, 0x00).queued(),
                                               word(0x02, 0x00)};
    return Send(startUp);
}

int CAutoFocusSX8750::Drive(std::uint16_t code) {
    return Send(focus::word(0x00, std::clamp(code, chip_.min, chip_.max)));
}

// After a failure currentDac_ keeps the old code. Park and InfinityToStandby then still see a lens
// away from the lowest code, and send it there again when next called.
int CAutoFocusSX8750::Go(std::uint16_t code) {
    const int err = Drive(code);
    if (err == 0) currentDac_ = code;
    return err;
}

int CAutoFocusSX8750::MoveToPosition(unsigned short position) {
    // Without focusing the lens stays where the host wants it.
    const std::uint16_t code =
        focusEnable_ ? CodeOf(position) : std::clamp(dacSetting_, chip_.min, chip_.max);
    // After a failure the target and the position stay as they were. With focusing disabled, a
    // dacSetting_ of 1000 goes out as 620, and the position is still noted.
    if (const int err = Go(code)) return err;
    targetCode_ = code;
    currentPosition_ = Position(position);
    LogMove(currentDac_);
    return 0;
}

int CAutoFocusSX8750::Park() {
    return focusEnable_ && currentDac_ != chip_.min ? Go(chip_.min) : 0;
}

bool CAutoFocusSX8750::InfinityToStandby(unsigned int* delay) {
    RequireInfinity();
    *delay = chip_.rampTime;
    if (!focusEnable_) {
        Drive(dacSetting_);
        Standby(true);
        return true;
    }
    // From code 500, the first call goes to 320 and only the next one enters standby. Both return
    // true, so the result alone doesn't tell whether the lens is parked.
    if (currentDac_ == chip_.min)
        Standby(true);
    else
        Go(chip_.min);
    targetCode_ = chip_.min;
    return true;
}

bool CAutoFocusSX8750::StandbyToInfinity(unsigned int* delay) {
    *delay = chip_.rampTime;
    if (!focusEnable_) Drive(dacSetting_);
    if (!focusEnable_ || targetCode_ == Code(minPosition_)) return true;
    // The target follows only a successful write: after one, the next call returns true, and after
    // a failure it tries again.
    if (Go(Code(minPosition_)) == 0) targetCode_ = currentDac_;
    return false;
}

int CAutoFocusSX8750::FocusEnable(bool enable, unsigned short dacSetting) {
    // Only the change from disabled to enabled sends the lens back to its position; enabling twice
    // does nothing on the bus.
    const bool isFreed = !std::exchange(focusEnable_, enable) && enable;
    dacSetting_ = dacSetting;
    PELLUM_MESSAGE(debugLevel_, "CAutoFocusSX8750::FocusEnable()  enable = %d  dacSetting = %d\n",
                   enable, dacSetting);
    if (!enable && !IsParked()) Drive(currentDac_);
    return isFreed ? GoWhereItWasSent() : 0;
}
