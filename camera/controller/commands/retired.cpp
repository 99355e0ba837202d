// Commands of earlier generations. Some have become needless; the others ask for what this one
// can't do.

#include "camera/controller/commands/tables.h"

namespace camera {

namespace {

constexpr HostHandler<CreskCall> retired_handlers[] = {
    on<CISP_CMD_CH_CAMERA_CONFIG_FLUSH, accept>,
    on<CISP_CMD_CH_HR_START, accept>,
    on<CISP_CMD_CH_HR_STOP, accept>,
    on<CISP_CMD_VEMRA_CH_TNR_LSC_GAIN_SET, accept>,
    on<CISP_CMD_VEMRA_CH_DPC_LUX2KNOB_TABLE_SET, accept>,
    on<CISP_CMD_VEMRA_CH_DPC_KNOB2SETTINGS_TABLE_SET, accept>,

    on<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_CONFIG_SET, decline>,
    on<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_CONFIG_GET, decline>,
    on<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_GAIN_SET, decline>,
    on<CISP_CMD_VEMRA_CH_TEMPORAL_FILTER_GAIN_GET, decline>,
    on<CISP_CMD_VEMRA_CH_MOTION_LUT_SET, decline>,
    on<CISP_CMD_VEMRA_CH_MOTION_LUT_GET, decline>,
    on<CISP_CMD_VEMRA_CH_LUMA_LUT_SET, decline>,
    on<CISP_CMD_VEMRA_CH_LUMA_LUT_GET, decline>,
    on<CISP_CMD_VEMRA_CH_TNR_MODE_SET, decline>,
    on<CISP_CMD_VEMRA_CH_TNR_MODE_GET, decline>,
    on<CISP_CMD_VEMRA_CH_TNR_INTERPOLATION_ENABLE, decline>,
    on<CISP_CMD_VEMRA_CH_TNR_CORE_PARAM_SET, decline>,
    on<CISP_CMD_VEMRA_CH_TNR_ALG_SET, decline>,
    on<CISP_CMD_VEMRA_CH_TNR_TURNING_PARAM_SET, decline>,
    on<CISP_CMD_VEMRA_CH_BINNING_COMPENSATION_FILTER_START, decline>,
    on<CISP_CMD_VEMRA_CH_BINNING_COMPENSATION_FILTER_STOP, decline>,
    on<CISP_CMD_VEMRA_CH_BINNING_COMPENSATION_FILTER_MANUAL_MODE_SET, decline>,
    on<CISP_CMD_VEMRA_CH_SNF_NOISE_MODEL_SET, decline>,
};

} // namespace

HostHandlers<CreskCall> retired_commands() { return retired_handlers; }

} // namespace camera
