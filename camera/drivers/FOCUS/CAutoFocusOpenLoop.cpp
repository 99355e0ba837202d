#include "camera/drivers/FOCUS/CAutoFocusOpenLoop.h"

#include "arch/saturate.h"
#include "camera/devices/CImageSensor.h"
#include "camera/drivers/FOCUS/transfers.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/objects/CLogger.h"

namespace {

constexpr int nominal_efl = 0x34CCC; // 3.3 mm
// The f-number times the circle of confusion: 0.005376 mm.
constexpr float blur_product = 0x1.605252p-8f;

} // namespace

bool CAutoFocusOpenLoop::Answers(const focus::Chip& chip, CSMBusController* ioCtrl,
                                 const sCImageSensorInfo* sensorInfo) {
    PELLUM_CHECK(ASSERT, sensorInfo != nullptr);
    if (chip.gate.size() != 0 && std::ranges::count(chip.gate, sensorInfo->moduleInfo.FocusId) == 0)
        return false;
    const focus::Question& question = chip.question;
    const auto answer = focus::read(*ioCtrl, chip.address, question.reg, question.bytes);
    if (!answer) ioCtrl->CounterAdd(-1); // an absent chip is no error of the bus
    return answer && (question.identity == 0 || *answer == question.identity);
}

CAutoFocusOpenLoop::CAutoFocusOpenLoop(const char* name, CObject* parent, CSMBusController* ioCtrl,
                                       const focus::Chip& chip)
    : CAutoFocusDevice(name, parent, ioCtrl, chip.address), chip_(chip) {
    resetStatus_ = parked;
    currentPosition_ = FOCUS_POS_INFINITY;
    stepSize_ = 143;
    minPosition_ = chip.min;
    maxPosition_ = chip.max;
    standbyConfig_ = chip.rampStep;
    bEnableFocusDACLimiting_ = chip.dacLimiting;
    vcmSensitivity_um_per_mA_ = chip.calibration.sensitivity;
    afDriverSensitivity_mA_per_hwdac_ = chip.calibration.dacCurrentStep;
    sfr_inf_ChartDistance_mm_ = chip.calibration.infinityChart;
    sfr_macro_ChartDistance_mm_ = chip.calibration.macroChart;
}

int CAutoFocusOpenLoop::Standby(bool enter) {
    if (const int err = !enter ? Wake() : IsParked() ? 0 : Park()) return err;
    resetStatus_ = enter ? parked : active;
    return 0;
}

int CAutoFocusOpenLoop::GoWhereItWasSent() {
    const bool wasSent = currentPosition_ <= FOCUS_POS_MACRO;
    return wasSent && !IsParked() ? MoveToPosition(currentPosition_) : 0;
}

void CAutoFocusOpenLoop::RequireInfinity() const {
    PELLUM_CHECK_TEXT(ASSERT, "currPosition == FOCUS_POS_INFINITY",
                      currentPosition_ == FOCUS_POS_INFINITY);
}

std::uint16_t CAutoFocusOpenLoop::CodeOf(unsigned short position) const {
    return Code(minPosition_ + ((maxPosition_ - minPosition_ + 1) * Position(position) >> 8));
}

void CAutoFocusOpenLoop::LogMove(unsigned word) const {
    PELLUM_MESSAGE(debugLevel_, "%s: moved to position %d, code2Write=0x%x", chip_.driver,
                   currentPosition_, word);
}

void CAutoFocusOpenLoop::SoftwareSlewRateControlConfigGet(
    CAutoFocusSoftwareSlewRateConfigGet* config, bool towardInfinity) {
    CAutoFocusDevice::SoftwareSlewRateControlConfigGet(config, towardInfinity);
    if (chip_.landing.maxStep == 0) return;
    config->vcmStepSize = 1;
    config->vcmStepDelay = chip_.landing.stepDelay;
    config->slrLandingLimit = towardInfinity ? FOCUS_POS_INFINITY : FOCUS_POS_MACRO;
    config->maxStep = chip_.landing.maxStep;
}

unsigned int CAutoFocusOpenLoop::InfinityToStandbyDelayGet() {
    return Code(minPosition_) / standbyConfig_ * chip_.rampStepTime + chip_.rampTime;
}

int CAutoFocusOpenLoop::GetNominalEFL() { return chip_.knowsOptics ? nominal_efl : 0; }

void CAutoFocusOpenLoop::GetHyperFocalObjectDistance(int efl, float* nc, int* distance) {
    if (!chip_.knowsOptics) return;
    const float focal = static_cast<float>(efl) / 65536;
    const float millimetres = focal + focal * focal / blur_product;
    if (nc != nullptr) *nc = blur_product;
    if (distance != nullptr) *distance = arch::saturate<int>(millimetres * 0.1) << 8;
}

int CAutoFocusOpenLoop::Send(const focus::Write& write) {
    return focus::send(*smbusCtrl_, chip_.address, write);
}

int CAutoFocusOpenLoop::Send(focus::Script script) {
    return focus::send(*smbusCtrl_, chip_.address, script);
}

std::optional<std::uint16_t> CAutoFocusOpenLoop::Read(int reg) {
    return focus::read(*smbusCtrl_, chip_.address, reg, 1);
}
