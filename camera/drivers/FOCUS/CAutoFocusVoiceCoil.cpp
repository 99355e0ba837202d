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

int CAutoFocusVoiceCoil::Reset() {
    if (row_.resets) Send(row_.startUp);
    return 0;
}

void CAutoFocusVoiceCoil::Wake() {
    if (row_.start == Start::whenWoken) Send(row_.startUp);
}

void CAutoFocusVoiceCoil::Park() {
    if (currentDac_ != 0 || row_.parksAlways) Send(row_.park);
    if (row_.parksForGood) currentDac_ = 0;
}

unsigned CAutoFocusVoiceCoil::Drive(std::uint16_t code, std::uint16_t bits) {
    const unsigned word = code << row_.shift | bits;
    Send(focus::word(row_.reg, word));
    currentDac_ = code;
    return word;
}

int CAutoFocusVoiceCoil::MoveToPosition(unsigned short position) {
    const std::uint16_t code = CodeOf(position);
    Stride stride = {0, row_.undamped};
    for (const Stride& longer : row_.strides)
        if (slewRateControl_ != 0 && std::abs(code - currentDac_) >= longer.codes) stride = longer;
    if (stride.preface != 0) Send({.value = stride.preface, .bytes = 3});
    const unsigned word = Drive(code, stride.bits);
    currentPosition_ = Position(position);
    LogMove(word);
    return 0;
}

bool CAutoFocusVoiceCoil::InfinityToStandby(unsigned int* delay) {
    if (row_.down.step == 0) return CAutoFocusDevice::InfinityToStandby(delay);
    RequireInfinity();
    *delay = row_.down.delay;
    if (currentDac_ >= standbyConfig_) {
        Drive(currentDac_ - row_.down.step, row_.down.bits);
    } else {
        Standby(true);
        currentDac_ = 0;
    }
    return currentDac_ == 0;
}

bool CAutoFocusVoiceCoil::StandbyToInfinity(unsigned int* delay) {
    *delay = row_.up.delay;
    const int infinity = Code(minPosition_);
    if (row_.up.step == 0 || currentDac_ == infinity) return true;
    Drive(std::min(currentDac_ + row_.up.step, infinity), row_.up.bits);
    return false;
}
