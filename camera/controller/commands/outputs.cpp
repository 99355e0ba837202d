// The three outputs of the back end: their formats, sizes and crops.

#include "camera/bases/CICBase.h"
#include "camera/common/SysUtil.h"
#include "camera/controller/base/layouts.h"
#include "camera/controller/commands/tables.h"
#include "camera/controller/windows.h"
#include "camera/filters/AlgoControl/CAlgoControl.h"

namespace camera {

namespace {

// Reports the crop as the channel remembers it, together with the sensor's frame, so the host can
// place one within the other. Both are references, and just the copies in the record are converted
// to the host's form.
template <eBackEndOutput output>
int crop_get(BaseCall& call, sCIspCmdChCropGet& record) {
    const sBTRect &crop = call.channel.croppedRectScaler[output], &sensor = call.channel.sensorRect;
    record.crop = for_host(crop);
    record.sensor = for_host(sensor);
    call.Echo("  CROP <- [%d, %d][%d, %d] within [%d, %d][%d, %d]\n", crop.x, crop.y, crop.width,
              crop.height, sensor.x, sensor.y, sensor.width, sensor.height);
    return 0;
}

template <eBackEndOutput output>
int output_get(BaseCall& call, sCIspCmdChOutputConfigGet& record) {
    const sOutputConfig& config = call.channel.outputConfig[output];
    record.width = config.width;
    record.height = config.height;
    record.format = config.format;
    record.colorRangeMode = config.colorRangeMode;
    // The format decides which strides mean anything. Each plane names the stride entry it uses,
    // and planes of zero bits are passed over, leaving that entry of the record as it was. The
    // stored format has to be one that find_output_format knows, as its result is used directly.
    for (const OutputFormat::Plane& plane : find_output_format(config.format)->planes)
        if (plane.bitsPerPixel != 0) record.stride[plane.stride] = config.stride[plane.stride];
    record.paddingRows = config.paddingRows;
    record.bufferHeight = config.bufferHeight;
    call.Echo("  Current output config -> format = %d, size = %dx%d\n", config.format, config.width,
              config.height);
    return 0;
}

/// The second scaler makes the pyramid's first level, in one step only from half the size down.
void warn_of_slow_pyramid(const BaseCall& call, const sCIspCmdChOutputConfigSet& record) {
    const sBTRect& source = call.channel.zoom1xBesCrop[IMAGE_BE_OUTPUT_1];
    const float x = static_cast<float>(source.width) / static_cast<float>(record.width);
    const float y = static_cast<float>(source.height) / static_cast<float>(record.height);
    if (ChipIDGet() == 10 && (x < 2 || y < 2))
        PELLUM_WARNING(call.controller.DbgLevelGet(),
                       "AuxScl x=%4.2f y=%4.2f, PYR gen will take 2 steps", static_cast<double>(x),
                       static_cast<double>(y));
}

// Configures either preview output. The buffers come first because they can be refused; after that
// the channel is marked, the scaler chosen and the configuration sent, in that order, since the
// later steps work from the channel.
template <eBackEndOutput output>
int preview_output_set(BaseCall& call, sCIspCmdChOutputConfigSet& record) {
    CDSControllerBase& controller = call.controller;
    sDSCChannelInfo& chDescr = call.channel;
    // A host may send a shorter record that ends before the compress field. What lies there then
    // isn't the host's, so compression is turned off.
    if (call.insize < sizeof(record)) record.compress = 0;
    if (const int rc = controller.BufferOutputConfigure(chDescr, record, output); rc != 0)
        return rc;
    // The exchange sets the zoom flag and returns its earlier value. On an output's first
    // configuration that is normally false, so the wait below is for an output that was already
    // set up and is now being changed.
    const bool changes = std::exchange(
        output == IMAGE_BE_OUTPUT_0 ? chDescr.fes.bFESZoomOut0 : chDescr.fes.bFESZoomOut1, true);
    chDescr.outputsOn[output] = true;
    controller.DeterminePreviewScaler(chDescr);
    must(controller.OutputConfigSet(chDescr));
    // A stopped channel has no stream whose change could be awaited.
    if (changes && chDescr.started)
        controller.hAlgoControl->WaitOutputStreamChangeReady(chDescr.id);
    if (output == IMAGE_BE_OUTPUT_1) warn_of_slow_pyramid(call, record);
    call.Echo("Scl=%d Output Config: format=%d,range=%d,size=%dx%d,paddingRows=%d,cmpEn=%d\n",
              output, record.format, record.colorRangeMode, record.width, record.height,
              record.paddingRows, record.compress);
    return 0;
}

// Differs from the previews in that the size goes to the still image's processing window and the
// result of the final configuration is returned to the host.
int still_output_set(BaseCall& call, sCIspCmdChOutputConfigSet& record) {
    if (call.insize < sizeof(record)) record.compress = 0;
    if (const int rc =
            call.controller.BufferOutputConfigure(call.channel, record, IMAGE_BE_OUTPUT_STILL);
        rc != 0)
        return rc;
    // The window takes its new size before OutputConfigSet runs, and after the buffers have been
    // accepted.
    WindowChange().size(PROC_WINDOW_SIZE_AUX0, {record.width, record.height}).apply(call.channel);
    call.Echo("  Capture Output config -> format = %d, range %d, size = %dx%d, bufHeight=%d\n",
              record.format, record.colorRangeMode, record.width, record.height,
              record.bufferHeight);
    return call.controller.OutputConfigSet(call.channel);
}

int still_crop_set(BaseCall& call, const sCIspCmdChCaptureOutputCrop& record) {
    sDSCChannelInfo& chDescr = call.channel;
    const sBTRect crop = from_host(record.crop);
    // Tested before anything is stored, so a refused crop leaves the channel as it was.
    if (!lies_inside(crop, chDescr.sensorRect)) return call.Refuse("the crop leaves the frame");
    chDescr.fes.bUnionOut2Crop = true;
    // The new crop is stored and the old one compared with it in the host's form. OutputCropSet
    // reads the channel, so the store has to come first, and an unchanged crop doesn't bother the
    // hardware.
    if (for_host(std::exchange(chDescr.croppedRectScaler[IMAGE_BE_OUTPUT_STILL], crop)) !=
        record.crop)
        must(call.controller.OutputCropSet(chDescr, IMAGE_BE_OUTPUT_STILL));
    // Applied even when the crop is unchanged.
    WindowChange().crop(PROC_WINDOW_CROP_AUX0, crop).apply(chDescr);
    call.Echo(" CAPTURE CROP -> [%d, %d][%d, %d]\n", crop.x, crop.y, crop.width, crop.height);
    return 0;
}

int still_crop_get(BaseCall& call, sCIspCmdChCaptureOutputCrop& record) {
    record.crop = for_host(call.channel.croppedRectScaler[IMAGE_BE_OUTPUT_STILL]);
    return 0;
}

int preview_stream_set(BaseCall& call, const sCIspCmdChPreviewStreamSet& record) {
    constexpr std::uint32_t streams = 4;
    // Streams 0 to 3 exist. The check also guards the conversion to the enumeration below.
    if (record.stream >= streams) return call.Refuse("no such stream");
    // Stored before the device is asked, so the channel keeps the choice even if the device then
    // reports an error.
    call.channel.previewStream = record.stream;
    call.Echo("  Preview stream set = %d\n", record.stream);
    return call.channel.hIC->PreviewStreamSet(call.channel.id, ePreviewStreamSel{record.stream});
}

int pyramid_configure(BaseCall& call, const sCIspCmdChAuxSclPyrConfigSet& record) {
    // The number of levels has to be valid even in a command that disables the pyramid: zero
    // levels with enable at 0 is refused as well.
    if (record.numberOfLevels == 0 || record.numberOfLevels > CBuffer::idTot)
        return call.Refuse("a pyramid has one to four levels");
    return call.controller.PyramidSet(call.channel, record.enable != 0, record.withChroma,
                                      record.numberOfLevels);
}

// The two previews share templates, made once for each output, while the still output has handlers
// of its own because its crop and size go through processing windows.
constexpr HostHandler<BaseCall> output_handlers[] = {
    on<CISP_CMD_CH_CROP_GET, crop_get<IMAGE_BE_OUTPUT_0>>,
    on<CISP_CMD_CH_CROP_SCL1_GET, crop_get<IMAGE_BE_OUTPUT_1>>,
    on<CISP_CMD_CH_OUTPUT_CONFIG_GET, output_get<IMAGE_BE_OUTPUT_0>>,
    on<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_GET, output_get<IMAGE_BE_OUTPUT_1>>,
    on<CISP_CMD_CH_OUTPUT_CONFIG_SET, preview_output_set<IMAGE_BE_OUTPUT_0>>,
    on<CISP_CMD_CH_OUTPUT_CONFIG_SCL1_SET, preview_output_set<IMAGE_BE_OUTPUT_1>>,
    on<CISP_CMD_CH_CAPTURE_OUTPUT_CONFIG_SET, still_output_set>,
    on<CISP_CMD_CH_CAPTURE_OUTPUT_CROP_SET, still_crop_set>,
    on<CISP_CMD_CH_CAPTURE_OUTPUT_CROP_GET, still_crop_get>,
    on<CISP_CMD_CH_PREVIEW_STREAM_SET, preview_stream_set>,
    on<CISP_CMD_CH_AUXSCL_PYR_CONFIG_SET, pyramid_configure>,
};

} // namespace

// Returns the table for lookup by command.
HostHandlers<BaseCall> output_commands() { return output_handlers; }

} // namespace camera
