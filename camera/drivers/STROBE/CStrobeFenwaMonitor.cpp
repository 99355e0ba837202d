// What the dot projector says about itself: faults, state and temperatures. Heat cuts it off.

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/CAPACITY/CBrell.h"
#include "camera/drivers/CAPACITY/CTuskin.h"
#include "camera/drivers/STROBE/CStrobeFenwa.h"
#include "camera/drivers/STROBE/fenwa_registers.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

namespace reg = fenwa_registers;

namespace {

constexpr eProjectorComponent laser_driver{0};
constexpr unsigned dumped = 0xFFFE; ///< in place of a state

} // namespace

// --- faults --------------------------------------------------------------------------------------

unsigned int CStrobeFenwa::InterruptCheck(CStrobeDriver* driver) {
    if (driver == nullptr) return 0;
    const unsigned long long time = Now();
    ProjectorError now = {};
    unsigned first = 0;
    report_.tuskinStatus = report_.brellStatus = 0;
    for (std::size_t i = 0; i < now.faults.size(); ++i) {
        constexpr u8 ignored = 0x40; // of the first register
        const u8 address = reg::faults[i];
        const u8 found = now.faults[i] = Read(address).value_or(0) & (i == 0 ? ~ignored : 0xFF);
        if (found == 0) continue;
        CLogger::Error("Fenwa ", "ERR:", 1, " @ %x = %x, timeStamp %llu\n", address, found, time);
        if (first == 0) first = address << 8 | found;
    }
    if (now.Has(now.of_tuskin) && tuskin_ != nullptr) {
        report_.tuskinStatus = tuskin_->Status();
        report_.tuskinCapacitance = tuskin_->Capacitance(WK_CAP_START_AND_WAIT);
        CLogger::Error("WK ", "Cap:", 1, " %d\n", report_.tuskinCapacitance);
    }
    if (now.Has(now.of_brell) && brell_ != nullptr) report_.brellStatus = brell_->Status();
    const auto measure = [this](u8 address, u16& throttle) {
        u8 bytes[2];
        if (Read(address, bytes)) throttle = static_cast<u16>(bytes[0] | bytes[1] << 8);
    };
    if (now.Has(now.throttled_2)) measure(reg::throttle_2, report_.throttle[1]);
    if (now.Has(now.throttled_1)) measure(reg::throttle_1, report_.throttle[0]);
    // The chip disarms itself, but not at a mere warning.
    if (first != 0) {
        report_.faults = now.faults;
        Arm(false);
    }
    for (const auto& [place, address] : {std::pair{&report_.ccState, reg::cc_state},
                                         {&report_.ccStatus, reg::cc_status},
                                         {&report_.hsmState, reg::state}})
        *place = Read(address).value_or(*place);
    if (first != 0)
        CLogger::Error("Fenwa ", "CC ", 1, "state %02x status %02x HSM %02x\n", report_.ccState,
                       report_.ccStatus, report_.hsmState);
    else if (tellsNoFault_)
        CLogger::Print("No interrupt triggerred.\n");
    return first;
}

int CStrobeFenwa::GetProjectorErrors(ProjectorError* pErr) {
    PELLUM_CHECK(ASSERT, pErr);
    *pErr = report_;
    return 0;
}

// --- state ---------------------------------------------------------------------------------------

/// As the capture filter waits for it: 1 and 2 on the way, 3 and 4 ready.
unsigned int CStrobeFenwa::ProjectorState(bool dump) {
    constexpr unsigned onTheWay = 1, ready = 3;
    if (dump) {
        const auto hex = [this](u8 address) { return Read(address).value_or(0); };
        u8 masks[5] = {};
        Read(reg::masks, masks);
        const auto& latched = report_.faults;
        CLogger::Log("PROJECTOR State: {st %02x rp %02x pd %02x sd %02x}, lat {%02x %02x %02x %02x "
                     "%02x}, msk {%02x %02x %02x %02x %02x} %02x\n",
                     report_.hsmState, hex(reg::pulse_count), hex(reg::cleared_at_reset),
                     hex(reg::arm), latched[0], latched[1], latched[2], latched[3], latched[4],
                     masks[0], masks[1], masks[2], masks[3], masks[4], hex(reg::state));
        return dumped;
    }
    if (!IsAllowedOn() || ioCtrl_ == CBoardServices::Instance()->DummyInstanceGet()) return ready;
    const auto state = Read(reg::state);
    if (!state) return onTheWay;
    const unsigned step = *state >> 2;
    return step == 0                 ? 0
           : step < 12 || step == 16 ? 1
           : step < 14               ? 2
           : step < 16               ? step - 11u
                                     : dumped;
}

int CStrobeFenwa::GetProjectorStatus(eProjectorComponent component, bool) {
    if (component == laser_driver) return 0;
    if (tuskin_ == nullptr) return -1;
    return static_cast<int>(report_.tuskinStatus = tuskin_->Status());
}

unsigned char CStrobeFenwa::StrobePulseCountGet(bool refresh) {
    if (refresh) {
        pulseCountPrevious_ = pulseCount_;
        pulseCount_ = Read(reg::pulse_count).value_or(pulseCount_);
    }
    return pulseCount_ >> 2;
}

// --- temperatures --------------------------------------------------------------------------------

CStrobeFenwa::Temperatures CStrobeFenwa::GetTemperature(bool ofModule, bool prints) {
    const u8 first = ofModule ? reg::module_thermometer : reg::chip_thermometer;
    std::array<u8, 4> bytes = {};
    if (!Read(first, bytes)) {
        PELLUM_ERROR(debugLevel_, "Read temperature failed 0x%02x\n", first);
        bytes = {};
    }
    if (prints)
        CLogger::Print("FENWA - %s: %02x %02x %02x %02x\n", __func__, bytes[0], bytes[1], bytes[2],
                       bytes[3]);
    const auto [a, b, c] = fenwa::unpack(bytes);
    if (!ofModule) return {fenwa::chip_celsius(b), fenwa::chip_celsius(c), fenwa::chip_celsius(a)};
    const auto celsius = [this](unsigned code) {
        if (code == 0) return fenwa::unread;
        const float measured =
            tuskin_ != nullptr ? tuskin_->TemperatureCal(fenwa::ohms_of(code)) : fenwa::unread;
        return fenwa::is_read(measured) ? measured : fenwa::module_celsius(code);
    };
    return {celsius(a), celsius(b), celsius(c)};
}

void CStrobeFenwa::Measure(bool readsBrell) {
    // The chip itself three times at first, and then every fourth time.
    if (dieReadPhase_ <= 2) die_ = GetTemperature(false);
    dieReadPhase_ = dieReadPhase_ == 5 ? 2 : dieReadPhase_ + 1;
    module_ = GetTemperature(true);
    module_.active = active_.Add(module_.active, fenwa::is_read(module_.Latest()));
    // One that was hot has to be seen cool, and nobody else may ask again.
    if ((readsBrell || thermalOff_) && brell_ != nullptr)
        brellCelsius_ = static_cast<float>(brell_->GetTemperature(true));
}

/// One whose temperature can't be read is taken for hot.
void CStrobeFenwa::FollowHeat() {
    const auto isCool = [](float celsius) {
        return fenwa::is_read(celsius) && celsius < fenwa::cool_again;
    };
    const float module = module_.Latest();
    const bool isModuleHot = module >= fenwa::too_hot || active_.IsBlind();
    const bool isHot = isModuleHot || brellCelsius_ >= fenwa::too_hot;
    if (isHot && !thermalOff_) {
        ProjectorModeControl(&fenwa::off);
        LEDTorchControl(arm);
        thermalOff_ = overheatEvent_ = true;
        protection_.Restart();
        if (isModuleHot)
            CLogger::Log("FENWA thermal (%llu) - NTC overheated %f. Projector is OFF!\n", Now(),
                         module);
        else
            CLogger::Log("FENWA thermal (%llu) - BL  overheated %f. Projector is OFF!\n", Now(),
                         brellCelsius_);
    }
    if (thermalOff_ && !isHot && (isCool(module_.idle) || isCool(module_.active)) &&
        isCool(brellCelsius_)) {
        thermalOff_ = false;
        CLogger::Print("FENWA thermal (%llu) - NTC cool down  %f, %f. Projector back ON.\n", Now(),
                       module_.active, brellCelsius_);
    }
}

bool CStrobeFenwa::ProjectorTemperatureReadGet(sProjectorTemperature* t) {
    if (t == nullptr) return false;
    if (!t->useCached) Measure(t->readBrell);
    if (!armed_) Update(reg::wake, reg::wake_up); // or it wouldn't measure
    const float all[] = {module_.standby, module_.idle, module_.active, die_.standby,
                         die_.idle,       die_.active,  brellCelsius_};
    std::ranges::copy(all, t->temperatures);
    PELLUM_TRACE(debugLevel_, "{%f, %f, %f}, {%f, %f, %f}, %f\n", all[0], all[1], all[2], all[3],
                 all[4], all[5], all[6]);
    FollowHeat();

    constexpr u8 module = 2, brell = 4;
    t->shutdownCause = 0;
    if (thermalOff_ && module_.Latest() >= fenwa::too_hot) t->shutdownCause |= module;
    if (thermalOff_ && brellCelsius_ >= fenwa::too_hot) t->shutdownCause |= brell;
    t->warning = static_cast<u8>(t->shutdownCause);
    if (fenwa::is_read(module_.active) && module_.active <= fenwa::frost) t->warning |= module;
    return true;
}

// --- validation ----------------------------------------------------------------------------------

#define COMPLAIN(text, ...)                                                                        \
    CLogger::Print("CStrobeFenwa ValidateConfigB0 - " text "\n", __VA_ARGS__)

unsigned int CStrobeFenwa::ValidateConfig(int checkPulses) {
    enum Failure : unsigned {
        brellFault = 0x2000,
        ccFault = 0x4000,
        latchedFault = 0x8000,
        noPulse = 0x10000,
        isSpared = 0x20000,
        wasHot = 0x40000
    };
    const fenwa::Currents& it = context_.currents;
    const auto code = [&](fenwa::Channel channel) -> unsigned {
        return fenwa::current_code(channel, it[channel]);
    };
    const auto hex = [this](u8 address) -> unsigned { return Read(address).value_or(0); };
    const struct {
        unsigned expected, actual, bit;
        const char* text;
    } registers[] = {
        {0x30, hex(reg::state) & 0xF0, 0x400, "Device state validation (Not Active)"},
        {context_.Selected(), hex(reg::selection), 0x4, "Context A Channel Select A/B validation"},
        {0x80, hex(reg::selection_c), 0x8, "Context A Channel Select C validation"},
        {unsigned(std::max<int>(written_[reg::followers], 0)), hex(reg::followers), 0x10,
         "Context A Channel Select A/B 34 validation"},
        {code(fenwa::A0), hex(reg::currents), 0x20, "Context A IOUT0 validation"},
        {code(fenwa::B0), hex(reg::currents + 1), 0x40, "Context A IOUT1 validation"},
        {code(fenwa::B1), hex(reg::currents + 2), 0x80, "Context A IOUT2 validation"},
    };
    const unsigned followers = registers[3].actual;

    unsigned failures = 0;
    if (tuskin_ != nullptr) report_.tuskinStatus = tuskin_->Status();
    const unsigned brellStatus = brell_ != nullptr ? brell_->Status() : 0;
    if (brellStatus != 0) {
        COMPLAIN("Failed BL Status! (0x%02x)", brellStatus);
        failures |= brellFault;
    }
    const auto& f = report_.faults;
    if (f != std::array<u8, 5>{}) {
        COMPLAIN("Failed Fault State! (0x%02x 0x%02x 0x%02x 0x%02x 0x%02x)", f[0], f[1], f[2], f[3],
                 f[4]);
        failures |= latchedFault;
    }
    if ((report_.ccState | report_.ccStatus) != 0) {
        COMPLAIN("Failed CC State! (0x%02x 0x%02x)", report_.ccState, report_.ccStatus);
        failures |= ccFault;
    }
    if (isProtected_) {
        COMPLAIN("Projector is in SW protected mode! (%d)", isProtected_);
        failures |= isSpared;
    }
    if (overheatEvent_) {
        COMPLAIN("%s", "Projector had an overheat event!");
        failures |= wasHot;
    }
    if (checkPulses < 1) {
        COMPLAIN("Skipping strobe count validation! (%d)", checkPulses);
    } else if (pulseCount_ >> 2 == pulseCountPrevious_ >> 2) {
        COMPLAIN("Failed strobe count validation! (%d %d %d)", checkPulses, pulseCount_ >> 2,
                 pulseCountPrevious_ >> 2);
        return failures | noPulse;
    }
    if (failures != 0) return failures;

    for (const auto& [expected, actual, bit, text] : registers)
        if (expected != actual) {
            COMPLAIN("Failed %s! (Expected:%x Actual:%x)", text, expected, actual);
            return bit;
        }
    for (unsigned i = 0; i < 2 && followers != 0; ++i) {
        const unsigned expected = fenwa::follower_code(it[fenwa::S0 + i]);
        const unsigned actual = hex(static_cast<u8>(reg::follower_currents + i));
        if (expected == actual) continue;
        COMPLAIN("Failed Context A IOUT%u validation! (Expected:%x Actual:%x Sel34:%d)", i + 3,
                 expected, actual, followers);
        return 0x100 << i;
    }
    return 0;
}
