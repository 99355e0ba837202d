#include "camera/drivers/FOCUS/CAutoFocusVoiceCoil.h"

#include <cstdlib>

CAutoFocusVoiceCoil::CAutoFocusVoiceCoil(const char* name, CObject* parent,
                                         CSMBusController* ioCtrl, const Row& row)
    : CAutoFocusOpenLoop(name, parent, ioCtrl, row.chip), row_(row) {
    if (row_.start == Start::whenFound) Send(row_.startUp);
}

CAutoFocusVoiceCoil::~CAutoFocusVoiceCoil() {
    if (row_.parksForGood) Standby(true);
}

int CAutoFocusVoiceCoil::Reset() { return row_.resets ? Send(row_.startUp) : 0; }

int CAutoFocusVoiceCoil::Wake() {
    if (row_.start == Start::whenWoken) Send(row_.startUp);
    return 0; // it moves without that, too
}

int CAutoFocusVoiceCoil::Park() {
    const int err = currentDac_ != 0 || row_.parksAlways ? Send(row_.park) : 0;
    if (err == 0 && row_.parksForGood) currentDac_ = 0;
    return err;
}

int CAutoFocusVoiceCoil::Drive(std::uint16_t code, std::uint16_t bits) {
    const int err = Send(focus::word(row_.reg, WordOf(code, bits)));
    if (err == 0) currentDac_ = code;
    return err;
}

int CAutoFocusVoiceCoil::MoveToPosition(unsigned short position) {
    const std::uint16_t code = CodeOf(position);
    Stride stride = {0, row_.undamped};
    for (const Stride& longer : row_.strides)
        if (slewRateControl_ != 0 && std::abs(code - currentDac_) >= longer.codes) stride = longer;
    if (stride.preface != 0) Send({.value = stride.preface, .bytes = 3});
    if (const int err = Drive(code, stride.bits)) return err;
    currentPosition_ = Position(position);
    LogMove(WordOf(code, stride.bits));
    return 0;
}

bool CAutoFocusVoiceCoil::InfinityToStandby(unsigned int* delay) {
    if (row_.down.step == 0) return CAutoFocusDevice::InfinityToStandby(delay);
    RequireInfinity();
    *delay = row_.down.delay;
    if (currentDac_ >= standbyConfig_)
        Drive(currentDac_ - row_.down.step, row_.down.bits);
    else if (Standby(true) == 0)
        currentDac_ = 0;
    return currentDac_ == 0;
}

bool CAutoFocusVoiceCoil::StandbyToInfinity(unsigned int* delay) {
    *delay = row_.up.delay;
    const int infinity = Code(minPosition_);
    if (row_.up.step == 0 || currentDac_ == infinity) return true;
    Drive(std::min(currentDac_ + row_.up.step, infinity), row_.up.bits);
    return false;
}
