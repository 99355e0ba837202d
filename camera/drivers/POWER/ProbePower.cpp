/*
 * Ties a device's power to the life of an object: the constructor looks up the rails and runs one
 * sequence over them, and the destructor runs the other. HandOver ends that, leaving the power as
 * it is and passing the rail map to the driver.
 */
#include "camera/drivers/POWER/ProbePower.h"

#include "camera/common/SysUtil.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/POWER/CPowerSupply.h"

void PowerSequence::Run(const sPowerRailInfo* powerRailMap) const {
    PELLUM_CHECK(PRE, powerRailMap);
    PELLUM_CHECK_TEXT(PRE, "CSystemConfigurator::Instance()",
                      CBoardServices::Instance() != nullptr);
    for (const Step& step : steps) {
        const std::uint16_t gpio = powerRailMap->gpio[step.rail];
        // A board may lack a rail; its step is then skipped along with both delays.
        if (gpio == sPowerRailInfo::absent) continue;
        if (step.before != 0) ISP_delay(0, step.before);
        CBoardServices::Instance()->GpioSet(gpio, level);
        if (step.after != 0) ISP_delay(0, step.after);
    }
    if (settle != 0) ISP_delay(0, settle);
}

// `off` is kept by address, so it must outlive the object.
ProbePower::ProbePower(unsigned long channel, unsigned device, const PowerSequence& on,
                       const PowerSequence& off)
    : off_(&off) {
    CPowerSupply* const supply = CPowerSupply::Instance();
    const void* descriptor = nullptr;
    if (supply == nullptr || supply->GetPowerRail(channel, device, &descriptor) == 0) return;
    supply->PowerRailMapping(descriptor, &rails_);
    on.Run(&rails_);
}

ProbePower::~ProbePower() {
    if (off_ != nullptr) off_->Run(&rails_);
}

void ProbePower::HandOver(CDeviceDriverPeripheral& driver) {
    off_ = nullptr;
    driver.PowerRailUpdate(&rails_);
}
