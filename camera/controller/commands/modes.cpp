// How a channel's frames are processed, and whether its devices are ready for that.

#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/commands/forward.h"
#include "camera/controller/host_memory.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"
#include "camera/filters/TimeMachine/CTimeMachine.h"
#include "camera/wire/properties.h"
#include "pellum/port/port.h"

namespace camera {

namespace {

// Modes 0 to 2 are accepted. The refusal sits behind the short circuit, so it is recorded just for
// a bad mode: 2 gives false at once, while 3 calls Refuse and yields true from its nonzero result.
// Callers then have only to return.
bool is_no_processing_mode(const CreskCall& call, std::uint32_t mode) {
    return mode > 2 && call.Refuse("no such mode") != 0;
}

int side_by_side_enable(CreskCall& call, const wire::Value<wire::u8>& on) {
    call.channel.sbsEnable = on.value;
    return 0;
}

int group_focus_enable(CreskCall& call, const wire::Value<wire::u8>& on) {
    // This flag belongs to the controller, not to the channel, so a command sent to one channel
    // changes it for the others too.
    call.controller.groupOneShotAF = on.value != 0;
    return 0;
}

// Two filters have to agree on the slave's mode. The time machine is told even if the algorithm
// control failed, and the OR returns either failure.
int slave_processing_set(CreskCall& call, const wire::Value<wire::u32>& mode) {
    CDSControllerCresk& it = call.controller;
    if (is_no_processing_mode(call, mode.value)) return -1;
    call.Echo("Slave Processing Config [%d]\n", mode.value);
    const int rc = it.hAlgoControl->SlaveCameraProcessingConfig(call.channel.id, mode.value);
    return rc | it.hTimeMachine->SlaveCameraProcessingConfig(
                    call.channel.id, eTimeMachineSlaveCamProcMode{mode.value});
}

int processing_set(CreskCall& call, const wire::Value<wire::u32>& mode) {
    if (is_no_processing_mode(call, mode.value)) return -1;
    call.Echo("Cam Processing Config [%d]\n", mode.value);
    return call.controller.hAlgoControl->CameraProcessingConfig(call.channel.id,
                                                                eCIspCamProcessingMode{mode.value});
}

// The mode follows the same range as the processing modes, 0 to 2, and is checked before any
// filter is called. The three settings are then made independently, so one failure doesn't hold
// back the rest.
int capture_configure(CreskCall& call, const sCIspCmdChCaptureConfig& record) {
    CDSControllerCresk& it = call.controller;
    const std::size_t ch = call.channel.id;
    if (is_no_processing_mode(call, record.mode)) return -1;
    int rc = it.hTimeMachine->CaptureConfig(ch, eTimeMachineCaptureMode{record.mode});
    rc |= it.hAlgoControl->PDCRawEnable(ch, false, record.pdcRawEnable != 0);
    return rc | it.hAlgoControl->FPCDataEnable(ch, false, record.fpcDataEnable != 0);
}

int cascade_set(CreskCall& call, const wire::Value<wire::u32>& source) {
    // Exactly 1 selects the cascade. Any other source, 2 for instance, turns it off and isn't
    // refused.
    const bool cascade = source.value == 1;
    const int rc = call.controller.hAlgoControl->AuxSclCascadeEnable(call.channel.id, cascade);
    if (rc != 0) return rc;
    // Changed only once the filter has accepted the setting, so that the channel's zoom handling
    // doesn't get ahead of the hardware's routing.
    call.channel.bPerOutputZoom = cascade;
    return 0;
}

/// A projector is judged by the pulses that it has counted, so its count rests for a frame first.
std::uint32_t projector_faults(const sDSCChannelInfo& chDescr) {
    constexpr std::uint32_t count_rests = 1 << 19;
    // The rate is fixed point, so 30 frames a second is stored as 7680, and 1,024,000 / 7680 gives
    // a sleep of 133 ticks.
    constexpr int frame_ticks = 1'024'000; // at a rate of 1, with 8 fraction bits
    CICBase& capture = *chDescr.hIC;
    const std::size_t ch = chDescr.id;
    sCICInfo info = {};
    std::uint32_t control = 0, taken = 0, faults = 0;
    // The frame count is taken before the count is stopped and before the sleep, and the
    // validation below gets this earlier value.
    capture.InfoGet(ch, &info);
    capture.PropertyRead(ch, property::projector_control, &control);
    capture.PropertyWrite(ch, property::projector_control, control | count_rests);
    // The bit is read back to learn whether the device took it. If it didn't, there is nothing to
    // wait for and the validation follows at once. A maximum rate of zero also skips the sleep,
    // which would divide by it.
    capture.PropertyRead(ch, property::projector_control, &taken);
    if ((taken & count_rests) != 0 && chDescr.frameRateMax != 0)
        pellum::port::sleep(frame_ticks / chDescr.frameRateMax);
    capture.ProjectorValidateConfig(ch, static_cast<std::int32_t>(info.frameCount), &faults);
    // The other control bits get their earlier values back. The resting bit is cleared even if it
    // was set on entry, so counting goes on afterwards. This has to follow the validation, which
    // needs the count at rest.
    capture.PropertyWrite(ch, property::projector_control, control & ~count_rests);
    return faults;
}

// Joins the fault bits of three devices into one word. With projector 0, sensor 4 and supply 1 the
// answer holds false and 5; the separate words appear just in the echo.
int devices_validate(CreskCall& call, wire::Answer<sCIspValidation>& answer) {
    const std::uint32_t projector = projector_faults(call.channel);
    std::uint32_t sensor = 0, supply = 0;
    call.channel.hIC->SensorValidateConfig(call.channel.id, &sensor);
    call.channel.hIC->PowerSupplyValidateConfig(call.channel.id, &supply);
    const std::uint32_t faults = projector | sensor | supply;
    answer.value = {faults == 0, faults};
    call.Echo("Validate:%d (Projector=%d Sensor=%d PowerSupply=%d)\n", faults == 0, projector,
              sensor, supply);
    // Faults are the content of the answer and not a failure of the command, so the return code is
    // 0 even when some are found.
    return 0;
}

// --- data files ----------------------------------------------------------------------------------

int data_file_take(CreskCall& call, const sCIspDataFile& file) {
    // The address comes from the command, so the whole range is checked before the controller gets
    // to read the file. Both load commands pass through here.
    if (!is_host_memory(file.address, file.size))
        return call.Refuse("that is not the host's memory");
    return call.controller.ProcessDataFile(call.channel, file);
}

int data_file_load(CreskCall& call, const wire::Value<sCIspDataFile>& file) {
    return data_file_take(call, file.value);
}

int data_files_load(CreskCall& call, const wire::List<sCIspDataFile>& files) {
    // The count is the host's claim. It is checked against what was received before a span is
    // built from it.
    if (!call.Sent(files.data, files.count)) return call.Refuse("the files aren't all there");
    int rc = 0;
    // A file that fails doesn't stop those after it. The host learns that something failed, but
    // not which file. An empty list gives 0.
    for (const sCIspDataFile& file : std::span(files.data, files.count))
        rc |= data_file_take(call, file);
    return rc;
}

// The multi-bit command leads to the group focus switch, which can't be guessed from its name.
constexpr HostHandler<CreskCall> mode_handlers[] = {
    on<CISP_CMD_CH_DATA_FILE_LOAD, data_file_load>,
    on<CISP_CMD_CH_DATA_FILE_MULTIPLE_LOAD, data_files_load>,
    on<CISP_CMD_CH_SBS_ENABLE, side_by_side_enable>,
    on<CISP_CMD_CH_SLAVE_CAMERA_PROCESSING_CONFIG, slave_processing_set>,
    on<CISP_CMD_CH_MULTI_BIT_ENABLE_SET, group_focus_enable>,
    on<CISP_CMD_CH_CAPTURE_CONFIG, capture_configure>,
    on<CISP_CMD_CH_VALIDATE_CONFIG, devices_validate>,
    on<CISP_CMD_CH_CAMERA_PROCESSING_CONFIG, processing_set>,
    on<CISP_CMD_CH_SECONDARY_SCALER_SOURCE_SET, cascade_set>,
};

} // namespace

// Hands out the static table above, the one way into this file's handlers.
HostHandlers<CreskCall> mode_commands() { return mode_handlers; }

} // namespace camera
