/*
 * Turns requests for light into register codes for one chip, with one code for the two cool
 * outputs and one for the two warm. Torch and pre-flash go through Shine, which scales the request
 * to the limits, and then WriteTorch. The flashlight works out its own currents and calls
 * WriteTorch directly, while the main flash has its own brightness registers. Standby darkens the
 * chip after each of them. powerOn_ is the driver's own note, whereas IsPowerOn asks the chip, so
 * the two can differ, and the order in which they are set and tested matters.
 */
#include "camera/drivers/STROBE/CStrobeLM3567.h"

#include "arch/mmio.h"
#include "camera/devices/CBoardServices.h"
#include "camera/drivers/sensor_control.h"
#include "camera/system/traits/board_traits.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

#include <cmath>

namespace lm3567 {
namespace {

enum Register : std::uint8_t {
    configuration = 0x00,
    enable = 0x01,
    mode = 0x02,
    flash_codes = 0x05,
    torch_codes = 0x09,
    ntc_input = 0x0E, // the LEDs' temperature sensor
    ntc_threshold = 0x0F,
    ivfm = 0x11, // the least input voltage
    flags = 0x14,
    revision = 0x1B,
};
// Each colour has two bits, one for each of its outputs. idle has none of them, so writing it
// alone lights nothing. It does hold option; without that bit 0x50 becomes 0x10, which the
// flashlight may use.
enum Enable : unsigned { cool = 0x03, warm = 0x0C, both = cool | warm, option = 0x40, idle = 0x50 };
constexpr unsigned untouched = 0x80; // the configuration after power-on
constexpr double least_torch_current = 0.525;
constexpr std::uintptr_t pre_flash_pin = 0x22BAE800C;

// Register and value, written from first to last. The first entry already replaces 0x80 in the
// configuration, so from then on IsPowerOn answers true and Reset leaves the chip alone.
constexpr std::uint8_t start_up[][2] = {{0x00, 0x7A}, {0x01, 0x50}, {0x02, 0x00}, {0x03, 0x0F},
                                        {0x04, 0x0A}, {0x05, 0x00}, {0x06, 0x00}, {0x07, 0x00},
                                        {0x08, 0x00}, {0x09, 0x00}, {0x0A, 0x00}, {0x0B, 0x00},
                                        {0x0C, 0x00}, {0x0D, 0xE1}, {0x0E, 0x0F}, {0x0F, 0x04},
                                        {0x11, 0x93}, {0x12, 0x39}, {0x13, 0x0B}};

} // namespace
} // namespace lm3567

// The torch limits are milliamperes times one, but mainFlash is amperes times one: 5 * one / 2 is
// 2.5 A. That is why PairsOfWarmth multiplies the main limit by 1000 and the pre-flash limit not.
constinit const CStrobeDualLED::Row CStrobeLM3567::row = {.leds = led::lm3567,
                                                          .id = 0x3567,
                                                          .address = 0x65,
                                                          .torch = 100 * one,
                                                          .flashlight = 144 * one,
                                                          .mainFlash = 5 * one / 2,
                                                          .mostTorchCurrent = 180,
                                                          .manualFlashCurrent = 1248,
                                                          .duration = 150,
                                                          .quiet = true};

CStrobeDriver* CStrobeLM3567::IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                         unsigned long) {
    // On such a board with a strobe connection, the wired bus replaces the one the caller gave,
    // for the probe and for the driver.
    if (camera::board_traits().gosk_flash &&
        CBoardServices::ConnectivitiesGet(0)->i2c[I2C_FLASH_STROBE0] >= 0)
        bus = WiredBus(0);
    const auto revision = Registers{bus, row.address}.Probe(lm3567::revision);
    if (!revision) return nullptr;
    CStrobeDriver* const hDriver =
        pellum::create<CStrobeLM3567>("hDriver != 0", name, parent, bus, *revision);
    return hDriver;
}

CStrobeLM3567::CStrobeLM3567(const char* name, CObject* parent, CSMBusController* bus,
                             std::uint8_t revision)
    : CStrobeDualLED(name, parent, bus, row), flashlightEnable_(lm3567::idle) {
    // This writes idle, so the output bits are clear when Reset checks them. The revision has to
    // be stored before Reset too, because HasFineSteps reads it from auxFlag_.
    PowerOff();
    auxFlag_ = revision;
    Reset();
}

// --- values --------------------------------------------------------------------------------------

led::Both CStrobeLM3567::TorchCodes(std::array<double, 2> milliamperes) const {
    // The limit is for one output. A current above 180 mA skips the scale and gets the highest
    // code, 0xFF.
    const auto code = [&](double current) {
        return current > row.mostTorchCurrent ? 0xFF : mixer_.scale(led::torch).nearest(current);
    };
    return {code(milliamperes[0]), code(milliamperes[1])};
}

led::Both CStrobeLM3567::FlashCodes(std::array<double, 2> milliamperes) const {
    const led::Scale& scale = mixer_.scale(led::flash);
    return {scale.nearest(milliamperes[0]), scale.nearest(milliamperes[1])};
}

CStrobeDualLED::Pairs CStrobeLM3567::PairsOfWarmth(unsigned percent) const {
    const auto share = [&](double limit) -> std::array<double, 2> {
        // Divided by 200 and not 100, since each colour's share is split between two outputs. With
        // a limit of 100 mA and 30 percent, each cool output gets 35 mA and each warm one 15 mA.
        return {limit * (100 - percent) / 200 / one, limit * percent / 200 / one};
    };
    return {TorchCodes(share(preFlashCurrentLimit_)).pair(),
            FlashCodes(share(1000.0 * mainFlashCurrentLimit_)).pair()};
}

unsigned int CStrobeLM3567::gStrLookup(unsigned int cpre, unsigned int cstr) {
    const led::Both asked = mixer_.scale(led::flash).currents(cstr);
    const auto limited = [&](unsigned current) {
        // Adding 0.5 before truncating rounds to the nearest whole milliampere, so 10.6 becomes
        // 11.
        return std::trunc(MainFlashFactor() * current + 0.5);
    };
    return mixer_.gain(cpre, FlashCodes({limited(asked.cool), limited(asked.warm)}).pair());
}

// --- start and rest ------------------------------------------------------------------------------

bool CStrobeLM3567::IsP1Board() {
    const auto word = [](std::size_t number) {
        std::uint32_t value = 0;
        CEnvironment::instance->BootArg(number, &value);
        return value;
    };
    const std::uint32_t revision = word(13);
    const camera::BoardTraits& board = camera::board_traits();
    // The revision is checked against 16 before it is used as a shift, so the all-ones value never
    // gets that far. With all ones, word 12 decides instead.
    return board.gosk_flash &&
           (word(0) >> 20 & 1 || (revision < 16 && board.p1_revisions >> revision & 1) ||
            (revision == 0xFFFFFFFF && word(12) == 1));
}

void CStrobeLM3567::PinSet(bool high) {
    if (camera::board_traits().gosk_flash)
        arch::write32(lm3567::pre_flash_pin, high ? sensor_pin_high : 0);
}

// An empty answer also differs from 0x80, so a chip that can't be read counts as set up.
bool CStrobeLM3567::IsPowerOn() { return chip_.Read(lm3567::configuration) != lm3567::untouched; }

int CStrobeLM3567::Reset() {
    using namespace lm3567;
    if (IsPowerOn()) return 0;
    // A chip with an output on, or a torch this driver has noted, keeps its registers. The status
    // is still read and powerOn_ still set.
    if ((chip_.Read(enable).value_or(0) & both) == 0 && !torchOn_) {
        for (const auto& [reg, value] : start_up)
            chip_.Write(reg, value);
        // Has to follow the table, whose own value for this register it replaces. The same holds
        // for the configuration of a P1 board below.
        if (HasFineSteps()) chip_.Write(ivfm, 0xA1);
        if (IsP1Board()) {
            chip_.Write(configuration, 0x62);
            CLogger::Print("LM3567:%s P1 Board Rev Detected, ILIM=2A\n", __func__);
        }
    }
    const unsigned status = StrobeNTCStatusGet();
    PELLUM_MESSAGE(debugLevel_, "Stat1:0x%x", status);
    powerOn_ = true;
    return 0;
}

/// Waits for the chip only while it shines: a main flash ends by itself, and its frame is urgent.
int CStrobeLM3567::Standby(bool enter) {
    if (enter)
        torchOn_ ? chip_.WriteSurely(lm3567::enable, lm3567::idle)
                 : chip_.Write(lm3567::enable, lm3567::idle);
    PinSet(false);
    NoteDark();
    return 0;
}

void CStrobeLM3567::PowerOn() {
    Reset();
    // Reset returns early, without setting this, when the chip is already set up.
    powerOn_ = true;
    Standby(true);
}

void CStrobeLM3567::PowerOff() {
    Standby(true);
    powerOn_ = false;
}

void CStrobeLM3567::UpdateStrobeOverrides() {
    using namespace lm3567;
    // With the driver noted as off and the chip set up, nothing is written. SetPreFlash and
    // SetTorch set powerOn_ before they call, and so get past this.
    if (!powerOn_ && IsPowerOn()) return;
    chip_.Write(ntc_input, ledEnable_ ? 0x0F : 0);
    flashlightEnable_ = strobeOverrideC_ != 0 ? idle & ~option : idle;

    // An override is a small number of steps, or else millivolts.
    if (const std::uint32_t given = strobeOverrideA_; given != 0) {
        // 2 means 250 mV and other values up to 9 are hundreds, so 3 means 300 mV. The register
        // counts steps of 50 mV from 250: 600 mV gives 7, and 1000 mV gives 15, the most that four
        // bits hold.
        std::uint32_t millivolts = given == 2 ? 250 : given <= 9 ? given * 100 : given;
        if (millivolts < 250 || millivolts > 1000) {
            CLogger::Print("Error: Improper NTC Override value: %d\n", given);
            millivolts = CBoardServices::GetDeviceStrobeNTCVoltageMap();
        }
        chip_.Write(ntc_threshold, (millivolts - 250) / 50);
    }
    const std::uint32_t given = strobeOverrideB_, step = HasFineSteps() ? 50 : 100;
    // The field has four bits above two fixed ones, so the range ends 15 steps above 2500 mV: at
    // 3250 with fine steps, else at 4000. The usual 2900 mV is 4 coarse steps and gives 0x92, or 8
    // fine ones and gives 0xA2.
    std::uint32_t millivolts = given == 0 ? 2900 : given < 8 ? 2500 + given * step : given;
    if (millivolts < 2500 || millivolts > 2500 + 15 * step) {
        CLogger::Print("Error: Improper IVFM Override value: %d\n", given);
        millivolts = CBoardServices::GetDeviceStrobeIVFMVoltageMap();
    }
    chip_.Write(ivfm, 0x82 | (millivolts - 2500) / step << 2);
}

// --- light ---------------------------------------------------------------------------------------

void CStrobeLM3567::WriteTorch(led::Both codes, unsigned enable) {
    constexpr unsigned torch_modes = 0xAA0F;
    // The codes go first, so that the outputs come on at their new brightness. Each is copied to
    // both outputs of its colour: cool 0x12 and warm 0x34 make 0x12123434. They must fit a byte,
    // or they would spill into their neighbours.
    chip_.Write(lm3567::torch_codes, codes.cool * 0x01010000 | codes.warm * 0x0101, 4);
    // The enable byte leads, and the two mode bytes go to the registers after it. Without an
    // output bit this write puts the light out, so it takes the surer way.
    const unsigned value = enable << 16 | torch_modes;
    (enable & lm3567::both) == 0 ? chip_.WriteSurely(lm3567::enable, value, 3)
                                 : chip_.Write(lm3567::enable, value, 3);
    torchRegister_.fill(codes.pair());
}

unsigned CStrobeLM3567::Shine(unsigned cpre, std::uint32_t override, std::uint32_t limit,
                              std::uint32_t ratio) {
    using namespace lm3567;
    led::Both codes = {std::min(cpre >> 8, 0x7Fu), std::min(cpre & 0xFF, 0x7Fu)};
    const led::Both asked = mixer_.scale(led::torch).currents(cpre);
    unsigned lit = both;
    // The asked codes go out unchanged only if nothing alters them: no override, the usual limit,
    // a full ratio, and 50 mA for one cool and one warm output together, which is 100 mA for all
    // four. Otherwise they are turned into currents, scaled and looked up again. Half the limit
    // makes 30 mA into 15.
    if (override != 0 || limit != row.torch || asked.sum() != 50 || ratio != one) {
        const double factor = static_cast<double>(limit) / row.torch * ratio / one;
        const auto currents = override != 0 ? Halves(override)
                                            : std::array{std::trunc(factor * asked.cool),
                                                         std::trunc(factor * asked.warm)};
        codes = TorchCodes(currents);
        // A colour with too little current still has its code written, but its outputs aren't
        // enabled. Truncation has already made a scaled current below 1 mA zero.
        lit = (currents[0] >= least_torch_current) * cool |
              (currents[1] >= least_torch_current) * warm;
    }
    WriteTorch(codes, idle | lit);
    torchOn_ = true;
    CpreNom = codes.pair();
    return lit;
}

int CStrobeLM3567::SetTorch(unsigned int cpre) {
    if (!IsPowerOn()) {
        powerOn_ = true;
        UpdateStrobeOverrides();
    }
    Shine(cpre, 0, torchCurrentLimit_, torchLimitScale_);
    coolOn_ = warmOn_ = true;
    return 0;
}

int CStrobeLM3567::SetPreFlash(unsigned int cpre) {
    powerOn_ = true;
    UpdateStrobeOverrides();
    // Stays high through the pre-flash until Standby lowers it.
    PinSet(true);
    const unsigned lit =
        Shine(cpre, totalStrobeOverride_.preFlash, preFlashCurrentLimit_, preFlashLimitScale_);
    coolOn_ = (lit & lm3567::cool) != 0;
    warmOn_ = (lit & lm3567::warm) != 0;
    return 0;
}

int CStrobeLM3567::SetStrobe(unsigned int cstr) {
    using namespace lm3567;
    const std::uint32_t override = totalStrobeOverride_.mainFlash;
    const auto amperes = Halves(override);
    const led::Both codes = FlashCodes(
        override != 0 ? std::array{amperes[0] * 1000, amperes[1] * 1000} : MainFlashCurrents(cstr));
    CstrNom = codes.pair();
    const bool keeps = override == 0 && cstr == keepBrightness;
    for (unsigned output = 0; output < 4 && !keeps; ++output)
        chip_.Write(flash_codes + output, output < 2 ? codes.cool : codes.warm);
    // With an override the brightness is written, but the outputs aren't enabled here.
    if (override != 0) return 0;
    chip_.Write(enable, keeps ? idle : idle | both);
    chip_.Write(mode, 0xFF);
    return 0;
}

int CStrobeLM3567::LEDIndividualFlashlightControl(unsigned int levels) {
    NoteDark(); // whatever the torch was
    UpdateStrobeOverrides();
    powerOn_ = true;
    PELLUM_MESSAGE(debugLevel_, "levels: 0x%08x. maxFlashlightCurrent: %d mA", levels,
                   flashlightCurrentLimit_ / one);
    // Milliamperes for one step of a level. Level bytes of 0x80 and 0x40 ask for 128 and 64 of
    // these units. If all four bytes are 0, no output is enabled and the write puts the light out.
    const double unit =
        static_cast<double>(flashlightCurrentLimit_) / one / FlashlightDivisor(levels);
    const led::Both codes = TorchCodes({unit * (levels >> 24), unit * (levels >> 16 & 0xFF)});
    PELLUM_MESSAGE(debugLevel_, "LED Register values: 0x%x 0x%x ", codes.cool, codes.warm);
    torchOn_ = levels != 0;
    coolOn_ = (levels & 0xFF00FF00) != 0;
    warmOn_ = (levels & 0x00FF00FF) != 0;
    WriteTorch(codes, flashlightEnable_ | coolOn_ * lm3567::cool | warmOn_ * lm3567::warm);
    return StrobeNTCStatusGet();
}

unsigned char CStrobeLM3567::StrobeNTCStatusGet() {
    // The bits of the table below and no others. Bits 0x08, 0x20 and 0x80 raise no error, yet the
    // caller gets them in the low byte. Faults above that byte are only logged, and a failed read
    // counts as no flags.
    constexpr std::uint32_t errors = 0x3FFF57;
    static constexpr Fault faults[] = {{0x200000, "GSMTxFault"},
                                       {0x100000, " IndCurrLmt"},
                                       {0x0F0000, " StrobeTimeout"},
                                       {0x8000, " ULVO"},
                                       {0x4000, " OVP"},
                                       {0x2000, " BoostShort"},
                                       {0x1000, " IVFM_Trip"},
                                       {0x0800, " LED4Short"},
                                       {0x0400, " LED3Short"},
                                       {0x0200, " LED2Short"},
                                       {0x0100, " LED1Short"},
                                       {0x40, " NTCShort"},
                                       {0x10, " NTCOpen"},
                                       {0x04, " ThermalFault"},
                                       {0x02, " TSB"},
                                       {0x01, " TSD"}};
    const std::uint32_t flags = chip_.Read(lm3567::flags, 3).value_or(0);
    if ((flags & errors) != 0) {
        PELLUM_ERROR(debugLevel_, "Strobe Error: 0x%06X", flags);
        PrintFaults("Strobe", flags, 6, faults);
    }
    return flags & 0xFF;
}
