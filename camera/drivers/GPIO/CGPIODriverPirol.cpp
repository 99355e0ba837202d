#include "camera/drivers/GPIO/CGPIODriverPirol.h"

#include "camera/drivers/POWER/Pirol/PirolBus.h"
#include "camera/drivers/POWER/Pirol/pirol_registers.h"
#include "pellum/check.h"
#include "pellum/link/HostMemory.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <cstring>
#include <iterator>

using namespace pirol_registers;

namespace {

constexpr unsigned short pirol_pin_registers[] = {
    flash_enable,  wide_switch,   tele_switch,  front_switch, infrared_switch, projector_enable,
    io_supply,     switch_912,    brell_status, switch_916,   tuskin_status,   lens_supply,
    ldo_4,         ldo_9,         ldo_10,       ldo_15,       ldo_17,          ldo_18,
    ldo_19,        ldo_20,        ldo_21,       ldo_22,       regulator_30d,   regulator_30e,
    regulator_311, regulator_314,
};
constexpr unsigned int pirol_switches = 11; // the other pins are regulators

namespace adc {

enum Kind : std::uint8_t { voltage, current, temperature };
struct Scale {
    Kind kind;
    std::int16_t offset, gain;
};
constexpr Scale battery = {voltage, 2500, 6105}, heat = {temperature, 3370, -894};
constexpr Scale low = {voltage, 0, 3663}, middle = {voltage, 0, 12210}, high = {voltage, 0, 17300};
constexpr Scale amps(std::int16_t gain) { return {current, 0, gain}; }

struct Channel {
    unsigned int number;
    Scale scale;
};
constexpr Channel channels[] = {
    {0, battery},     {3, middle},      {10, low},          {16, low},          {18, high},
    {19, amps(1775)}, {20, middle},     {21, amps(2477)},   {22, low},          {23, amps(7490)},
    {24, low},        {25, amps(2093)}, {26, high},         {27, amps(1775)},   {28, low},
    {29, amps(2093)}, {30, high},       {31, amps(1775)},   {32, high},         {33, amps(1775)},
    {34, high},       {35, amps(1775)}, {36, middle},       {37, amps(2477)},   {56, middle},
    {57, amps(117)},  {58, middle},     {59, amps(117)},    {88, heat},         {89, middle},
    {90, middle},     {91, middle},     {100, middle},      {112, heat},        {113, heat},
    {114, heat},      {115, heat},      {116, heat},        {117, heat},        {120, heat},
    {121, heat},      {153, middle},    {185, amps(25600)}, {217, amps(25600)}, {240, middle},
};

constexpr int polls = 6;
constexpr std::uint8_t ready = 1, invalid = 0x80, overflow = 0x40;

float value_of(int raw, Scale scale) {
    const float product = static_cast<float>(raw) * scale.gain;
    switch (scale.kind) {
    case voltage:
        return static_cast<float>(product / 10000.0 + scale.offset);
    case current:
        return static_cast<float>(product / 10.0 + scale.offset * 1000.0);
    default:
        return static_cast<float>(scale.offset / 10.0 + product / 10000.0);
    }
}

} // namespace adc
} // namespace

CGPIODriverPirol::CGPIODriverPirol(const char* name, CObject* parent,
                                   CSMBusController* smb_interface)
    : CGPIODriver(name, parent, 0, std::size(pirol_pin_registers)) {
    CLogger::Print("%s: %lu\n", NameGet(), std::size(pirol_pin_registers));
    PELLUM_CHECK(ASSERT, smb_interface);
    IOControllerSet(smb_interface);
    instance = this;
}

// --- pins ----------------------------------------------------------------------------------------

unsigned short CGPIODriverPirol::RegisterOf(unsigned int pin) {
    PELLUM_CHECK_TEXT(ASSERT, "GpioValid(gpio)", PinValid(pin));
    return pirol_pin_registers[pin];
}

bool CGPIODriverPirol::GpioSet(unsigned int pin, bool level) {
    const unsigned short reg = RegisterOf(pin);
    const auto value =
        static_cast<std::uint8_t>(level | (pin < pirol_switches ? PirolBus::switch_off : 0));
    PirolBus(ioCtrl_).Write(reg, value);
    PELLUM_MESSAGE(debugLevel_, "PirolGPIOSet: 0x%x - 0x%02x\n", reg, value);
    return true;
}

bool CGPIODriverPirol::GpioRead(unsigned int pin) {
    const unsigned short reg = RegisterOf(pin);
    const std::uint8_t value = PirolBus(ioCtrl_).Read(reg);
    PELLUM_MESSAGE(debugLevel_, "PirolGPIOGet: 0x%x%x - 0x%02x\n", reg >> 8, reg & 0xFF, value);
    return (value & 1) != 0;
}

// --- the converter -------------------------------------------------------------------------------

bool CGPIODriverPirol::GetAdcChannel(unsigned int pin, int& voltage, int& current) {
    voltage = current = -1;
    if (pin == 11) {
        voltage = 153;
        current = 185;
    } else if (pin >= 12 && pin <= 21) {
        voltage = static_cast<int>(2 * pin - 6);
        current = voltage + 1;
    } else if (pin == 22 || pin == 23) {
        voltage = pin == 22 ? 10 : 240;
    }
    return voltage >= 0;
}

/// The reading of the selected channel, or -1.
int CGPIODriverPirol::Convert(unsigned int channel) {
    const PirolBus chip(ioCtrl_);
    for (int poll = 1; (chip.Read(adc_status) & adc::ready) == 0; ++poll) {
        pellum::port::sleep(1);
        if (poll < adc::polls) continue;
        PELLUM_ERROR(debugLevel_, "%s: ADC timeout on channel %d\n", NameGet(), channel);
        return -1;
    }
    unsigned char result[2];
    if (!chip.Read(adc_result, result) || (result[0] & adc::invalid) != 0) {
        PELLUM_ERROR(debugLevel_, "%s: Invalid read back (%x) on channel %d\n", NameGet(),
                     result[0], channel);
        return -1;
    }
    if ((result[0] & adc::overflow) != 0) {
        PELLUM_ERROR(debugLevel_, "%s: Overflow read back (%x) on channel %d\n", NameGet(),
                     result[0], channel);
        return -1;
    }
    return chip.Reading(result);
}

float CGPIODriverPirol::GetOutputs(unsigned int channel, bool print) {
    const CScopedLock turn(converter);
    PirolBus(ioCtrl_).Write(adc_select, static_cast<std::uint8_t>(channel));
    const adc::Channel* const row =
        std::ranges::find(adc::channels, channel, &adc::Channel::number);
    if (row == std::end(adc::channels)) {
        PELLUM_ERROR(debugLevel_, "%s unsupported ADC channel %d\n", NameGet(), channel);
        return 0;
    }
    const int raw = Convert(channel);
    if (raw < 0) return 0;
    const float value = adc::value_of(raw, row->scale);
    if (!print) return value;
    if (row->scale.kind == adc::voltage)
        CLogger::Print(" %s: ADC read[%d, %x] = %f mV\n", NameGet(), channel, raw, value);
    else if (row->scale.kind == adc::current)
        CLogger::Print(" %s: ADC read[%d, %x] = %f mA\n", NameGet(), channel, raw, value / 1000);
    else
        CLogger::Print(" %s: ADC read[%d, %x] = %f C\n", NameGet(), channel, raw, value);
    return value;
}

std::uint64_t CGPIODriverPirol::SpecialFn(std::uint64_t code, std::uint64_t a, std::uint64_t count,
                                          std::uint64_t) {
    if (code != adcDump) return 0;
    if (count == 0 && a == allChannels) {
        for (const adc::Channel& channel : adc::channels)
            GetOutputs(channel.number, true);
    } else if (count == 0) {
        GetOutputs(static_cast<unsigned int>(a), true);
    } else if (a != 0) {
        const pellum::HostMemory list(a, count * sizeof(std::uint32_t));
        std::uint32_t channel;
        for (std::size_t at = 0; at < list.bytes().size(); at += sizeof(channel)) {
            std::memcpy(&channel, &list.bytes()[at], sizeof(channel));
            GetOutputs(channel, true);
        }
    }
    return 0;
}
