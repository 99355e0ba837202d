// The dot projector's debug operations. Those that change the chip disarm it first.

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/CAPACITY/CBrell.h"
#include "camera/drivers/CAPACITY/CTuskin.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/STROBE/CStrobeFenwa.h"
#include "camera/drivers/STROBE/fenwa_registers.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <algorithm>

namespace reg = fenwa_registers;

namespace {

constexpr std::uint64_t most_ticks = 1000;

void print_rows(const char* format, std::span<const std::uint8_t> bytes, std::size_t label) {
    for (std::size_t i = 0; i + 4 <= bytes.size(); i += 4)
        CLogger::Print(format, static_cast<unsigned>(label + i), bytes[i], bytes[i + 1],
                       bytes[i + 2], bytes[i + 3]);
}

constexpr const char* register_row = "FENWA -  %02x: %02x %02x %02x %02x\n";
constexpr const char* memory_row = "     %02x: %02x %02x %02x %02x\n";

/// A register and its value. Register 0 waits for a tick.
struct Trim {
    std::uint8_t reg, value;
};
constexpr Trim trims[] = {{reg::trim_access, 1},
                          {0xE0, 0x00},
                          {0xE2, 0x04},
                          {0xE3, 0xAA},
                          {0xE4, 0x00},
                          {0xE5, 0x00},
                          {0xE6, 0x40},
                          {0xE7, 0x1C},
                          {0xE8, 0x13},
                          {0xE9, 0x1C},
                          {0xEA, 0x2D},
                          {},
                          {0xEB, 0x02},
                          {0xEC, 0xAE},
                          {0xED, 0x3C},
                          {0xEE, 0x29},
                          {0xEF, 0xFF},
                          {0xF0, 0x2C},
                          {0xF1, 0x1E},
                          {0xF2, 0x67},
                          {0xF3, 0x20},
                          {0xF4, 0x40},
                          {0xF5, 0x60},
                          {0xF6, 0xA8},
                          {},
                          {0xF7, 0x61},
                          {0xF8, 0x96},
                          {0xF9, 0x00},
                          {0xFA, 0x00},
                          {0xFB, 0x80},
                          {0xFC, 0x75},
                          {0xFD, 0xED},
                          {0xFE, 0x0D},
                          {0xFF, 0xF0},
                          {0xCA, 0xF0},
                          {0xCB, 0x77},
                          {0xCC, 0xFA},
                          {},
                          {0xCD, 0x1B},
                          {0xD0, 0x60},
                          {0xD1, 0xC2},
                          {0xD2, 0x5F},
                          {0xD3, 0x89},
                          {0xD4, 0xA5},
                          {0xD5, 0x1D},
                          {0xD6, 0x72},
                          {0xD7, 0xC2},
                          {}};
constexpr Trim without_cc[] = {{reg::trim_access, 1}, {0xE4, 0x00},          {0xE5, 0x20},
                               {0xE6, 0x40},          {reg::trim_access, 0}, {}};

} // namespace

// --- registers -----------------------------------------------------------------------------------

void CStrobeFenwa::RegDump(const char* title, std::span<const u8> registers) {
    CLogger::Print("B0 %s\n", "RegDump");
    CLogger::Print("FENWA B0 - %s\n", title);
    for (const u8 address : registers)
        CLogger::Print("FENWA -  %02x: %02x\n", address, Read(address).value_or(0));
}

void CStrobeFenwa::RegDump(const char* title) {
    // Some hang the chip when they are read.
    static constexpr struct {
        u8 first, count;
    } readable[] = {{0x00, 32}, {0x20, 32}, {0x40, 32}, {0x60, 27}, {0x7C, 1},  {0x7E, 2},
                    {0x80, 1},  {0x82, 1},  {0x84, 28}, {0xA0, 32}, {0xC0, 32}, {0xE0, 32}};
    constexpr std::size_t shown = 0xF8;
    CLogger::Print("B0 %s\n", "RegDump");
    CLogger::Print("FENWA B0 - %s\n", title);
    std::array<u8, 256> registers;
    registers.fill(0xFF);
    for (const auto& [first, count] : readable)
        Read(first, std::span(registers).subspan(first, count));
    print_rows(register_row, std::span(registers).first<shown>(), 0);
    GetOTPVersion();
    CLogger::Print("\nFENWA B0 OTP:\n");
    print_rows(register_row, otpImage_, reg::otp_window);
}

/// Writes the memory's image back. Its end is a copy of its start, and isn't meant for the
/// registers there.
void CStrobeFenwa::SetDebugEntry(unsigned int enable) {
    constexpr std::size_t burst = 4, end = 0xF0;
    CLogger::Print("B0 %s\n", "SetDebugEntry");
    debugEntry_ = enable;
    if (enable == 0) return;
    Arm(false);
    EnableTestMode(true);
    ChangeOTPPage(1);
    for (std::size_t at = reg::otp_window; at < end; at += burst) {
        const auto first = static_cast<u8>(at);
        const std::size_t count = at + burst - 1 == reg::trim_access ? burst - 1 : burst;
        if (ioCtrl_->Write(address_, &first, 1, &otpImage_[at - reg::otp_window], count,
                           CIOController::defaultTimeout) != SMB_OK)
            break;
        pellum::port::sleep(1);
    }
    ChangeOTPPage(0);
    ForgetWritten();
}

/// Fires with a current of 0, so that the chip finds a broken line.
void CStrobeFenwa::ContinuityCheck(bool reads) {
    static constexpr Setting test[] = {{reg::latch, reg::latch_next},
                                       {reg::followers, 0},
                                       {reg::repeats, 1},
                                       {reg::currents, 0},
                                       {reg::selection, 1}};
    constexpr int testTicks = 50;
    Arm(false);
    const bool isReady = Update(test);
    pellum::port::sleep(1);
    if (isReady && Arm(true)) pellum::port::sleep(testTicks);
    if (reads)
        CLogger::Print("FENWA - %s: Int %02x, State %02x\n", "ContinuityCheck",
                       Read(reg::faults[0]).value_or(0), Read(reg::cc_detail).value_or(0));
    else
        CLogger::Print("FENWA - %s\n", "ContinuityCheck");
    Arm(false);
}

std::uint64_t CStrobeFenwa::ConsistencyCheck() {
    constexpr u64 failed = ~u64{0};
    const unsigned long long time = Now();
    const auto key = Read(reg::arm);
    if (!key) CLogger::Print("Read magic# failed\n");
    if (key && armed_ != (*key == armKey)) {
        CLogger::Print("standbyoff not match %x vs %x @ %llu\n", armed_, *key, time);
        return failed;
    }
    u8 registers[5] = {};
    if (!Read(reg::selection, registers)) {
        CLogger::Print("Read config failed\n");
        return 0;
    }
    for (unsigned i = 0; i < std::size(registers); ++i) {
        const int expected = written_[reg::selection + i];
        const int actual =
            reg::selection + i == reg::selection_c ? registers[i] & 0x7F : registers[i];
        if (expected < 0 || expected == actual) continue;
        CLogger::Print("config not match(%d) %x vs %x @ %llu\n", i, expected, actual, time);
        return failed;
    }
    return 0;
}

// --- commands ------------------------------------------------------------------------------------

std::uint64_t CStrobeFenwa::SpecialFn(std::uint64_t cmd, std::uint64_t a, std::uint64_t b,
                                      std::uint64_t c) {
    enum : u64 { trim, tune, measure, faults, show, memory, brell = 8, tuskin };
    switch (cmd) {
    case trim:
        skipsTrim_ = a != 0;
        return 0;
    case tune:
        return Tune(a, b, c);
    case measure:
        if (!armed_) {
            Update(reg::wake, reg::wake_up);
            pellum::port::sleep(static_cast<int>(b == 0 ? 2 : std::min(b, most_ticks)));
        }
        if (a != ~0u && a != ~u64{0}) {
            const Temperatures it = GetTemperature(a != 0, true);
            const char* const place = a != 0 ? "NTC" : "DIE";
            for (const auto& [name, celsius] :
                 {std::pair{"STB", it.standby}, {"IDL", it.idle}, {"ACT", it.active}})
                if (fenwa::is_read(celsius))
                    CLogger::Print("FENWA - %s Temp(%s): %f C.\n", place, name, celsius);
                else
                    CLogger::Print("FENWA - %s Temp(%s): N/A.\n", place, name);
        }
        return 0;
    case faults:
        return Faults(a, b);
    case show:
        return Show(a, b, c);
    case memory:
        if (a == 0) {
            CLogger::Print("OTP NVM:\n");
            print_rows(memory_row, otpImage_, reg::otp_window);
        } else if (a == 1) {
            if (tuskin_ != nullptr) {
                unsigned long length = 0;
                const unsigned char* const data = tuskin_->OTPDataGet(&length);
                CLogger::Print("BEXIL NVM:\n");
                print_rows(memory_row, {data, length}, 0);
            }
            CLogger::Print("\n    Calibrated Gavrel Current : %d, GAVREL PW: %d uS.\n",
                           limits_.flood.microamperes, limits_.flood.width);
        }
        return 0;
    case brell:
    case tuskin:
        return Companions(cmd, a, b);
    default:
        return 0;
    }
}

std::uint64_t CStrobeFenwa::Tune(u64 a, u64 b, u64 c) {
    const auto play = [this](std::span<const Trim> settings) {
        Arm(false);
        EnableTestMode(true);
        for (const auto& [address, value] : settings)
            if (address == 0)
                pellum::port::sleep(1);
            else
                Update(address, value);
    };

    enum : u64 { trim, entry, noCC, current, width, serial = 6, withoutBus = 0xFFFF };
    // A host may reach this, so it makes no limit looser.
    const auto lower = [](u32& limit, u64 value) {
        limit = static_cast<u32>(std::min<u64>(limit, value));
    };
    if (a == guards.limits) {
        if (b < limits_.currents.size()) lower(limits_.currents[b], c);
    } else if (a == guards.constants) {
        if (b == mostFloods)
            lower(specConstants_[b], c);
        else if (b < specConstants_.size() && (b != floodSpacing || c > specConstants_[b]))
            specConstants_[b] = static_cast<u32>(std::min<u64>(c, ~0u));
    } else if (a == guards.consistency) {
        return ConsistencyCheck();
    } else if (a == guards.testPattern) {
        ProjectorModeControl(&fenwa::modes[2]);
        LEDTorchControl(powerUp);
    } else if (a == trim) {
        play(trims);
        ChipInit();
        ContinuityCheck(true);
    } else if (a == entry) {
        SetDebugEntry(1);
    } else if (a == noCC) {
        play(without_cc);
        CLogger::Print("FENWA: %s - CC disabled\n", "SpecialFn");
    } else if (a == current) {
        u32& most = limits_.flood.microamperes; // 0: none is known
        if (b != 0 && (most == 0 || b < most)) most = static_cast<u32>(std::min<u64>(b, ~0u));
        CLogger::Print("GAVREL DL: %d uA.\n", limits_.flood.microamperes);
    } else if (a == width) {
        lower(limits_.flood.width, b);
        CLogger::Print("GAVREL PW: %d uS.\n", limits_.flood.width);
    } else if (a == serial) {
        SerialPrint();
    } else if (a == withoutBus) {
        Arm(false);
        IOControllerSet(CBoardServices::Instance()->DummyInstanceGet());
    }
    return 0;
}

std::uint64_t CStrobeFenwa::Faults(u64 a, u64 b) {
    enum : u64 { check, report, cached, pulses };
    constexpr u8 brokenLine = 0x24;
    if (a == pulses) return StrobePulseCountGet(true);
    if (a > pulses) return 0;
    if (a == check) {
        if (b == 4) ContinuityCheck(false);
        tellsNoFault_ = true;
        InterruptCheck(this);
        tellsNoFault_ = false;
        return 0;
    }
    if (a == report) {
        InterruptCheck(this);
        if (report_.hsmState == brokenLine) {
            ContinuityCheck(false);
            InterruptCheck(this);
        }
    } else if (report_.hsmState == 0) {
        report_.hsmState = Read(reg::state).value_or(0);
    }

    const ProjectorError& it = report_;
    const auto& fault = it.faults;
    CLogger::Print("Fault Status: 0x%02x 0x%02x 0x%02x 0x%02x 0x%02x\n", fault[0], fault[1],
                   fault[2], fault[3], fault[4]);
    CLogger::Print("CC State:     0x%02x 0x%02x\n", it.ccState, it.ccStatus);
    CLogger::Print("Fenwa State:  0x%02x\n", it.hsmState);
    if (const u8 status = static_cast<u8>(it.brellStatus); status != 0 && status != 0xFF)
        CLogger::Print("Brell State:  0x%02x\n", status);
    if ((it.tuskinStatus & 0x3E9) != 0)
        CLogger::Print("Tuskin State:  0x%04x\n", it.tuskinStatus & 0xFFFF);
    if ((it.throttle[0] | it.throttle[1]) != 0)
        CLogger::Print("Throttle State:  0x%02x 0x%02x\n", it.throttle[0], it.throttle[1]);
    u64 packed = 0;
    for (const u8 byte :
         {fault[0], fault[1], fault[2], fault[3], fault[4], it.ccState, it.ccStatus, it.hsmState})
        packed = packed << 8 | byte;
    return packed;
}

std::uint64_t CStrobeFenwa::Show(u64 a, u64 b, u64 c) {
    static constexpr u8 status[] = {0x07, 0x1C, 0x1D, 0x76, 0x77, 0x78, 0x79, 0x7A, 0x2E},
                        context[] = {0x2E, 0x49, 0x4B, 0x4C, 0x4D, 0x48, 0xE0, 0xE1, 0x54},
                        configuration[] = {0x28, 0x6B, 0x29, 0x2A, 0x31, 0x5F, 0x60, 0x46,
                                           0x47, 0x85, 0x86, 0x87, 0x88, 0x89, 0xBC};
    constexpr u64 estimate = 20;
    if (a == guards.limits) return ioCtrl_->SpecialFn(1, a, 0, 0);
    switch (a) {
    case 0:
        RegDump("Reg Map");
        return 0;
    case 1:
        RegDump("Device Status:", status);
        return 0;
    case 2:
        RegDump("Context Settings:", context);
        return 0;
    case 3:
        RegDump("Device Configuration:", configuration);
        return 0;
    case estimate: {
        const auto field = [c](int shift, u64 mask) { return static_cast<u32>(c >> shift & mask); };
        const fenwa::Currents currents = {field(0, 0xFFFF), field(16, 0xFFFF), field(32, 0xFFFF),
                                          field(48, 0xFF), field(56, 0xFF)};
        CLogger::Print(" : %s %d pulses.\n", currents[fenwa::B1] != 0 ? "Flood" : "Pattern",
                       fenwa::pulses_allowed(currents, b & 0xFFFF, b >> 16 & 0xFFFF, isMoskar_));
        return 0;
    }
    default:
        break;
    }
    const fenwa::Currents& it = context_.currents;
    CLogger::Print("FENWA - %s:\n", "ShowConfig");
    CLogger::Print("FENWA -     Mclk @ %d Hz\n", 12'000'000);
    CLogger::Print("FENWA -     Idle Volt @ %d mV\n", 1100);
    CLogger::Print("FENWA -     Status: %s\n", TorchOnGet() ? "Idle" : "Standby");
    CLogger::Print("FENWA -     Context A : %s\n", context_.isOn ? "Enabled" : "Disabled");
    CLogger::Print("FENWA -         delay %duS, iout0 %duA, iout1 %duA, iout2 %duA, repeat %d\n\n",
                   context_.delay, it[fenwa::A0], it[fenwa::B0], it[fenwa::B1], context_.isOn);
    return 0;
}

std::uint64_t CStrobeFenwa::Companions(u64 cmd, u64 a, u64 b) {
    constexpr u64 ofBrell = 8, status = 4, temperature = 5;
    if (cmd == ofBrell) {
        if (a != guards.removal && a != status && a != temperature) return 0;
        if (brell_ == nullptr) {
            CLogger::Print("Brell not available.\n");
            return 0;
        }
        if (a != guards.removal) return brell_->SpecialFn(1, a, a == temperature, 0);
        brell_ = nullptr;
        brellCelsius_ = fenwa::unread;
        return 0;
    }
    constexpr eProjectorComponent tuskin{1};
    if (a == status) return static_cast<u64>(GetProjectorStatus(tuskin, false));
    if (a > status) return 0;
    if (tuskin_ == nullptr) {
        CLogger::Print("Tuskin not available.\n");
        return 0;
    }
    if (a == 0) tuskin_->PowerOff();
    if (a == 1) tuskin_->PowerOn();
    if (a == 2) tuskin_->Reset();
    if (a != 3) return 0;
    if (b > WK_CAP_RESULT) {
        CLogger::Print("unknown parameter! %llu\n", static_cast<unsigned long long>(b));
        return 0;
    }
    const u32 capacitance = tuskin_->Capacitance(eMeasureWKCap{static_cast<u32>(b)});
    if (b != WK_CAP_START) CLogger::Print("Tuskin Capacitance: %d\n", capacitance);
    return capacitance;
}
