#pragma once
// The host's side of the services that speak in HID reports: proximity, light, touch and charging.

#include "alwayson/light/wire.h"
#include "alwayson/proximity/wire.h"
#include "alwayson/touch/wire.h"
#include "chip/devices/hub/proximity_front_end.h"
#include "chip/host/hub/hub_host.h"

namespace chip::hub {

template <typename... Values>
Response set_report(HubHost& hub, std::string_view service, std::uint8_t id,
                    const Values&... values) {
    return hub.command(service, zeph::command::set_report, pack(id, values...));
}
/// The reply comes without its id.
Response get_report(HubHost& hub, std::string_view service, std::uint8_t id);

/// An input report of the proximity service, if it is of that kind.
template <typename Wanted>
std::optional<Wanted> proximity_report(const Bytes& payload) {
    if (payload.size() != sizeof(Wanted) || unpack<std::uint8_t>(payload) != Wanted::id)
        return std::nullopt;
    return unpack<Wanted>(payload);
}

/// One line for an input report of those services; empty for any other report.
std::string describe_input(const Report& report);

/// What a factory would measure of this front end behind its glass. The level is 1, 2 or 3.
zeph::proximity::CalibrationBlock proximity_calibration(const ProximityFrontEnd& part, int level);
/// Makes its bytes sum to 0.
void balance(zeph::proximity::CalibrationBlock& block);
/// For the modelled light sensors: 500 ms at the highest gain are the reference.
zeph::light::CalibrationBlock light_calibration();

} // namespace chip::hub
