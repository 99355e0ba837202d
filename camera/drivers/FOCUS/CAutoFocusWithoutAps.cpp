#include "camera/drivers/FOCUS/CAutoFocusWithoutAps.h"

#include "arch/saturate.h"
#include "camera/drivers/I2C/CSMBusController.h"

#include <utility>

CAutoFocusWithoutAps::CAutoFocusWithoutAps(const char* name, CObject* parent,
                                           CSMBusController* ioCtrl, const Row& row)
    : CAutoFocusStabilised(name, parent, ioCtrl, address, row.chip), row_(row) {
    oisData_ = focus::unmeasured_stabiliser();
    oisData_.vcmSensitivity = 2.2f;
}

std::optional<std::uint16_t> CAutoFocusWithoutAps::Ask(CSMBusController* ioCtrl, int reg) {
    const auto answer = focus::read(*ioCtrl, address, reg, 2);
    if (!answer) ioCtrl->CounterAdd(-1);
    return answer;
}

/// The stabiliser's record tells how far the focus coil may go.
void CAutoFocusWithoutAps::LimitsChanged() {
    CAutoFocusStabilised::LimitsChanged();
    const float sensitivity = oisData_.vcmSensitivity;
    if (!bEnableFocusDACLimiting_ || sensitivity <= 0) return;
    const auto codes = [sensitivity](float micrometres) {
        return arch::saturate<std::uint16_t>(micrometres / sensitivity) / 2;
    };
    window_.infinity = arch::saturate<std::uint16_t>(
        oisData_.vcmStartStepValid != 0 ? static_cast<float>(oisData_.vcmStartStepDAC + codes(128))
                                        : static_cast<float>(window_.min + codes(512)));
    window_.macro = arch::saturate<std::uint16_t>(static_cast<float>(window_.max - codes(512)));
}

// --- the temperature, which comes with few of the frames -----------------------------------------

std::size_t CAutoFocusWithoutAps::NextFrame() {
    constexpr std::uint16_t seldom = 1000;
    constexpr std::size_t without = 3;
    isWarmthFresh_ = readings_ >= seldom;
    readings_ = isWarmthFresh_ ? 0 : readings_ + 1;
    return isWarmthFresh_ ? chip_.streamBytes : without;
}

std::int16_t CAutoFocusWithoutAps::Celsius(unsigned counts) const {
    return arch::saturate<std::int16_t>((static_cast<float>(counts & 0xFFF) - row_.countsAtZero) /
                                        row_.countsADegree);
}

void CAutoFocusWithoutAps::OisGetRawSensorMeasurement(short* x, short* y, bool readNow, short*,
                                                      short*) {
    const std::int16_t last = lastOisTemperature_;
    CAutoFocusStabilised::OisGetRawSensorMeasurement(x, y, readNow, nullptr, nullptr);
    if (readNow) readings_ = 0;
    const unsigned counts = (frame_[3] & 0x0Fu) << 8 | frame_[4];
    const bool isFresh = std::exchange(isWarmthFresh_, false) || readNow;
    lastOisTemperature_ = isFresh && counts != 0 ? Celsius(counts) : last;
}

int CAutoFocusWithoutAps::OisTemperatureGet(unsigned short* temperature) {
    const auto counts = Read(row_.thermometer);
    if (counts) lastOisTemperature_ = Celsius(*counts);
    *temperature = static_cast<unsigned short>(lastOisTemperature_);
    return counts ? 0 : 1;
}
