// The board's GPIOs: their map, and who may switch them.

#include "camera/system/CSystemConfigurator.h"

#include "arch/saturate.h"
#include "camera/drivers/GPIO/CGPIODriverISP.h"
#include "camera/drivers/GPIO/CGPIODriverPirol.h"
#include "camera/system/boards.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"

#include <algorithm>
#include <cstdio>

namespace {

CGPIODriver* isp() { return CGPIODriverISP::Instance(); }
CGPIODriver* companion() { return CGPIODriverPirol::Instance(); }

constexpr sGPIOMapEntry q5x_map[] = {
    {isp, 0, "Q5x_AP_TO_WIDE_CLK"},
    {isp, 1, "Q5x_AP_TO_TELE_CLK"},
    {isp, 2, "Q5x_AP_TO_FCAM_CORVI_FENWA_CLK"},
    {isp, 4, "Q5x_ISP_TO_WIDE_SHUTDOWN_L"},
    {isp, 5, "Q5x_ISP_TO_TELE_SHUTDOWN_L"},
    {isp, 9, "Q5x_ISP_TO_FCAM_SHUTDOWN_L"},
    {isp, 10, "Q5x_ISP_TO_CORVI_SHUTDOWN_L"},
    {isp, 12, "Q5x_ISP_TO_DISPLAY_FLASH_INT"},
    {isp, 13, "Q5x_FENWA_TO_ISP_INT"},
    {companion, 12, "Q5x_PP2V85_FCAM_AVDD"},
    {companion, 13, "Q5x_PP_CAM_WIDE_ADC"},
    {companion, 14, "Q5x_PP1V1_CAM_WIDE_DVDD"},
    {companion, 15, "Q5x_PP1V1_FCAM_DVDD"},
    {companion, 16, "Q5x_PP2V85_CAM_TELE_AVDD"},
    {companion, 17, "Q5x_PP1V1_CAM_TELE_DVDD"},
    {companion, 18, "Q5x_PP2V85_CAM_CORVI_AVDD"},
    {companion, 19, "Q5x_PP2V85_CAM_WIDE_AVDD"},
    {companion, 20, "Q5x_PP3V3_BEXIL_WIDE_TELE_SVDD"},
    {companion, 21, "Q5x_PP_CAM_TELE_ADC"},
    {companion, 11, "Q5x_PP2V85_VAR_CAM_VCM_PVDD"},
    {companion, 0, "Q5x_CAMPMU_TO_STROBE_DRIVER_HWEN"},
    {companion, 2, "Q5x_CAMPMU_TO_CORVI_DVDD_LDO_EN"},
    {companion, 5, "Q5x_CAMPMU_TO_FENWA_ENABLE"},
    {companion, 6, "Q5x_PP1V8_IO"},
    {companion, 8, "Q5x_BRELL_TO_FENWA_STATUS"},
    {companion, 10, "Q5x_TUSKIN_BI_FENWA_STATUS"},
};
static_assert(std::size(q5x_map) == 26);
constexpr std::uint16_t q5x_shared[] = {2, 17, 19, 20};

// Numbers of the debug agent's special function.
constexpr std::uint64_t debug_set = 9910, debug_read = 9911, debug_list = 9918;
constexpr std::uint64_t list_levels = 0x20180322, list_in_full = 0x20180323;

CGPIODriver* driver_of(const sGPIOMapEntry& entry) {
    return entry.driver != nullptr ? entry.driver() : nullptr;
}

void append_isp_driver(sGPIOConfig& gpioCfg, CObject* parent, const char* check) {
    gpioCfg.Append(pellum::create<CGPIODriverISP>(check, "GPIODrvISP", parent), true);
}

/// -1 for what isn't measured.
int measure(CGPIODriver& driver, int channel) {
    if (channel < 0) return -1;
    return arch::saturate<int>(driver.GetOutputs(static_cast<unsigned int>(channel), false));
}

} // namespace

// --- the map ------------------------------------------------------------------------------------

void CSystemConfigurator::GeneralGpioInit() {
    mutexCntl_ = CResourcePool::Instance()->ObjectAcquire();
    PELLUM_CHECK_TEXT(ASSERT, "mutexCntl != (PELLUMMUTEX)0", mutexCntl_ != 0);

    using Gpios = camera::Board::Gpios;
    const Gpios gpios = camera::this_board().gpios;
    if (gpios == Gpios::q5x && hPowerSupplyDrv_ == nullptr)
        PELLUM_ERROR(debugLevel_, "Missing hPowerSupplyDrv!\n");
    else if (gpios == Gpios::q5x && companion() != nullptr)
        GpioMapInitQ5x(&gpioCfg_, this);
    else if (gpios != Gpios::none) // also where the supply isn't the chip that has the other pins
        append_isp_driver(gpioCfg_, this, "(&gpioCfg)->expDrv[0]");

    if (!gpioCfg_.map.empty())
        gpioCfg_.refCnts =
            pellum::create_array<std::uint8_t>("gpioCfg.refCnts", gpioCfg_.map.size());
    PELLUM_MESSAGE(debugLevel_, "GeneralGpioInit num %d\n", static_cast<int>(gpioCfg_.map.size()));
}

int CSystemConfigurator::GpioMapInitQ5x(sGPIOConfig* gpioCfg, CObject* parent) {
    PELLUM_CHECK(ASSERT, gpioCfg);
    append_isp_driver(*gpioCfg, parent, "(gpioCfg)->expDrv[0]");
    PELLUM_CHECK_TEXT(ASSERT, "(gpioCfg)->expDrv[1]", companion() != nullptr);
    gpioCfg->Append(companion(), false);
    gpioCfg->map = q5x_map;
    gpioCfg->shared = q5x_shared;
    return 1;
}

void CSystemConfigurator::GpioDriversDeinit(const char* caller) {
    for (std::size_t index = gpioCfg_.Drivers(); index-- > 0;)
        if (gpioCfg_.expDrv[index]->Deinit() != 0)
            PELLUM_ERROR(debugLevel_, "%s: %s GPIO %lu deinit failed!\n", NameGet(), caller, index);
    const CScopedLock lock(mutexCntl_);
    std::fill_n(gpioCfg_.refCnts, gpioCfg_.map.size(), 0);
}

void CSystemConfigurator::GpioSuspend() { GpioDriversDeinit(__func__); }

void CSystemConfigurator::GeneralGpioDeinit() {
    GpioDriversDeinit(__func__);
    for (std::size_t index = gpioCfg_.Drivers(); index-- > 0;)
        if (gpioCfg_.isOwned[index]) delete gpioCfg_.expDrv[index];
    delete[] gpioCfg_.refCnts;
    gpioCfg_ = {};
    CResourcePool::Instance()->ObjectReturn(mutexCntl_);
    mutexCntl_ = 0;
}

void CSystemConfigurator::GpioReset() { GpioDriversReset(0); }

void CSystemConfigurator::GpioDriversReset(std::size_t first) {
    for (std::size_t index = first; index < gpioCfg_.Drivers(); ++index)
        gpioCfg_.expDrv[index]->Reset();
}

// --- pins ---------------------------------------------------------------------------------------

CGPIODriver* CSystemConfigurator::GpioDriverGet(unsigned int gpio) {
    PELLUM_CHECK_TEXT(ASSERT, "gpio < gpioCfg.sizeLUT", gpio < gpioCfg_.map.size());
    const sGPIOMapEntry& entry = gpioCfg_.map[gpio];
    CGPIODriver* const driver = driver_of(entry);
    if (driver == nullptr) {
        PELLUM_ERROR(debugLevel_, "gpio %d not exist!\n", gpio);
        return nullptr;
    }
    if (driver->PinValid(entry.pin)) return driver;
    PELLUM_ERROR(debugLevel_, "%s invalid gpio index %d\n", driver->NameGet(), entry.pin);
    return nullptr;
}

void CSystemConfigurator::GpioLog(unsigned int gpio, const CGPIODriver& driver) const {
    PELLUM_MESSAGE(debugLevel_, "gpio(%d) %s %d\n", gpio, driver.NameGet(), gpioCfg_.map[gpio].pin);
}

bool CSystemConfigurator::GpioSet(unsigned int gpio, bool on) {
    CGPIODriver* const driver = GpioDriverGet(gpio);
    if (driver == nullptr) return false;
    const unsigned int pin = gpioCfg_.map[gpio].pin;
    if (!gpioCfg_.IsShared(gpio)) return driver->GpioSet(pin, on);

    PELLUM_MESSAGE(debugLevel_, "Shared gpio %d", gpio);
    const CScopedLock lock(mutexCntl_);
    std::uint8_t& users = gpioCfg_.refCnts[gpio];
    if (!on && users == 0) {
        PELLUM_WARNING(debugLevel_, "gpio %d unbalanced ON/OFF", gpio);
        return true;
    }
    const bool changes = on ? users++ == 0 : --users == 0;
    return !changes || driver->GpioSet(pin, on);
}

bool CSystemConfigurator::GpioRead(unsigned int gpio) {
    CGPIODriver* const driver = GpioDriverGet(gpio);
    if (driver == nullptr) return false;
    GpioLog(gpio, *driver);
    const unsigned int pin = gpioCfg_.map[gpio].pin;
    if (!gpioCfg_.IsShared(gpio)) return driver->GpioRead(pin);
    const CScopedLock lock(mutexCntl_);
    return driver->GpioRead(pin);
}

int CSystemConfigurator::GpioIsrRegister(unsigned int gpio, CGPIODriver::Handler handler) {
    CGPIODriver* const driver = GpioDriverGet(gpio);
    if (driver == nullptr) return 1;
    GpioLog(gpio, *driver);
    return driver->IsrRegister(gpioCfg_.map[gpio].pin, handler);
}

int CSystemConfigurator::GpioIsrUnregister(unsigned int gpio, CGPIODriver::Handler handler) {
    CGPIODriver* const driver = GpioDriverGet(gpio);
    return driver != nullptr ? driver->IsrUnregister(gpioCfg_.map[gpio].pin, handler) : 1;
}

// --- for whoever brings a board up --------------------------------------------------------------

void CSystemConfigurator::GpioInfo() {
    for (unsigned int gpio = 0; gpio < gpioCfg_.map.size(); ++gpio) {
        const sGPIOMapEntry& entry = gpioCfg_.map[gpio];
        CGPIODriver* const driver = driver_of(entry);
        if (driver == nullptr) continue;
        char outputs[48] = "";
        int voltage = -1, current = -1;
        if (driver->GetAdcChannel(entry.pin, voltage, current))
            std::snprintf(outputs, sizeof(outputs), "    <%d mV, %d uA>", measure(*driver, voltage),
                          measure(*driver, current));
        CLogger::Print("%02d: {%s.%02d %s}, %42s   %d%s\n", gpio, driver->NameGet(), entry.pin,
                       gpioCfg_.IsShared(gpio) ? "shared" : "alone ", entry.label, GpioRead(gpio),
                       outputs);
    }
}

std::uint64_t CSystemConfigurator::SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t b,
                                             std::uint64_t) {
    const auto gpio = static_cast<unsigned int>(a);
    if ((code == debug_set || code == debug_read) && a >= gpioCfg_.map.size()) {
        PELLUM_ERROR(debugLevel_, "gpio %d not exist!\n", gpio); // few boards have a map
    } else if (code == debug_set) {
        GpioSet(gpio, b != 0);
    } else if (code == debug_read) {
        CLogger::Print("gpio(%d) = %d\n", gpio, GpioRead(gpio));
    } else if (code == debug_list && a == list_in_full) {
        GpioInfo();
    } else if (code == debug_list && a == list_levels) {
        for (unsigned int each = 0; each < gpioCfg_.map.size(); ++each)
            CLogger::Print("gpio(%02d) = %d\n", each, GpioRead(each));
    }
    return 0;
}
