// What the system configurator knows of clocks. There is none until the host powers the camera on.

#include "camera/common/SysUtil.h"

#include "camera/system/CSystemConfigurator.h"

namespace {

template <typename Result, typename... Parameters, typename... Arguments>
Result ask(Result (CSystemConfigurator::*operation)(Parameters...), Arguments... arguments) {
    CSystemConfigurator* const configurator = CSystemConfigurator::Instance();
    return configurator != nullptr ? (configurator->*operation)(arguments...) : Result();
}

} // namespace

int IspSensorInputClockInit(std::uint32_t output, std::uint32_t clockCode, bool flag) {
    return ask(&CSystemConfigurator::IspSensorInputClockInit, output, clockCode, flag);
}
void IspSensorInputClockOff(std::uint32_t output) {
    ask(&CSystemConfigurator::IspSensorInputClockOff, output);
}
std::uint32_t SensorInputClockGet(std::uint64_t channel) {
    return ask(&CSystemConfigurator::SensorInputClockGet, channel);
}
std::uint32_t IspTimestampFrequency() { return ask(&CSystemConfigurator::IspTimestampFrequency); }
void IspClockOff() { ask(&CSystemConfigurator::IspClockOff); }
std::uint32_t ClockToMicroSecondConvert(std::uint32_t ticks) {
    return ask(&CSystemConfigurator::ClockToMicroSecondConvert, ticks);
}
float ClockToSecondConvert(std::uint32_t ticks) {
    return static_cast<float>(ClockToMicroSecondConvert(ticks)) / 1e6f;
}
