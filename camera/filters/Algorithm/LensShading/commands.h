/*
 * Gives each lens-shading command a typed constant that ties its number to the arguments it
 * carries, so that a call with the wrong types fails to compile. Plain types go in and Answer
 * marks what comes back, which is why a Set and its Get differ in type as well as in number.
 */
#pragma once
// The commands of the lens-shading filter, behind those that every algorithm has.

#include "camera/bases/command.h"
#include "camera/drivers/Algorithm/LensShading/CAdaptiveLS.h"
#include "camera/records/tuning.h"
#include "camera/wire/shading_commands.h"

// Declared but not included, as the commands here carry no more than pointers to it.
class CBuffer;

namespace lsc_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::NowCommand<Arguments...>;
using Temperatures = std::array<std::uint32_t, NUM_CCT_REFERENCE>;

// The numbers run from 6 to 34 without a gap or a repeat; a new command needs one that is free.
inline constexpr Command<const sCIspCmdVemraChLSCConfigure*> LSParamsFullImageSet{6};
inline constexpr Command<sLSParamsCropped> LSParamsCroppedImageSet{7};
inline constexpr Command<bool> LensShadingEnableSet{8};
inline constexpr Command<Answer<bool>> LensShadingEnableGet{9};
inline constexpr Command<eLSMode> LensShadingModeSet{10};
inline constexpr Command<Answer<eLSMode>> LensShadingModeGet{11};
inline constexpr Command<bool, eCIspALSMethod> ALSEnableSet{12};
inline constexpr Command<Answer<bool>> ALSEnableGet{13};
inline constexpr Command<std::uint8_t, Temperatures> ALSCCTTableSet{14};
inline constexpr Command<eALSCOpMode> ALSCOperationModeSet{15};
inline constexpr Command<std::uint8_t, sALSPolynomial> ALSPolynomialTableSet{16};
inline constexpr Command<std::uint32_t, std::uint32_t> ALSManualCCTSet{17};
inline constexpr Command<eALSCCCTFilter> ALSCCTFilterSet{18};
inline constexpr Command<std::uint32_t> ALSCCTThresholdSet{19};
inline constexpr Command<std::uint32_t, std::uint32_t> ALSCCTConvSpeedSet{20};
// Takes an index-sized argument first and answers with the polynomial, the reverse of its Set,
// which takes both.
inline constexpr Command<std::uint8_t, Answer<sALSPolynomial>> ALSPolynomialTableGet{21};
inline constexpr Command<eALSTestPattern> ALSTestPatternSet{22};
inline constexpr Command<std::uint32_t, std::uint32_t> ALSCCTLimitSet{23};
inline constexpr Command<bool> ALSSuspendUpdates{24};
// Carries addresses, not tables, so both must stay valid until the command has been handled.
inline constexpr Command<const sLSCModulationTable*, const sLSCLuxModulationTable*>
    LensShadingModulationTableSet{25};
inline constexpr Command<CBuffer*, CBuffer*, CBuffer*> ConfigRawReprocessLSC{26};
inline constexpr Command<bool> LSCModulationEnableSet{27};
inline constexpr Command<std::uint32_t> LSCTaskPrioritySet{28};
inline constexpr Command<bool> LSCModulationSuspendSet{29};
inline constexpr Command<bool> LSCSplittingEnableSet{30};
inline constexpr Command<eLSNormSelect> LSNormSelectSet{31};
inline constexpr Command<bool> ALSFastmodeEnable{32};
inline constexpr Command<bool> FlashLSCEnable{33};
inline constexpr Command<const sCIspCmdChAls2ProfileSet*> ALS2ProfileSet{34};

} // namespace lsc_command
