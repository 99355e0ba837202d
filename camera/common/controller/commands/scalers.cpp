// The back-end scalers: an output that has been configured delivers.

#include "camera/common/controller/Cresk/CDSControllerCresk.h"
#include "camera/common/controller/commands/tables.h"
#include "camera/common/controller/windows.h"
#include "camera/filters/AlgoControl/CAlgoControlBESProc.h"

namespace camera {

namespace {

template <eBackEndOutput output>
int scaler_output_set(CreskCall& call, const sCIspCmdChOutputConfigSet& record) {
    const int rc = call.controller.CDSControllerBase::ChannelCommand(
        &call.command, call.insize, &call.outsize, &call.status, false);
    if (rc != 0) return rc;
    WindowChange()
        .size(eProcWindowSize{PROC_WINDOW_SIZE_BES0 + std::uint32_t{output}},
              {record.width, record.height})
        .apply(call.channel);
    return call.controller.hBESProc->OutputStreamEnable(call.channel.id, output, true, 0);
}

constexpr HostHandler<CreskCall> scaler_handlers[] = {
    on<CISP_CMD_CH_OUTPUT_CONFIG_SET, scaler_output_set<IMAGE_BE_OUTPUT_0>>,
    on<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET, scaler_output_set<IMAGE_BE_OUTPUT_1>>,
    on<CISP_CMD_CH_CAPTURE_OUTPUT_CONFIG_SET, scaler_output_set<IMAGE_BE_OUTPUT_STILL>>,
};

} // namespace

HostHandlers<CreskCall> scaler_commands() { return scaler_handlers; }

} // namespace camera
