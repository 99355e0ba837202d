#include "camera/drivers/STROBE/CStrobeDualLED.h"

#include "arch/big_endian.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/STROBE/led/calibration.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CLogger.h"

#include <cstdio>
#include <cstring>

std::optional<std::uint32_t> CStrobeDualLED::Registers::Read(std::uint8_t reg,
                                                             unsigned bytes) const {
    unsigned char data[4] = {};
    if (bus->Read(address, &reg, 1, data, bytes, CIOController::defaultTimeout) != 0)
        return std::nullopt;
    return arch::big_endian({data, bytes});
}

void CStrobeDualLED::Registers::Write(std::uint8_t reg, std::uint32_t value, unsigned bytes) const {
    bus->EnqueueQuickWrite(address, reg, 1, value, bytes, CIOController::defaultTimeout);
    bus->Trigger(false, I2C_UPDATE_UNTIMED, 0);
}

void CStrobeDualLED::Registers::WriteSurely(std::uint8_t reg, std::uint32_t value,
                                            unsigned bytes) const {
    const auto data = HighByteFirst(value);
    bus->Write(address, &reg, 1, &data[data.size() - bytes], bytes, CIOController::defaultTimeout);
}

std::optional<std::uint32_t> CStrobeDualLED::Registers::Probe(std::uint8_t reg) const {
    if (bus == nullptr) return std::nullopt;
    const auto value = Read(reg);
    if (!value) bus->CounterAdd(-1);
    return value;
}

CStrobeDualLED::CStrobeDualLED(const char* name, CObject* parent, CSMBusController* bus,
                               const Row& row)
    : CStrobeDriver(name, parent, nullptr, bus, row.address), row_(row), chip_{bus, row.address},
      mixer_(row.leds), CpreNom(mixer_.nominal(led::torch)), CstrNom(mixer_.nominal(led::flash)) {
    preFlashCurrentLimit_ = torchCurrentLimit_ = row.torch;
    flashlightCurrentLimit_ = row.flashlight;
    mainFlashCurrentLimit_ = row.mainFlash;
    ledEnable_ = true;
    ledType_ = eFlashLEDType{1};
}

std::uint32_t CStrobeDualLED::Board() { return CEnvironment::instance->PlatformIdGet(); }

CSMBusController* CStrobeDualLED::WiredBus(unsigned chip) {
    const int number = CBoardServices::ConnectivitiesGet(0)->i2c[I2C_FLASH_STROBE0 + chip];
    return number < 0 ? nullptr : CBoardServices::Instance()->SMBInstanceGet(number);
}

int CStrobeDualLED::Info() const {
    CStrobeDriver::Info();
    return Outputter()("  PowerOn = %s\n", powerOn_ ? "YES" : "NO");
}

void CStrobeDualLED::DurationGet(unsigned int* first, unsigned int* second) {
    *first = row_.duration;
    *second = 10;
}

// --- colour --------------------------------------------------------------------------------------

void CStrobeDualLED::SetColorMode(unsigned char mode, unsigned short param) {
    colorMode_ = mode;
    if (mode == fixedCCT)
        manual_ = {mixer_.pairAt(led::torch, param), mixer_.pairAt(led::flash, param)};
    else if (mode == warmPercent)
        manual_ = PairsOfWarmth(std::min<unsigned>(param, 100));
    else if (mode == manualPair)
        manual_ = {param, mixer_.flashLike(param, row_.manualFlashCurrent)};
    else
        return;
    if (!torchOn_) return;
    SetCCT(mode == fixedCCT ? param : mixer_.warmestCCT(), 10'000);
    if (torchControlLevel_ != 0) LEDTorchControl(torchControlLevel_);
}

void CStrobeDualLED::SetCCT(unsigned short cct, unsigned int lux) {
    // A torch that shines keeps its colour.
    if (colorMode_ != automatic || !torchOn_) {
        preFlashCCTEstimate_ = cct;
        ambientLux_ = std::min(lux, 0xFFFFu);
    }
    if (colorMode_ == automatic) {
        CpreNom = mixer_.MapCCT(led::torch, preFlashCCTEstimate_, ambientLux_);
        CstrNom = mixer_.MapCCT(led::flash, preFlashCCTEstimate_, ambientLux_);
    } else if (colorMode_ <= manualPair) {
        CpreNom = manual_.CpreMan;
        CstrNom = manual_.CstrMan;
    }
    PELLUM_MESSAGE(debugLevel_,
                   "ColorMode: %d, CpreNom: 0x%04x CstrNom: 0x%04x cct: %d ambientLux: %d",
                   colorMode_, CpreNom, CstrNom, preFlashCCTEstimate_, ambientLux_);
}

bool CStrobeDualLED::LEDColorParamsConfig(unsigned short cctMin, unsigned short cctMax,
                                          unsigned short nPoints, void* table) {
    if (!mixer_.setColours(cctMin, cctMax, nPoints, table)) {
        PELLUM_ERROR(debugLevel_, "%s: the colour table of %d rows is refused", NameGet(), nPoints);
        return false;
    }
    CpreNom = mixer_.nominal(led::torch);
    CstrNom = mixer_.nominal(led::flash);
    PELLUM_MESSAGE(debugLevel_, "CpreNom=0x%x CstrNom=0x%x", CpreNom, CstrNom);
    return true;
}

bool CStrobeDualLED::LEDLumaParamsConfig(unsigned short luminanceRatio, unsigned short nPoints,
                                         void* table) {
    const bool taken = mixer_.setLuminances(luminanceRatio, nPoints, table);
    if (!taken)
        PELLUM_ERROR(debugLevel_, "%s: the luminance table of %d rows is refused", NameGet(),
                     nPoints);
    return taken;
}

void CStrobeDualLED::SetLEDPerModuleCalibData(unsigned char* data, unsigned long size) {
    const led::CalibrationRecord record({data, data != nullptr ? size : 0}, Board());
    record.store(ledCalibData_);
    if (!record.marked) return;
    const auto limits = record.limits;
    const auto& values = record.values;
    const auto ratio = [&](int i) { return values[i] / record.unit; };
    PELLUM_MESSAGE(debugLevel_,
                   "STRB: CW_RG = [%5d %5d], CW_BG=[%5d %5d], WW_RG=[%5d %5d] WW_BG=[%5d %5d]",
                   limits[0].low, limits[0].high, limits[1].low, limits[1].high, limits[2].low,
                   limits[2].high, limits[3].low, limits[3].high);
    PELLUM_MESSAGE(debugLevel_,
                   "STRB: version=%d valid=%d specLimitCheck=%d checkSumValid=%d size=%d",
                   record.version, ledCalibData_.valid, record.withinLimits, record.checkSumValid,
                   static_cast<int>(size));
    PELLUM_MESSAGE(debugLevel_, "STRB: CW=%5d %5d or %6.4f %6.4f WW=%5d %5d or %6.4f %6.4f",
                   values[0], values[1], ratio(0), ratio(1), values[2], values[3], ratio(2),
                   ratio(3));
}

void CStrobeDualLED::GetWhitePointProjector(unsigned int cstr, float* intensity,
                                            float* warmFraction, eFlashLEDType* type,
                                            sPerModuleLEDCalibData* calib) const {
    *intensity = mixer_.intensity(cstr);
    *warmFraction = static_cast<float>(mixer_.warmFraction(led::flash, cstr));
    *type = ledType_;
    *calib = ledCalibData_;
}

// --- currents ------------------------------------------------------------------------------------

void CStrobeDualLED::NoteDark() {
    torchOn_ = coolOn_ = warmOn_ = false;
    torchControlLevel_ = 0;
}

int CStrobeDualLED::LEDTorchControl(unsigned int level) {
    PELLUM_MESSAGE(debugLevel_, "level=0x%x", level);
    level = std::min(level, 255u);
    torchControlLevel_ = static_cast<std::uint16_t>(level);
    if (level == 0) return Standby(true);
    const std::uint32_t ratio = torchLimitScale_;
    const std::uint16_t undimmed = CpreNom; // a dim pair's few steps don't hold the colour
    torchLimitScale_ = static_cast<std::uint32_t>(std::uint64_t{ratio} * level / 255);
    const int result = SetTorch(CpreNom);
    torchLimitScale_ = ratio;
    CpreNom = undimmed;
    return result;
}

double CStrobeDualLED::MainFlashFactor() const {
    return static_cast<double>(mainFlashCurrentLimit_) / row_.mainFlash *
           LEDMainFlashLimitScaleGet() / one;
}

std::array<double, 2> CStrobeDualLED::MainFlashCurrents(unsigned cstr) const {
    const auto limited = [&](unsigned current) {
        const auto milliamperes =
            static_cast<std::uint32_t>(std::min(MainFlashFactor() * current, 65535.0));
        return milliamperes * one / 1000 * 1000.0 / one;
    };
    const led::Both currents = mixer_.scale(led::flash).currents(cstr);
    return {limited(currents.cool), limited(currents.warm)};
}

unsigned CStrobeDualLED::FlashlightDivisor(std::uint32_t levels) {
    unsigned sum = 0;
    for (; levels != 0; levels >>= 8)
        sum += levels & 0xFF;
    if (sum > 255)
        CLogger::Print("Total Individual LED Flashlight currents > 100%%.  Forcing reduction in "
                       "overall torch current to compensate.\n");
    return std::max(sum, 255u);
}

void CStrobeDualLED::LEDConvertStrobeRegisterToCurrents(unsigned int cstr, unsigned int* total,
                                                        unsigned int* cool) {
    const led::Both currents = mixer_.scale(led::flash).currents(cstr);
    *total = 2 * currents.sum();
    *cool = 2 * currents.cool;
}

void CStrobeDualLED::LEDTorchCurrentsGet(unsigned short* cool, unsigned short* warm) {
    *cool = *warm = 0;
    if (!torchOn_) return;
    if (totalStrobeOverride_.preFlash != 0) {
        const auto halves = Halves(totalStrobeOverride_.preFlash);
        *cool = static_cast<unsigned short>(2 * halves[0]);
        *warm = static_cast<unsigned short>(2 * halves[1]);
        return;
    }
    const unsigned most = row_.mostTorchCurrent;
    for (const std::uint16_t pair : torchRegister_) {
        const led::Both currents = mixer_.scale(led::torch).currents(pair);
        *cool += std::min(currents.cool, most);
        *warm += std::min(currents.warm, most);
    }
    if (unsigned{*cool} + *warm >= 2 * most)
        Complain(nullptr, "Max current of %d mA per driver exceeded.", most);
    if (!coolOn_) *cool = 0;
    if (!warmOn_) *warm = 0;
}

void CStrobeDualLED::PrintFaults(const char* heading, std::uint32_t flags, int digits,
                                 std::span<const Fault> faults) {
    char text[192] = "";
    for (const Fault& fault : faults)
        if (const std::size_t used = std::strlen(text); flags & fault.mask)
            std::snprintf(text + used, sizeof(text) - used, "%s", fault.text);
    CLogger::Print("%s Error: 0x%0*X %s\n", heading, digits, flags, text);
}

// --- limits --------------------------------------------------------------------------------------

void CStrobeDualLED::Complain(const char* setter, const char* format, unsigned value) const {
    char text[64];
    std::snprintf(text, sizeof(text), format, value);
    if (row_.quiet)
        PELLUM_MESSAGE(debugLevel_, "%s", text);
    else if (setter != nullptr)
        CLogger::Print("%s: %s\n", setter, text);
    else
        CLogger::Print("%s\n", text);
}

void CStrobeDualLED::LimitSet(const char* setter, unsigned mode, unsigned level,
                              std::uint32_t preset, std::uint32_t& limit, std::uint32_t& ratio) {
    const std::uint32_t value = level << 8;
    if (mode == 0) {
        if (value > preset) Complain(setter, "Exceeding preset Max: 0x%x", value);
        limit = value;
        ratio = one;
    } else {
        if (value > one) Complain(setter, "Exceeding preset 100%%: 0x%x", value);
        ratio = value;
    }
}

int CStrobeDualLED::LEDPreFlashCurrentLimitSet(unsigned short mode, unsigned short level) {
    const std::uint32_t ratio = preFlashLimitScale_;
    LimitSet(__func__, mode, level, row_.torch, preFlashCurrentLimit_, preFlashLimitScale_);
    if (mode == 0) preFlashLimitScale_ = ratio; // this one alone outlasts a new limit
    return level;
}

int CStrobeDualLED::LEDMainFlashCurrentLimitSet(unsigned short mode, unsigned short level) {
    constexpr unsigned leastRatio = 17;
    if (mode != 0 && level < leastRatio)
        Complain(__func__, "level too low: 0x%04x, ignoring value.", level << 8);
    else
        LimitSet(__func__, mode, level, row_.mainFlash, mainFlashCurrentLimit_,
                 mainFlashLimitScale_);
    return level & 0xFF;
}

int CStrobeDualLED::LEDTorchCurrentLimitSet(unsigned short mode, unsigned short level) {
    LimitSet(__func__, mode, level, row_.torch, torchCurrentLimit_, torchLimitScale_);
    return level;
}

int CStrobeDualLED::LEDFlashlightCurrentLimitSet(unsigned short mode, unsigned short level) {
    LimitSet(__func__, mode, level, row_.flashlight, flashlightCurrentLimit_,
             flashlightLimitScale_);
    return level;
}
