// The script player, the cameras' reset and clock lines, and the lists of a device's GPIOs.

#include "camera/drivers/POWER/CPowerSupply.h"

#include "camera/devices/CBoardServices.h"
#include "camera/drivers/RegisterBlock.h"
#include "camera/drivers/time_stamp.h"
#include "pellum/objects/CLogger.h"

namespace {

bool is_rail_token(std::uint32_t token) {
    if (token >= sPowerRailDescr::first && token <= sPowerRailDescr::last) return true;
    CLogger::Print("Unsupported power rail token %x", token);
    return false;
}

} // namespace

void CPowerSupply::sendScript(unsigned long count, const sConfigScript* script) {
    PELLUM_MESSAGE(debugLevel_, "%s: %lu %p, TS: %f \n", NameGet(), count, script,
                   TimeCodeSeconds());
    CBoardServices* const board = CBoardServices::Instance();
    const RegisterBlock lines(baseAddr_);
    for (; count > 0 && script->command != sConfigScript::END; --count, ++script) {
        const auto [argument, value, command] = *script;
        PELLUM_MESSAGE(debugLevel_, "%02x (0x%04x, 0x%02x)\n", command, argument, value);
        switch (command) {
        case sConfigScript::WRITE:
        case sConfigScript::WRITE_TOO:
            ScriptWrite(argument, value);
            break;
        case sConfigScript::DELAY:
            ISP_delay(0, value);
            break;
        case sConfigScript::RESET_LINE:
            if (board != nullptr) lines.write(board->GetDeviceSensorResetMap(argument), value);
            break;
        case sConfigScript::CLOCK_LINE:
            if (board != nullptr) lines.write(board->GetDeviceSensorClockMap(argument), value);
            break;
        case sConfigScript::GPIO:
            if (board != nullptr) board->GpioSet(argument, value != 0);
            break;
        default:
            ScriptUnknown(command);
        }
    }
}

void CPowerSupply::ScriptUnknown(std::uint8_t command) {
    PELLUM_ERROR(debugLevel_, "%s: unknown script cmd %x\n", NameGet(), command);
}

std::uint32_t CPowerSupply::ResetLine(unsigned long line) const {
    return RegisterBlock(baseAddr_).read(CBoardServices::GetDeviceSensorResetMap(line));
}

std::uint32_t CPowerSupply::ClockLine(unsigned long line) const {
    return RegisterBlock(baseAddr_).read(CBoardServices::GetDeviceSensorClockMap(line));
}

/// A laser shines only under its sensor's pulses.
bool CPowerSupply::ProjectorCut() {
    Play({power_script::hold_reset(IR_CAM_CH)});
    return false;
}

void CPowerSupply::Report(const char* format, std::uint32_t number) const {
    CLogger::Print(format, NameGet(), TimeCodeSeconds(), number);
}

void CPowerSupply::ReportWindow() const { CLogger::Print("Addr: %p\n", baseAddr_); }

void CPowerSupply::PowerRailMapping(const void* pwrRails, sPowerRailInfo* powerRailMap) {
    PELLUM_CHECK(PRE, pwrRails, return );
    PELLUM_CHECK(PRE, powerRailMap, return );
    auto& gpio = powerRailMap->gpio;
    for (auto* rail = static_cast<const sPowerRailDescr*>(pwrRails); rail->token != rail->end;
         ++rail) {
        if (!is_rail_token(rail->token)) continue;
        // The first two tokens have the last two fields.
        const std::size_t field = (rail->token - rail->first + gpio.size() - 2) % gpio.size();
        gpio[field] = static_cast<std::uint16_t>(rail->gpio);
    }
}

bool CPowerSupply::ForceTurnOnPowerRail(bool on, const sPowerRailDescr* pwrRailDescr) {
    PELLUM_CHECK(PRE, pwrRailDescr, return false);
    bool done = false;
    for (const sPowerRailDescr* rail = pwrRailDescr; rail->token != rail->end; ++rail)
        done = is_rail_token(rail->token) &&
               CBoardServices::Instance()->GpioSet(rail->gpio & 0xFFFF, on);
    return done;
}
