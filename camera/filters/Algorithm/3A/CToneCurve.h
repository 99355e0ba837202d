#pragma once
// A channel's global tone curve.

#include "camera/bases/CAFilterBase.h"
#include "camera/bases/command.h"
#include "camera/records/pipeline_config.h"
#include "camera/records/tuning.h"
#include "camera/standins/StandIn.h"

enum eCToneCurveOutput : std::uint32_t {
    CTONECURVE_OUTPUT_0,
    CTONECURVE_OUTPUT_1,
};
enum eCToneCurvePool : std::uint32_t {
    CTONECURVE_POOL_0,
};

namespace tone_curve_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<eToneCurveParam, const sToneCurveLuxAdapationTable*,
                         const sToneCurveLuxAdapationTableBias*>
    LuxAdaptationTableSet{9};

} // namespace tone_curve_command

class CToneCurve final : public camera::StandIn<CAFilterBase> {
  public:
    CToneCurve(const char* name, CObject* parent, int priority);

    int LuxAdaptationTableSet(eToneCurveParam param, const sToneCurveLuxAdapationTable* table,
                              const sToneCurveLuxAdapationTableBias* bias) {
        return tone_curve_command::LuxAdaptationTableSet.send(*this, {true}, param, table, bias);
    }
};
