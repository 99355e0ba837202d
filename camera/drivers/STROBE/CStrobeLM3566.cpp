#include "camera/drivers/STROBE/CStrobeLM3566.h"

#include "arch/saturate.h"
#include "camera/devices/CBoardServices.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace lm3566 {
namespace {

enum Register : std::uint8_t {
    enable = 0x01,
    ivfm = 0x02, // the least input voltage
    flash_codes = 0x03,
    torch_codes = 0x05,
    boost = 0x07,
    timing = 0x08,
    ntc = 0x09, // the LEDs' temperature sensor
    flags = 0x0A,
    revision = 0x0C,
};
enum Enable : unsigned {
    cool = 1,
    warm = 2,
    both = cool | warm,
    torch = 0x08,
    heed_ntc = 0x10,
    idle = 0x20, // with an output it is armed
};
constexpr std::uint8_t second_address = 0x67, boost_of_board = 0x0D;

std::uint8_t ivfm_value(unsigned code) { return 0x41 | (code & 7) << 3; }
std::uint8_t ivfm_of_board() {
    return ivfm_value(CBoardServices::GetDeviceStrobeIVFMVoltageMap() / 100 - 26);
}

} // namespace
} // namespace lm3566

constinit CStrobeLM3566* CStrobeLM3566::inCharge_ = nullptr;
constinit bool CStrobeLM3566::flashes_ = false;

constinit const CStrobeDualLED::Row CStrobeLM3566::row = {.leds = led::lm3566,
                                                          .id = 0x3566,
                                                          .address = 0x63,
                                                          .torch = 50 * one,
                                                          .flashlight = 100 * one,
                                                          .mainFlash = 62'210,
                                                          .mostTorchCurrent = 179,
                                                          .manualFlashCurrent = 1100,
                                                          .duration = 350,
                                                          .quiet = false};

CStrobeDriver* CStrobeLM3566::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                         unsigned long) {
    const int wired = CBoardServices::ConnectivitiesGet(0)->i2c[I2C_FLASH_STROBE0];
    const camera::BoardTraits& board = camera::board_traits();
    if (board.gosk_flash)
        CLogger::Print("LM3566 Skarn for Gosk devices mapping: "
                       "vcConnect->I2Cs[I2C_FLASH_STROBE0]: 0x%x\n",
                       wired);
    if (board.flash_bus == camera::FlashBus::as_wired && wired >= 0) bus = WiredBus(0);
    if (board.flash_bus == camera::FlashBus::bus_3)
        bus = CBoardServices::Instance()->SMBInstanceGet(3);
    const auto revision = Registers{bus, row.address}.Probe(lm3566::revision);
    if (!revision) return nullptr;
    if (*revision < 3) {
        CLogger::Print("Skarn Strobe Driver Revision < 3 Error. REV: %d\n", *revision);
        return nullptr;
    }
    CStrobeDriver* const hDriver = pellum::create<CStrobeLM3566>("hDriver != 0", name, parent, bus);
    return hDriver;
}

CStrobeLM3566::CStrobeLM3566(const char* name, CObject* parent, CSMBusController* bus)
    : CStrobeDualLED(name, parent, bus, row), chips_{chip_, Registers{WiredBus(1),
                                                                      lm3566::second_address}},
      colourByChip_(camera::board_traits().flash_chip_per_colour) {
    chip_.Read(lm3566::revision);
    strobeOverrideC_ = 1;
    if (chips_[1].bus == nullptr) PELLUM_ERROR(debugLevel_, "Strobe Skarn 2 not found \n");
    PELLUM_CHECK_TEXT(ASSERT, "0", chips_[1].bus != nullptr);
    Reset();
    PowerOff();
}

CStrobeLM3566::~CStrobeLM3566() {
    if (inCharge_ != this) return;
    inCharge_ = nullptr;
    flashes_ = false;
}

/// The torch that another camera has lit is this one's from now on, or out.
void CStrobeLM3566::TakeOver() {
    CStrobeLM3566* const last = std::exchange(inCharge_, this);
    if (last != nullptr && last != this) last->NoteDark();
    flashes_ = false;
}

// --- values --------------------------------------------------------------------------------------

void CStrobeLM3566::WriteBoth(std::uint8_t reg, std::uint8_t value) const {
    for (const Registers& chip : chips_)
        chip.Write(reg, value);
}

std::uint16_t CStrobeLM3566::PairFor(std::size_t chip, led::Both codes) const {
    return colourByChip_ ? (chip == 0 ? codes.cool : codes.warm) * 0x101 : codes.pair();
}

std::uint8_t CStrobeLM3566::WithNtc(unsigned enable) const {
    return static_cast<std::uint8_t>(ledEnable_ ? enable | lm3566::heed_ntc : enable);
}

std::uint8_t CStrobeLM3566::NtcValue(bool mayOverride) const {
    const auto usable = [](unsigned tenths) { return tenths >= 2 && tenths <= 9; }; // of a volt
    const auto value = [&](unsigned tenths) -> std::uint8_t {
        return 0x40 | (tenths - 2) << 1 | ledEnable_;
    };
    if (mayOverride && usable(strobeOverrideA_)) {
        CLogger::Print("NTCThreshold Override: reg value: 0x%x\n", value(strobeOverrideA_));
        return value(strobeOverrideA_);
    }
    if (mayOverride && strobeOverrideA_ != 0)
        CLogger::Print("NTCThreshold Override value must be between 2-9: %d\n", strobeOverrideA_);
    const unsigned millivolts = CBoardServices::GetDeviceStrobeNTCVoltageMap();
    return value(millivolts % 100 == 0 && usable(millivolts / 100) ? millivolts / 100 : 6);
}

unsigned CStrobeLM3566::TorchCode(double milliamperes) const {
    if (milliamperes > row.mostTorchCurrent)
        CLogger::Print("Requested Torch Current > 179mA, val= %.1f mA\n", milliamperes);
    if (milliamperes < 1)
        CLogger::Print("%s: inputmAmps: 0x%08x, value is < 1mA\n",
                       "LEDConvertCurrentToTorchRegister",
                       static_cast<unsigned>(milliamperes * one));
    return mixer_.scale(led::torch).below(milliamperes);
}

unsigned CStrobeLM3566::FlashCode(double milliamperes) const {
    if (milliamperes > 1500)
        CLogger::Print("Requested Strobe Curr (per driver)  > 1.5A, val= %f A\n",
                       milliamperes / 1000);
    return mixer_.scale(led::flash).below(milliamperes);
}

CStrobeDualLED::Pairs CStrobeLM3566::PairsOfWarmth(unsigned percent) const {
    const auto share = [&](double whole) {
        return led::Both{100 - percent, percent}
            .each([&](unsigned part) { return static_cast<unsigned>(part * whole / 100); })
            .pair();
    };
    return {share(127.65928571428572), share(93.38699360341151)};
}

unsigned int CStrobeLM3566::gStrLookup(unsigned int cpre, unsigned int cstr) {
    return arch::saturate<unsigned>(MainFlashFactor() * mixer_.gain(cpre, cstr));
}

// --- start and rest ------------------------------------------------------------------------------

int CStrobeLM3566::Reset() {
    using namespace lm3566;
    const auto clearFlags = [](const Registers& chip) { chip.Read(flags), chip.Read(flags + 1); };
    clearFlags(chip_);
    const bool driven = torchOn_ || std::ranges::any_of(chips_, [](const Registers& chip) {
                            return (chip.Read(enable).value_or(0) & both) != 0;
                        });
    if (!driven) {
        const bool overridden = strobeOverrideB_ >= 1 && strobeOverrideB_ <= 7;
        if (overridden)
            CLogger::Print("IVFMThreshold Override: voltage value: %f V\n", strobeOverrideB_ + 2.6);
        ivfmRegPreset_ = overridden ? ivfm_value(strobeOverrideB_) : ivfm_of_board();
        const std::uint8_t threshold = NtcValue(true);
        for (const Registers& chip : chips_) {
            if (&chip != &chips_[0]) clearFlags(chip);
            chip.Write(enable, 0);
            chip.Write(timing, 0x0E);
            chip.Write(ivfm, ivfmRegPreset_);
            chip.Write(ntc, threshold);
            chip.Write(enable, idle);
        }
    }
    powerOn_ = true;
    if (camera::board_traits().flash_boost_is_set) WriteBoth(boost, boost_of_board);
    return 0;
}

/// Waits for the chips only while they shine: a main flash ends by itself, and its frame is urgent.
int CStrobeLM3566::Standby(bool enter) {
    if (enter) {
        const bool shines = inCharge_ != nullptr && inCharge_->torchOn_;
        TakeOver();
        for (const Registers& chip : chips_)
            shines ? chip.WriteSurely(lm3566::enable, lm3566::idle)
                   : chip.Write(lm3566::enable, lm3566::idle);
    }
    NoteDark();
    return 0;
}

void CStrobeLM3566::PowerOn() {
    Reset();
    Standby(true);
}

void CStrobeLM3566::PowerOff() {
    Standby(torchOn_); // another camera's torch shines on
    powerOn_ = false;
}

// --- light ---------------------------------------------------------------------------------------

int CStrobeLM3566::LEDTorchControl(unsigned int level) {
    return flashes_ ? flashAtWork : CStrobeDualLED::LEDTorchControl(level);
}

int CStrobeLM3566::SetTorch(unsigned int cpre) {
    Shine(cpre, 0, torchCurrentLimit_, torchLimitScale_, NtcValue(false));
    coolOn_ = warmOn_ = true;
    PELLUM_MESSAGE(debugLevel_,
                   "TorchDefault=0x%x ivfmRegPreset=0x%x LED1_TORCH_BR=0x%04x CpreDual=0x%04x",
                   torchCurrentLimit_ == row.torch, ivfmRegPreset_, CpreNom, cpre);
    return 0;
}

int CStrobeLM3566::SetPreFlash(unsigned int cpre) {
    Shine(cpre, totalStrobeOverride_.preFlash, preFlashCurrentLimit_, preFlashLimitScale_,
          NtcValue(true));
    flashes_ = true;
    return 0;
}

void CStrobeLM3566::Shine(unsigned cpre, std::uint32_t override, std::uint32_t limit,
                          std::uint32_t ratio, std::uint8_t threshold) {
    using namespace lm3566;
    TakeOver();
    powerOn_ = true;
    ivfmRegPreset_ = strobeOverrideB_ != 0 ? ivfm_value(strobeOverrideB_) : ivfm_of_board();
    if (strobeOverrideB_ != 0)
        CLogger::Print("%s: IVFMThreshold Override: reg: 0x%x\n", NameGet(), ivfmRegPreset_);

    led::Both codes = {std::min(cpre >> 8, 0x7Fu), cpre & 0x7F};
    const led::Both asked = mixer_.scale(led::torch).currents(codes.pair());
    const bool scaled = override == 0 && (limit != row.torch || asked.sum() != 50 || ratio != one);
    unsigned lit, instead = both; // of no output at all
    if (override != 0) {
        const auto [coolCurrent, warmCurrent] = Halves(override);
        lit = (coolCurrent >= 1) * cool | (warmCurrent >= 1) * warm;
        codes = {lit & cool ? TorchCode(coolCurrent) : 0, lit & warm ? TorchCode(warmCurrent) : 0};
        instead = warm;
    } else if (scaled) {
        const double total = static_cast<double>(limit) * ratio / one / one;
        const led::Both currents = asked.each(
            [&](unsigned current) { return static_cast<unsigned>(total * current / asked.sum()); });
        lit = (currents.cool != 0) * cool | (currents.warm != 0) * warm;
        codes = currents.each([&](unsigned current) { return TorchCode(current); });
    } else {
        lit = (asked.cool >= 2) * cool | (asked.warm >= 2) * warm;
    }

    for (std::size_t i = 0; i < chips_.size(); ++i) {
        const Registers& chip = chips_[i];
        const unsigned outputs = !colourByChip_ ? WithNtc(torch | (lit != 0 ? lit : instead))
                                 : lit >> i & 1 ? WithNtc(torch | both)
                                                : unsigned{idle};
        const bool early = colourByChip_ && scaled && i == 0;
        chip.Write(torch_codes, PairFor(i, codes), 2);
        if (early) chip.Write(enable, outputs);
        chip.Write(ntc, 0);
        chip.Write(ivfm, ivfmRegPreset_);
        if (!early) chip.Write(enable, outputs);
        chip.Write(ntc, 1);
        chip.Write(ntc, threshold);
    }
    torchOn_ = true;
    torchRegister_.fill(CpreNom = codes.pair());
}

int CStrobeLM3566::SetStrobe(unsigned int cstr) {
    using namespace lm3566;
    TakeOver();
    flashes_ = true;
    constexpr unsigned alone = 94; // an LED with this code takes all that a chip can give
    if (camera::board_traits().flash_boost_is_set) WriteBoth(boost, boost_of_board);
    const std::uint32_t override = totalStrobeOverride_.mainFlash;
    const auto amperes = Halves(override);
    led::Both codes = mixer_.scale(led::flash).codes(cstr);
    unsigned lit = both, instead = both; // of no output at all
    if (override != 0) {
        codes = {FlashCode(amperes[0] * 1000), FlashCode(amperes[1] * 1000)};
        lit = (codes.cool != 0) * cool | (codes.warm != 0) * warm;
        instead = warm;
    } else if (cstr != keepBrightness &&
               (mainFlashCurrentLimit_ != row.mainFlash || LEDMainFlashLimitScaleGet() != one)) {
        const auto currents = MainFlashCurrents(cstr);
        codes = {FlashCode(currents[0]), FlashCode(currents[1])};
        lit = (codes.warm < alone) * cool | (codes.cool < alone) * warm;
        instead = cool;
    }

    for (std::size_t i = 0; i < chips_.size(); ++i) {
        const Registers& chip = chips_[i];
        if (override != 0 || cstr != keepBrightness) chip.Write(flash_codes, PairFor(i, codes), 2);
        chip.Write(enable, idle | heed_ntc);
        // With a colour for each chip, the second is armed only along with the first.
        const bool armed = i == 0 ? lit & cool : lit == both;
        chip.Write(enable, !colourByChip_ ? WithNtc(idle | (lit != 0 ? lit : instead))
                           : armed        ? WithNtc(idle | both)
                                          : idle | heed_ntc);
        chip.Write(ivfm, ivfmRegPreset_);
    }
    if (override != 0)
        CLogger::Print("LM3566 Main Flash Override (per driver), cool: %.3f A, warm: %.3f A\n",
                       amperes[0], amperes[1]);
    return 0;
}

int CStrobeLM3566::LEDIndividualFlashlightControl(unsigned int levels) {
    using namespace lm3566;
    if (flashes_) return flashAtWork;
    if (colourByChip_) levels = (levels & 0xFFFF) * 0x10001;
    TakeOver();
    NoteDark(); // whatever the torch was
    powerOn_ = true;
    torchOn_ = levels != 0;
    coolOn_ = (levels & 0xFF00FF00) != 0;
    warmOn_ = (levels & 0x00FF00FF) != 0;
    const double whole = static_cast<double>(FlashlightDivisor(levels)) * one;
    for (std::size_t i = 0; i < chips_.size(); ++i) {
        const Registers& chip = chips_[i];
        const led::Both level = {levels >> (24 - 16 * i) & 0xFF, levels >> (16 - 16 * i) & 0xFF};
        const led::Both codes = level.each([&](unsigned part) {
            return TorchCode(std::trunc(2.0 * flashlightCurrentLimit_ * part / whole));
        });
        const unsigned lit = (level.cool != 0) * cool | (level.warm != 0) * warm;
        const unsigned outputs = WithNtc(torch | (colourByChip_ ? (lit >> i & 1) * both : lit));
        chip.Write(ntc, 0);
        chip.Write(torch_codes, PairFor(i, codes), 2);
        chip.Write(ntc, 1);
        chip.Write(ntc, NtcValue(false));
        levels == 0 ? chip.WriteSurely(enable, outputs) : chip.Write(enable, outputs);
        if (colourByChip_)
            PELLUM_MESSAGE(debugLevel_, "%s: Line: %d LED enableDrv%zu: 0x%02x \n", __func__,
                           __LINE__, i, outputs);
        torchRegister_[i] = codes.pair();
    }
    return 0;
}

unsigned char CStrobeLM3566::StrobeNTCStatusGet() {
    static constexpr Fault faults[] = {{0x0100, "StrobeTimeout"}, {0x7800, " LEDShort"},
                                       {0x8000, " GSMTxFault"},   {0x0018, " NTCOpen_Short"},
                                       {0x0004, " IVFM_Trip"},    {0x0001, " ThermalFault"}};
    unsigned char status = 0;
    for (const Registers& chip : chips_) {
        const std::uint32_t flags = chip.Read(lm3566::flags, 2).value_or(0);
        if (flags == 0) continue;
        const char* const heading = &chip == &chips_[0] ? "Strobe" : "Strobe2";
        PELLUM_ERROR(debugLevel_, "%s Error: 0x%02X%02x\n", heading, flags >> 8, flags & 0xFF);
        PrintFaults(heading, flags, 4, faults);
        status |= flags & 0xFF;
    }
    return status;
}
