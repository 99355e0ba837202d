#pragma once
// The calibration of stabiliser and focus in modules of the older layout, as far as all of them
// have it in the same form. A record's other fields keep what they hold.

#include "camera/drivers/SENSOR/family/Nvm.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"

#include <array>

namespace imx {

/// What a sensor's driver knows of its module's stabiliser.
struct OisRules {
    std::array<std::int32_t, 2> centre; ///< of the Hall sensors
    std::uint8_t nvmRevision;
    int couplingAtStop = 1024; ///< the coil's current with which the stops were measured
};

/// By the record's own flags and fudge factor.
void decode_ois(Nvm nvm, const OisRules& rules, sOisCalData& ois);

/// What a sensor's driver knows of its module's focus actuator. The wide modules store their codes
/// signed, the tele modules plain; the first modules of both have neither limits nor steps.
struct ApsRules {
    enum Kind { other, wide, tele } kind;
    std::uint8_t nvmRevision;
    std::size_t modelShift; ///< of the position sensor's model, from its first place
    std::size_t endStepAt;
};

void decode_aps(Nvm nvm, const ApsRules& rules, sApsCalData& aps);
/// The codes at which far and near charts were sharpest.
void set_focus_peaks(ApsRules::Kind kind, std::uint16_t far, std::uint16_t near, sApsCalData& aps);
/// Millimetres with 16 fraction bits, of a length that is stored as its distance from the nominal.
std::int32_t focal_length(Nvm nvm, std::size_t at, float nominal);
/// The chart's distance, of a word in quarters.
float chart_distance(std::int16_t word);

inline constexpr float wide_focal_length = 4.0f, tele_focal_length = 6.6f;

} // namespace imx
