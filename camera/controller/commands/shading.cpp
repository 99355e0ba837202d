// Lens shading. The filter makes the previews' tables and algorithm control those of stills, so
// most settings go to both; the filter checks them first.

#include "camera/bases/CICBase.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/commands/tables.h"
#include "camera/drivers/Algorithm/LensShading/CLensShading.h"
#include "camera/filters/AlgoControl/CAlgoControlBayerProc.h"
#include "camera/filters/Algorithm/LensShading/CLSC.h"

namespace camera {

namespace {

// --- grids ---------------------------------------------------------------------------------------

bool is_whole(const CreskCall& call, const sCIspCmdVemraChLSCConfigure& record) {
    return CLensShading::IsValid(record, (call.insize - record.least) / sizeof(record.gains[0]));
}

/// It takes effect when the channel is next configured.
int calibration_set(CreskCall& call, const sCIspCmdVemraChLSCConfigure& record) {
    if (!is_whole(call, record)) return call.Refuse("the shading grids don't fit");
    if (call.channel.hLSC->LSParamsFullImageSet(&record) != 0) return -1;
    call.channel.bLSParamsSet = true;
    return call.controller.hBayerProc->LsParamsFullImageSet(call.channel.id, &record);
}

int flash_calibration_set(CreskCall& call, const sCIspCmdVemraChLSCConfigure& record) {
    if (!is_whole(call, record)) return call.Refuse("the shading grids don't fit");
    return call.controller.hBayerProc->FlashLsParamsFullImageSet(call.channel.id, &record);
}

/// This generation has no stage for a table of full resolution.
int full_table_set(CreskCall& call, const sCIspCmdChColorFullResLSCTableSet& it) {
    const bool whole = std::ranges::all_of(it.planes, [&](const auto& plane) {
        return plane.offset != 0 && plane.size == 2ull * it.rows * it.cols;
    });
    return whole ? 0 : call.Refuse("the shading planes don't fit their size");
}

template <bool on>
int shading_enable(CreskCall& call) {
    constexpr int shading_component = 5;
    return call.controller.hBayerProc->ComponentEnable(call.channel.id, shading_component, on);
}

int table_source_set(CreskCall& call, const wire::Value<std::uint8_t>& record) {
    return call.channel.hIC->LSCTableSourceSet(call.channel.id, record.value);
}

template <int (CLSC::*set)(bool, bool)>
int shading_switch(CreskCall& call, const wire::Value<std::uint8_t>& record) {
    return (call.channel.hLSC->*set)(record.value != 0, true);
}

template <int (CLSC::*preview)(bool, bool), int (CAlgoControlBayerProc::*stills)(std::size_t, bool)>
int switch_of_both(CreskCall& call, const wire::Value<std::uint8_t>& record) {
    return shading_switch<preview>(call, record) |
           (call.controller.hBayerProc->*stills)(call.channel.id, record.value != 0);
}

// --- adaptation to the light ---------------------------------------------------------------------

int als_enable(CreskCall& call, const wire::Value<std::uint32_t>& record) {
    const eCIspALSMethod method{record.value};
    return call.channel.hLSC->ALSEnableSet(true, method, true) |
           call.controller.hBayerProc->ALSEnableSet(call.channel.id, true, method);
}

int als_disable(CreskCall& call) {
    return call.channel.hLSC->ALSEnableSet(false, CISP_ALS_METHOD_POLYNOMIALS, true) |
           call.controller.hBayerProc->ALSEnableSet(call.channel.id, false,
                                                    CISP_ALS_METHOD_PROFILES);
}

int als_mode_set(CreskCall& call, const wire::Value<std::uint8_t>& record) {
    if (record.value > 2) return call.Refuse("no such mode of adaptive shading");
    const eALSCOpMode mode{record.value};
    return call.channel.hLSC->ALSCOperationModeSet(mode, true) |
           call.controller.hBayerProc->ALSCOperationModeSet(call.channel.id, mode);
}

int als_cct_set(CreskCall& call, const wire::Pair<std::uint32_t>& it) {
    return call.channel.hLSC->ALSManualCCTSet(it.first, it.second, true);
}
int als_limits_set(CreskCall& call, const wire::Pair<std::uint32_t>& it) {
    return call.channel.hLSC->ALSCCTLimitSet(it.first, it.second, true);
}
int als_suspend(CreskCall& call) { return call.channel.hLSC->ALSSuspend(true); }
int als_resume(CreskCall& call) { return call.channel.hLSC->ALSResume(true); }

int als_polynomial_set(CreskCall& call, const sCIspCmdChAlsPolynomial& record) {
    sALSPolynomial polynomial = {record.count, record.cct, {}};
    std::memcpy(polynomial.coefficients, record.coefficients, sizeof(record.coefficients));
    if (call.channel.hLSC->ALSPolynomialTableSet(record.anchor, polynomial, true) != 0) return -1;
    return call.controller.hBayerProc->ALSPolynomialTableSet(call.channel.id, record.anchor,
                                                             polynomial);
}

int als_polynomial_get(CreskCall& call, sCIspCmdChAlsPolynomial& record) {
    sALSPolynomial polynomial = {};
    if (call.channel.hLSC->ALSPolynomialTableGet(record.anchor, &polynomial) != 0) return -1;
    record.count = polynomial.count;
    record.cct = polynomial.cct;
    std::memcpy(record.coefficients, polynomial.coefficients, sizeof(record.coefficients));
    return 0;
}

int als_pattern_set(CreskCall& call, const wire::Value<std::uint8_t>& record) {
    if (record.value > ALS_TEST_PATTERN_HALF) return call.Refuse("no such test pattern");
    const eALSTestPattern pattern{record.value};
    return call.channel.hLSC->ALSTestPatternSet(pattern, true) |
           call.controller.hBayerProc->ALSTestPatternSet(call.channel.id, pattern);
}

int als_profiles_set(CreskCall& call, const sCIspCmdChAls2ProfileSet& record) {
    if (call.channel.hLSC->ALS2ProfileSet(&record) != 0) return -1;
    return call.controller.hBayerProc->ALS2ProfileSet(call.channel.id, &record);
}

constexpr HostHandler<CreskCall> shading_handlers[] = {
    on<CISP_CMD_VEMRA_CH_COLOR_LSC_TABLE_SET, calibration_set>,
    on<CISP_CMD_VEMRA_CH_FLASH_LSC_TABLE_SET, flash_calibration_set>,
    on<CISP_CMD_CH_COLOR_FULL_RES_LSC_TABLE_SET, full_table_set>,
    on<CISP_CMD_CH_COLOR_LSC_IDEAL_TABLE_SET, accept>,
    on<CISP_CMD_VEMRA_CH_COLOR_LSC_IDEAL_TABLE_SET, accept>,
    on<CISP_CMD_CH_COLOR_LSC_TABLE_SOURCE_SET, table_source_set>,
    on<CISP_CMD_CH_COLOR_LSC_START, shading_enable<true>>,
    on<CISP_CMD_CH_COLOR_LSC_STOP, shading_enable<false>>,
    on<CISP_CMD_CH_LSC_MODULATION_ENABLE_SET, shading_switch<&CLSC::LSCModulationEnableSet>>,
    on<CISP_CMD_CH_LSC_MODULATION_SUSPEND_SET, shading_switch<&CLSC::LSCModulationSuspendSet>>,
    on<CISP_CMD_CH_FLASH_LSC_ENABLE,
       switch_of_both<&CLSC::FlashLSCEnable, &CAlgoControlBayerProc::FlashLSCEnable>>,
    on<CISP_CMD_CH_ALS_FASTMODE_ENABLE,
       switch_of_both<&CLSC::ALSFastmodeEnable, &CAlgoControlBayerProc::ALSFastmodeEnable>>,
    on<CISP_CMD_CH_ALS_ENABLE, als_enable>,
    on<CISP_CMD_CH_ALS_DISABLE, als_disable>,
    on<CISP_CMD_CH_ALS_MODE_SET, als_mode_set>,
    on<CISP_CMD_CH_ALS_CCT_MANUAL, als_cct_set>,
    on<CISP_CMD_CH_ALS_CCT_LIMIT_SET, als_limits_set>,
    on<CISP_CMD_CH_ALS_SUSPEND, als_suspend>,
    on<CISP_CMD_CH_ALS_RESUME, als_resume>,
    on<CISP_CMD_CH_ALS_POLYNOMIAL_SET, als_polynomial_set>,
    on<CISP_CMD_CH_ALS_POLYNOMIAL_GET, als_polynomial_get>,
    on<CISP_CMD_CH_ALS_TEST_PATTERN_SET, als_pattern_set>,
    on<CISP_CMD_CH_ALS2_PROFILE_SET, als_profiles_set>,
};

} // namespace

HostHandlers<CreskCall> shading_commands() { return shading_handlers; }

} // namespace camera
