#pragma once
// What other tasks ask of a channel's lens-shading correction.

#include "camera/bases/CAFilterBase.h"
#include "camera/bases/command.h"
#include "camera/records/pipeline_config.h"
#include "camera/records/tuning.h"

enum eCLSCOutput : std::uint32_t {
    CLSC_OUTPUT_0,
};
enum eCLSCPool : std::uint32_t {
    CLSC_POOL_0,
};

namespace lsc_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::Command<camera::NowHead, Arguments...>;

inline constexpr Command<sLSParamsCropped> LSParamsCroppedImageSet{7};
inline constexpr Command<bool> LensShadingEnableSet{8};
inline constexpr Command<eLSMode> LensShadingModeSet{10};
inline constexpr Command<bool, eCIspALSMethod> ALSEnableSet{12};
inline constexpr Command<eALSCOpMode> ALSCOperationModeSet{15};
inline constexpr Command<eALSCCCTFilter> ALSCCTFilterSet{18};
inline constexpr Command<std::uint32_t> ALSCCTThresholdSet{19};
inline constexpr Command<std::uint32_t, std::uint32_t> ALSCCTConvSpeedSet{20};
inline constexpr Command<const sLSCModulationTable*, const sLSCLuxModulationTable*>
    LensShadingModulationTableSet{25};
inline constexpr Command<CBuffer*, CBuffer*, CBuffer*> ConfigRawReprocessLSC{26};

} // namespace lsc_command

class CLSC : public CAFilterBase {
  public:
    CLSC(const char* name, CObject* parent, int priority)
        : CAFilterBase(name, parent, priority, 2, 1, 1) {}

    int LSParamsCroppedImageSet(const sLSParamsCropped& params, bool now) {
        return lsc_command::LSParamsCroppedImageSet.send(*this, {now}, params);
    }
    int LensShadingEnableSet(bool enable, bool now) {
        return lsc_command::LensShadingEnableSet.send(*this, {now}, enable);
    }
    int LensShadingModeSet(eLSMode mode, bool now) {
        return lsc_command::LensShadingModeSet.send(*this, {now}, mode);
    }
    int ALSEnableSet(bool enable, eCIspALSMethod method, bool now) {
        return lsc_command::ALSEnableSet.send(*this, {now}, enable, method);
    }
    int ALSCOperationModeSet(eALSCOpMode mode, bool now) {
        return lsc_command::ALSCOperationModeSet.send(*this, {now}, mode);
    }
    int ALSCCTFilterSet(eALSCCCTFilter filter, bool now) {
        return lsc_command::ALSCCTFilterSet.send(*this, {now}, filter);
    }
    int ALSCCTThresholdSet(std::uint32_t threshold, bool now) {
        return lsc_command::ALSCCTThresholdSet.send(*this, {now}, threshold);
    }
    int ALSCCTConvSpeedSet(std::uint32_t speed, std::uint32_t flashSpeed, bool now) {
        return lsc_command::ALSCCTConvSpeedSet.send(*this, {now}, speed, flashSpeed);
    }
    int LensShadingModulationTableSet(const sLSCModulationTable* table,
                                      const sLSCLuxModulationTable* luxTable) {
        return lsc_command::LensShadingModulationTableSet.send(*this, {true}, table, luxTable);
    }
    int ConfigRawReprocessLSC(CBuffer* raw, CBuffer* metaData, CBuffer* output, bool now) {
        return lsc_command::ConfigRawReprocessLSC.send(*this, {now}, raw, metaData, output);
    }
};
