#include "camera/drivers/CAPACITY/CTuskin.h"

#include "arch/big_endian.h"
#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/CAPACITY/tuskin_registers.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "pellum/check.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace {
namespace wk {

constexpr unsigned short address = 0x66;
using namespace tuskin_registers;

constexpr std::uint32_t identity = 0x015952A0;
constexpr std::uint32_t is_locked = 1 << 2, is_triggered = 1 << 3; // of the status
constexpr std::uint32_t twenty_bits = 0xFFFFF;

constexpr std::uint32_t mode_of(std::uint32_t word) { return word >> 1 & 7; }

struct Setting {
    unsigned short reg;
    const char* line;
};
constexpr Setting settings[] = {
    {identification, "[WK] - WK_REG_R_WK_ASIC_REVID_MEMADDR:  %02x%02x%02x%02x\n"},
    {0x0000, "[WK] - WK_REG_R_AFE_CSENSE_RX_TIA_GAIN_MEMADDR:  %02x%02x%02x%02x\n"},
    {0x0060, "[WK] - WK_REG_R_CSE_SCAN_RATE_SEL_MEMADDR:  %02x%02x%02x%02x\n"},
    {0x00E0, "[WK] - WK_REG_R_CSE_WINDOW_SLOPE_MEMADDR:  %02x%02x%02x%02x\n"},
    {thresholds_1, "[WK] - WK_REG_R_CSE_CAP_THRESH_1_2_MEMADDR:  %02x%02x%02x%02x\n"},
    {thresholds_2, "[WK] - WK_REG_R_CSE_CAP_THRESH_2_3_4_MEMADDR:  %02x%02x%02x%02x\n"},
    {thresholds_3, "[WK] - WK_REG_R_CSE_CAP_THRESH_4_MEMADDR:  %02x%02x%02x%02x\n"},
};

bool read(CSMBusController& bus, unsigned short reg, std::span<unsigned char> bytes) {
    return bus.Read(address, HighByteFirst(reg).data(), sizeof(reg), bytes.data(), bytes.size(),
                    bus.defaultTimeout) == SMB_OK;
}

std::optional<std::uint32_t> read(CSMBusController& bus, unsigned short reg) {
    unsigned char b[4];
    if (!read(bus, reg, b)) return std::nullopt;
    return arch::big_endian(b);
}

/// A chip that isn't there is no error of the bus's.
void forgive(CSMBusController& bus) { bus.CounterAdd(-1u); }

template <typename Bytes>
bool is_blank(const Bytes& bytes) {
    return std::all_of(bytes.begin(), bytes.begin() + 8, [](auto byte) { return byte == 0; });
}

/// By Steinhart and Hart's equation.
float celsius_of(const bexil::Thermistor& ntc, int ohms) {
    const auto [a, b, c] = ntc;
    if ((a == 0 && b == 0 && c == 0) || ohms <= 0) return CTuskin::noTemperature;
    const float L = std::log(static_cast<float>(ohms));
    return 1 / (a + b * L + c * L * L * L) - 273.15f;
}

int nominal_ohms(float celsius) {
    constexpr double at_25_degrees = 10'000, kelvin = 25 + 273.15, beta = 3435;
    return arch::saturate<int>(at_25_degrees *
                               std::exp((1 / (celsius + 273.15) - 1 / kelvin) * beta));
}

} // namespace wk
} // namespace

CTuskin* CTuskin::IsAttached(CSMBusController* bus, const char* name, CObject* parent) {
    const auto identity = wk::read(*bus, wk::identification);
    if (!identity) wk::forgive(*bus); // an armed chip may not tell
    if (identity && *identity != wk::identity) {
        CLogger::Print("WK invalid: %x\n", *identity);
        return nullptr;
    }
    unsigned int status = 0;
    if (GetTuskinStatus(bus, &status) != 0) return nullptr;
    if (wk::mode_of(status) > 2 && wk::mode_of(status) != 6) return nullptr;
    CTuskin* const hDriver = pellum::create<CTuskin>("hDriver != 0", name, parent, nullptr, bus,
                                                     static_cast<unsigned short>(status));
    return hDriver;
}

int CTuskin::GetTuskinStatus(CSMBusController* hI2C, unsigned int* status) {
    PELLUM_CHECK(ASSERT, hI2C && status);
    for (int tries = 2; tries > 0; --tries) {
        if (const auto word = wk::read(*hI2C, wk::status)) {
            *status = *word & 0x3FF;
            return 0;
        }
        ISP_delay(0, 1);
        CLogger::Print("WRN: Read WK status FAIL %d\n", tries);
        wk::forgive(*hI2C);
    }
    return 1;
}

CTuskin::CTuskin(const char* name, CObject* parent, void* spare, CSMBusController* hIO,
                 unsigned short status)
    : CDeviceDriverPeripheral(name, parent, 0ul), bus_(hIO), status_(status) {
    PELLUM_CHECK(PRE, hIO != 0);
    PELLUM_TRACE(debugLevel_, "  - %s, %04x, %p %p %p\n", name, status, parent, spare, hIO);
    Reset();
    if (IsUnarmed()) GetOTPMap();
    if (IsUnarmed() || IsTriggered())
        CLogger::Print("WK Cap: %d\n", Capacitance(WK_CAP_START_AND_WAIT));
}

// --- registers and power -------------------------------------------------------------------------

bool CTuskin::IsUnarmed() const { return wk::mode_of(status_) == 0; }
bool CTuskin::IsTriggered() const { return (status_ & wk::is_triggered) != 0; }

std::uint32_t CTuskin::ReadWord(unsigned short reg) const {
    return wk::read(*bus_, reg).value_or(0);
}

void CTuskin::WriteWord(unsigned short reg, std::uint32_t value) const {
    bus_->Write(wk::address, reg, value, bus_->defaultTimeout);
    const int err = bus_->Trigger(true, I2C_UPDATE_UNTIMED, 0);
    PELLUM_CHECK_TEXT(ASSERT, "PELLUM_SUCCESS == err", err == SMB_OK);
}

std::uint32_t CTuskin::Status() {
    unsigned int status = 0;
    GetTuskinStatus(bus_, &status);
    return status;
}

int CTuskin::Reset() {
    PELLUM_TRACE(debugLevel_, " TUSKIN\n");
    CLogger::Print("WK %s: %x\n", IsUnarmed() ? "unarmed" : "armed", status_);
    if (status_ & wk::is_locked) return 0;
    if (IsUnarmed()) WriteWord(wk::arm, armCode);

    std::array<std::uint32_t, std::size(wk::settings)> words;
    for (std::size_t i = 0; i < words.size(); ++i) {
        const auto b = HighByteFirst(words[i] = ReadWord(wk::settings[i].reg));
        PELLUM_MESSAGE(debugLevel_, wk::settings[i].line, b[0], b[1], b[2], b[3]);
    }
    // Four of 20 bits each, packed into the last three.
    const std::uint32_t low = words[4], middle = words[5], high = words[6];
    thresholds_ = {low & wk::twenty_bits, low >> 20 | (middle & 0xFF) << 12,
                   middle >> 8 & wk::twenty_bits, middle >> 28 | (high & 0xFFFF) << 4};
    CLogger::Print("WK CAP thresholds: %05x %05x %05x %05x\n", thresholds_[0], thresholds_[1],
                   thresholds_[2], thresholds_[3]);
    return 0;
}

void CTuskin::PowerOn() {
    PELLUM_TRACE(debugLevel_, " TUSKIN %d\n", powered_);
    powered_ = true;
    if (!IsUnarmed()) return;
    WriteWord(wk::arm, armCode);
    WriteWord(wk::control_mask, wk::power);
    WriteWord(wk::control, wk::power);
}

void CTuskin::PowerOff() {
    PELLUM_TRACE(debugLevel_, " TUSKIN\n");
    powered_ = false;
    if (!IsUnarmed()) return;
    WriteWord(wk::control_mask, wk::power);
    WriteWord(wk::control, 0);
}

// --- the capacitance -----------------------------------------------------------------------------

bool CTuskin::ScanIsDone(int polls) const {
    for (int poll = 0; poll < polls; ++poll) {
        if (poll > 0) pellum::port::sleep(1);
        const std::uint32_t status = ReadWord(wk::scan_status);
        PELLUM_MESSAGE(debugLevel_, "[WK] - scan status:  %x\n", status);
        if (status & 1) return true;
    }
    PELLUM_ERROR(debugLevel_, "capacitance measurement timeout. Bricked? %x\n", status_);
    return false;
}

std::uint32_t CTuskin::ScanResult() const {
    const std::uint32_t result = ReadWord(wk::scan_result), gain = ReadWord(wk::gain_calibration);
    PELLUM_MESSAGE(debugLevel_, "[WK] - WK_REG_R_CSE_STATUS_MEMADDR:  %x", result);
    PELLUM_MESSAGE(debugLevel_, "[WK] - WK_REG_R_AFE_RX_GAIN_CAL_MEMADDR:  %x", gain);
    // The gain is calibrated at two frequencies; the scan's lies a third of the way between them.
    const int capRaw = result & wk::twenty_bits, g200 = gain & 0x3FF, g800 = gain >> 10 & 0x3FF;
    const double gFreq = g200 * 0.04 + (g800 * 0.989 - g200) * 0.04 / 600 * 200;
    const double cStep = gFreq * 1.957842912754752;
    const double capF = cStep * capRaw;
    PELLUM_MESSAGE(debugLevel_,
                   "[WK] - CAP CALC: g200=%d g800=%d gFreq=%f cStep=%f capRaw=%d capF=%f", g200,
                   g800, gFreq, cStep, capRaw, capF);
    return arch::saturate<std::uint32_t>(capF);
}

std::uint32_t CTuskin::Capacitance(eMeasureWKCap kind) {
    PELLUM_TRACE(debugLevel_, " TUSKIN\n");
    if (!IsUnarmed() && !IsTriggered()) return 0;
    if (kind == WK_CAP_RESULT) return ScanIsDone(1) ? ScanResult() : 0;
    if (IsTriggered()) {
        WriteWord(wk::trigger_1, triggerCodes[0]);
        WriteWord(wk::trigger_2, triggerCodes[1]);
        pellum::port::sleep(10);
        return ScanResult();
    }
    WriteWord(wk::control_mask, wk::power | wk::scan);
    WriteWord(wk::control, wk::power | wk::scan);
    if (kind == WK_CAP_START) return 0;
    pellum::port::sleep(3);
    return ScanIsDone(20) ? ScanResult() : 0;
}

// --- the OTP -------------------------------------------------------------------------------------

/// All of it or nothing, so that the next call tries again.
bool CTuskin::OtpRead() {
    unsigned short reg = wk::otp;
    for (std::size_t at = 0; at < bexil::layout_of(otp_).size; at += wk::otp_chunk) {
        const std::size_t size = std::min(wk::otp_chunk, otp_.size() - at);
        if (!wk::read(*bus_, reg, std::span(otp_).subspan(at, size))) {
            otp_ = {};
            return false;
        }
        reg += wk::otp_stride;
    }
    return true;
}

void CTuskin::GetOTPMap() {
    if (IsUnarmed()) PowerOn();
    if (!hasOtp_) hasOtp_ = OtpRead(); // one that was never written is blank, and stays so
    if (!wk::is_blank(serial_) || wk::is_blank(otp_)) return; // the host may still send it
    serial_ = bexil::serial_of(otp_);
    CLogger::Print("[BEXIL] - Serial Number: %s , Build: C%x\n", serial_.data(), GetBexilBuild());
    ntc_ = bexil::thermistor_of(otp_, debugLevel_);
}

const char* CTuskin::GetBexilSN(unsigned long* length) {
    GetOTPMap();
    if (length != nullptr) *length = serial_.size();
    return serial_.data();
}

std::uint8_t CTuskin::GetBexilBuild() {
    if (!hasOtp_) GetOTPMap();
    return otp_[bexil::layout_of(otp_).configuration];
}

void CTuskin::SetBexilParams(const unsigned char* nvm, unsigned int size) {
    PELLUM_CHECK(PRE, size && nvm, return );
    std::copy_n(nvm, std::min<std::size_t>(size, otp_.size()), otp_.begin());
    hasOtp_ = !wk::is_blank(otp_);
    GetOTPMap();
}

const unsigned char* CTuskin::OTPDataGet(unsigned long* length) {
    PELLUM_TRACE(debugLevel_, " TUSKIN\n");
    GetOTPMap();
    bexil::print_report(otp_, serial_, ntc_, debugLevel_);
    if (length != nullptr) *length = otp_.size();
    return otp_.data();
}

// --- the thermistor ------------------------------------------------------------------------------

float CTuskin::TemperatureCal(int ohms) {
    if (wk::is_blank(serial_)) GetOTPMap();
    return wk::celsius_of(ntc_, ohms);
}

float CTuskin::TemperatureCal(float celsius) { return TemperatureCal(wk::nominal_ohms(celsius)); }

std::uint64_t CTuskin::SpecialFn(std::uint64_t cmd, std::uint64_t a, std::uint64_t b,
                                 std::uint64_t c) {
    const auto measured = [this](int ohms) {
        return tried_ ? wk::celsius_of(*tried_, ohms) : TemperatureCal(ohms);
    };
    const auto example = [&](float celsius) {
        CLogger::Print("Example ntc temp cal: %f\n", measured(wk::nominal_ohms(celsius)));
    };
    const auto scaled = [](std::uint64_t value, double unit) {
        return static_cast<float>(static_cast<double>(static_cast<std::int64_t>(value)) / unit);
    };
    if (cmd == 0) {
        Reset();
        CLogger::Print("Tuskin Capacitance: %d\n", Capacitance(WK_CAP_START_AND_WAIT));
    } else if (cmd == 1) {
        GetOTPMap();
    } else if (cmd == 2 && a == 0) {
        for (const float celsius : {51.0f, 15.0f, 40.0f, 50.0f})
            example(celsius);
    } else if (cmd == 2 && a == 1) {
        CLogger::Print("Example ntc R temp cal: %f\n", measured(static_cast<int>(b)));
    } else if (cmd == 2) {
        example(scaled(b - 10'000, 100));
    } else if (cmd == 3) {
        const auto& ntc =
            tried_.emplace(bexil::Thermistor{scaled(a, 1e8), scaled(b, 1e8), scaled(c, 1e8)});
        CLogger::Print("[BEXIL] - NTC Calibration:  a %f, b %f, c %f\n", ntc[0], ntc[1], ntc[2]);
    } else if (cmd == 4) {
        std::array<std::uint8_t, 16> code;
        std::ranges::copy(HighByteFirst(b), std::ranges::copy(HighByteFirst(a), code.begin()).out);
        CLogger::Print(
            "base34 SN: %s\n",
            bexil::base34(code.data(), "base34 input incorrect! %s\n", debugLevel_).data());
    }
    return 0;
}
