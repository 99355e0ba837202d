/*
 * Moves the lens in two steps: a pulse train drains the actuator, then a second one charges it for
 * a time that follows the position. Both go through Pulse, which sets count and period, sleeps and
 * reads the status registers. No code goes out in a move; targetCode_ and currentDac_ only keep
 * account, and the standby transitions judge their progress by them. While focusing is disabled, a
 * move is noted but not carried out.
 */
#include "camera/drivers/FOCUS/CAutoFocusSTAMFI.h"

#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <utility>

namespace {

constexpr CAutoFocusSTAMFI::Row stamfi = {{.driver = "CAutoFocusSTAMFI",
                                           .id = 0x57AF1,
                                           .address = 0x70,
                                           .question = {0x00, 2, 0x0800},
                                           .min = 320,
                                           .max = 620,
                                           .settlingTime = 30'000,
                                           .rampTime = 33'333'000,
                                           .landing = {16'666, 255},
                                           .knowsOptics = true,
                                           .dacLimiting = true}};

// Register and value, written in this order. 0x2D comes last and is the one that Reset reads back
// before it goes on.
constexpr std::uint8_t stamfi_settings[][2] = {
    {0x04, 0x01}, {0x05, 0x02}, {0x09, 0x04}, {0x0B, 0x08}, {0x0C, 0x04}, {0x0D, 0x08},
    {0x0E, 0x00}, {0x0F, 0x02}, {0x10, 0x00}, {0x14, 0x07}, {0x1D, 0x30}, {0x1E, 0x00},
    {0x29, 0x5A}, {0x2A, 0x6C}, {0x2B, 0x67}, {0x2C, 0x01}, {0x2D, 0x00}};

constexpr unsigned full_pulses = 500, full_period = 4000;

} // namespace

CAutoFocusDevice* CAutoFocusSTAMFI::IsAttached(CSMBusController* ioCtrl, const char* name,
                                               CObject* parent, const sCImageSensorInfo* sensorInfo,
                                               unsigned long) {
    return Attach<CAutoFocusSTAMFI>(stamfi, ioCtrl, name, parent, sensorInfo);
}

CAutoFocusSTAMFI::CAutoFocusSTAMFI(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                   const Row& row)
    : CAutoFocusOpenLoop(name, parent, ioCtrl, row.chip) {
    currentPosition_ = resetPosition_ = chip_.min;
    if (CAutoFocusSTAMFI::Reset() != 0) PELLUM_ERROR(debugLevel_, "%s: Init failed\n", NameGet());
}

int CAutoFocusSTAMFI::Reset() {
    using focus::byte, pellum::port::sleep;
    Send(byte(0x07, 0x80).then_wait(20));
    for (const auto [reg, value] : stamfi_settings)
        Send(byte(reg, value).then_wait(2));
    sleep(20);
    if (!Read(0x2D)) return 1;
    sleep(10);
    for (int round = 0; round < 2; ++round) {
        Send(byte(0x08, 0x01).then_wait(20));
        ReadStatus();
    }
    Send(byte(0x09, 0x04).then_wait(20));
    if (!Read(0x09)) return 1;
    for (int round = 0; round < 10; ++round) {
        Discharge(full_pulses, full_period);
        Charge(full_pulses, full_period);
    }
    return 0;
}

int CAutoFocusSTAMFI::ReadStatus() {
    Read(0x08);
    Read(0x07);
    return Read(0x06) ? 0 : 1;
}

// Pulses are rounded to tens and sent as one less: 14 gives 0 for ten, 15 gives 1 for twenty. The
// count has seven bits, as `charge` takes the eighth, so `pulses` must stay below 1285. Periods
// are cut down to hundreds: 2999 counts as 2900. An error of the write to 0x0A outranks the
// status.
int CAutoFocusSTAMFI::Pulse(bool charge, unsigned pulses, unsigned period) {
    using focus::byte;
    // The chip counts pulses in tens and periods in hundreds, both from one on.
    const unsigned tens = (std::max(pulses, 10u) - 5) / 10;
    const unsigned hundreds = std::max(period, 100u) / 100 - 1;
    Send(byte(0x11, (tens & 0x7F) | charge << 7).queued());
    Send(byte(0x12, hundreds & 0xFF).queued());
    Send(byte(0x13, hundreds > 0xFF).queued().then_wait(charge));
    const int err = Send(byte(0x0A, 0x00));
    pellum::port::sleep(static_cast<int>(period / 1000 + 4));
    const int status = ReadStatus();
    return err != 0 ? err : status;
}

int CAutoFocusSTAMFI::MoveToPosition(unsigned short position, unsigned short fraction) {
    position = Position(position);
    if (!focusEnable_) {
        currentPosition_ = position; // or whoever moves it would try on
        return 0;
    }
    const float codes = (fraction / 65536.0f + position) * (maxPosition_ - minPosition_ + 1) / 256;
    targetCode_ = Code(minPosition_ + static_cast<unsigned>(codes));
    // Charging starts from a drained actuator, so its length can depend on the position alone and
    // not on where the lens was.
    if (const int err = Discharge(full_pulses, full_period)) return err;
    // In µs, from 24,000 at position 0 to about 700,000 at 255. The period is chosen so that at
    // least 240 pulses fill that time: at 255 it is 2900, which makes 241 pulses. The lower bound
    // of one step keeps the period from becoming 0, by which the next line divides.
    const float time = (position * 0.002650979906f + 0.024f) * 1'000'000;
    const unsigned period = std::max(static_cast<unsigned>(time / 240 / 100), 1u) * 100;
    if (const int err = Charge(static_cast<unsigned>(time / period), period)) return err;
    currentPosition_ = position;
    currentDac_ = targetCode_;
    LogMove(targetCode_);
    return 0;
}

int CAutoFocusSTAMFI::Park() {
    if (focusEnable_) currentDac_ = 0;
    return 0;
}

bool CAutoFocusSTAMFI::InfinityToStandby(unsigned int* delay) {
    RequireInfinity();
    *delay = chip_.rampTime;
    // This has to come before the code is cleared: with a code left, the first call only clears
    // it, and the next one finds 0 and enters standby.
    if (!focusEnable_ || currentDac_ == 0) Standby(true);
    if (focusEnable_) currentDac_ = targetCode_ = 0;
    return true;
}

bool CAutoFocusSTAMFI::StandbyToInfinity(unsigned int* delay) {
    *delay = chip_.rampTime;
    if (!focusEnable_ || targetCode_ == Code(minPosition_)) return true;
    targetCode_ = currentDac_ = Code(minPosition_);
    return false;
}

int CAutoFocusSTAMFI::FocusEnable(bool enable, unsigned short dacSetting) {
    // True only for the change from disabled to enabled, so enabling twice doesn't move the lens
    // again.
    const bool isFreed = !std::exchange(focusEnable_, enable) && enable;
    PELLUM_MESSAGE(debugLevel_, "CAutoFocusSTAMFI::FocusEnable()  enable = %d  dacSetting = %d\n",
                   enable, dacSetting);
    return isFreed ? GoWhereItWasSent() : 0;
}
