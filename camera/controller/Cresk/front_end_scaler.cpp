// The front-end scaler's (FES) crop and size, and the crops of the outputs behind it, as they are
// without any zoom. A stream that runs gets them with ZoomApplyAgain(), one that doesn't with its
// start.

#include "camera/bases/CICBase.h"
#include "camera/controller/Cresk/CDSControllerCresk.h"
#include "camera/controller/Cresk/fes_sizing.h"
#include "camera/controller/base/layouts.h"
#include "camera/controller/rectangles.h"
#include "camera/controller/windows.h"
#include "camera/filters/AlgoControl/CAlgoControlBESProc.h"
#include "camera/filters/AlgoControl/CAlgoControlBayerProc.h"
#include "camera/system/CSystemConfigurator.h"
#include "pellum/lending/CBufferPoolDynamic.h"

using camera::must, camera::whole;

namespace {

// Does nothing for a busy channel. For any other it marks what CropRegionSet() and OutputCropSet()
// have to send again, and lets a zoom wait only if the last one differed from a fresh LastZoom.
void geometry_touch(sDSCChannelInfo& chDescr) {
    if (chDescr.IsBusy()) return;
    // It replaces the last stream's zoom, for all outputs.
    if (const sDSCChannelInfo::LastZoom none; chDescr.lastZoom.factors != none.factors)
        chDescr.bZoomWaits = true;
    // OutputCropSet() sends the channel's windows only while this is set, and clears it as it does
    // so.
    chDescr.bProcWindowUpdate = true;
    // Without this the next CropRegionSet() would keep the old statistics windows, unless the
    // frames are being reprocessed.
    chDescr.bStatWindowsSet = false;
}

} // namespace

void CDSControllerCresk::ComputeSinglePipelineMaxFESOutputSize(std::size_t ch) {
    Channel& chDescr = channelInfo[ch];
    const sRectSize size =
        camera::largest_fes_output(chDescr, {pSysConfigurator->MaxFESOutputWidthGet(),
                                             pSysConfigurator->MaxFESOutputHeightGet()});
    chDescr.fesMaxOutputWidth = static_cast<std::uint16_t>(size.width);
    chDescr.fesMaxOutputHeight = static_cast<std::uint16_t>(size.height);
}

// Names only the first obstacle it finds and changes no geometry. OptimizeFESSize() asks here
// before ProcessFESSizeCommand(), which checks nothing itself.
bool CDSControllerCresk::FESSizeIsSettable(const Channel& chDescr, sRectSize size) const {
    const bool fits =
        camera::lies_inside(whole(size.width, size.height), chDescr.FrontEndFrame()) &&
        camera::is_fes_output(chDescr, size);
    // The height must divide by 2, or by 4 with bSBSEnabled, so that the half height
    // OptimizeFESSize() derives is still even: 1080 passes both ways, 1082 only without it. Lent
    // YCC buffers matter only while the channel isn't busy, because only then does
    // ProcessFESSizeCommand() lay out their pool anew.
    const char* const obstacle =
        !fits || size.height % (2u << chDescr.bSBSEnabled) != 0
            ? "the front-end scaler makes no such size"
        : !TemporalFilterHolds(chDescr, size) ? "the temporal filter was started for smaller frames"
        : chDescr.yccOutput && !chDescr.IsBusy() && !PoolIsIdle(chDescr, CIMAGEFLOW_POOL_ID_YCC)
            ? "the YCC output's buffers are lent"
            : nullptr;
    if (obstacle != nullptr) Refuse(chDescr, obstacle);
    return obstacle == nullptr;
}

// Expects a size that FESSizeIsSettable() has accepted. The results are joined with |, so a failed
// step doesn't keep the later ones from running, and a value other than zero says only that
// something failed.
int CDSControllerCresk::ProcessFESSizeCommand(std::size_t ch, std::uint32_t width,
                                              std::uint32_t height) {
    Channel& chDescr = channelInfo[ch];
    const sBTRect scaled = whole(width, height);
    chDescr.fesOutputWidth = chDescr.fesOutputWidthSet = static_cast<std::uint16_t>(width);
    chDescr.fesOutputHeight = static_cast<std::uint16_t>(height);
    chDescr.fes.bFESCropFirst = true;
    chDescr.fes.ownCrop = {};
    geometry_touch(chDescr);
    int rc = hBayerProc->FSCLOutputSizeSet(ch, chDescr.fesOutputWidth, chDescr.fesOutputHeight);
    // The size goes out with the crop stored so far. If a new crop follows,
    // ProcessFESCropCommand() sends the pair again.
    if (!chDescr.started)
        rc |= chDescr.hIC->FSCLSizeSet(ch, &chDescr.fesCrop, chDescr.fesOutputWidth,
                                       chDescr.fesOutputHeight);

    // What the host hasn't set follows.
    const bool configured[] = {chDescr.fes.bFESZoomOut0, chDescr.fes.bFESZoomOut1};
    // Size and crop are decided apart. If the host has configured output 0 but asked for no crop,
    // a new size of 1920x1080 leaves that output's size alone and still sets its crop to the whole
    // 1920x1080.
    for (const std::uint8_t k : {0, 1}) {
        if (!configured[k]) {
            chDescr.outputConfig[k].width = width;
            chDescr.outputConfig[k].height = height;
        }
        // A requested crop isn't touched here; ApplyFESAdjustment() converts the request for the
        // new size afterwards.
        if (chDescr.fes.cropReq[k]) continue;
        chDescr.croppedRectScaler[k] = chDescr.zoom1xBesCrop[k] = scaled;
        rc |= hBESProc->Zoom1xCropSet(ch, scaled, k);
    }
    if (!chDescr.fes.cropReq[Channel::ycc]) chDescr.yccCrop = scaled;
    if (chDescr.yccOutput && !chDescr.IsBusy()) {
        sOutputConfig& output = *chDescr.yccOutput;
        output.height = output.bufferHeight = height;
        // How compressed pictures lie in their buffers, the host describes.
        if (const auto layout = camera::output_layout(output, true); layout && !output.compress)
            PoolConfigure(*chDescr.dynPool[CIMAGEFLOW_POOL_ID_YCC], *layout);
    }
    CProcWindowService::instance->FsclEnableSet(static_cast<std::uint8_t>(ch), true, false);
    camera::WindowChange().size(PROC_WINDOW_SIZE_FES, {width, height}).apply(chDescr);
    // The last request was for the old size. A channel that isn't started yet makes its own in
    // ChannelStart().
    if (chDescr.started) PipelineFrequencyRequest(chDescr);
    return rc;
}

int CDSControllerCresk::ProcessFESCropCommand(std::size_t ch, const sBTRect& crop) {
    Channel& chDescr = channelInfo[ch];
    // Without a zoom the crop in use and the 1x crop are the same. Both are stored first because
    // calls below pass on the fields, not the argument.
    chDescr.fesCrop = chDescr.zoom1xFesCrop = crop;
    geometry_touch(chDescr);
    int rc = hBayerProc->FSCLCropSet(ch, crop);
    rc |= chDescr.hIC->Zoom1xFESCropSet(ch, &chDescr.zoom1xFesCrop);
    CProcWindowService::instance->FsclEnableSet(static_cast<std::uint8_t>(ch), true, false);
    camera::WindowChange().crop(PROC_WINDOW_CROP_FES, crop).apply(chDescr);
    if (!chDescr.started)
        rc |= chDescr.hIC->FSCLSizeSet(ch, &chDescr.fesCrop, chDescr.fesOutputWidth,
                                       chDescr.fesOutputHeight);
    Print("[%s] CH = 0x%x  FES CROP -> [%d, %d][%d, %d] sensor [%d, %d], FSCL output [%d, %d]\n",
          NameGet(), static_cast<unsigned>(ch), crop.x, crop.y, crop.width, crop.height,
          chDescr.sensorRect.width, chDescr.sensorRect.height, chDescr.fesOutputWidth,
          chDescr.fesOutputHeight);
    return rc;
}

int CDSControllerCresk::ProcessBESCropCommand(std::size_t ch, const sBTRect& crop,
                                              std::uint8_t scaler) {
    PELLUM_CHECK_TEXT(PRE, "scaler < BE_SCALER_TOT", scaler < 2);
    Channel& chDescr = channelInfo[ch];
    // The & belongs to within alone: was is a copy and keeps the old crop when the field changes.
    const sBTRect &within = chDescr.croppedRect, was = chDescr.croppedRectScaler[scaler];
    Print(
        "[%s] CH = 0x%x  BES[%d] CROP -> [%d, %d][%d, %d] within [%d, %d][%d, %d]  original crop = "
        "[%d %d %d %d]\n",
        NameGet(), static_cast<unsigned>(ch), scaler, crop.x, crop.y, crop.width, crop.height,
        within.x, within.y, within.width, within.height, was.x, was.y, was.width, was.height);
    chDescr.croppedRectScaler[scaler] = chDescr.zoom1xBesCrop[scaler] = crop;
    chDescr.fes.ownCrop[scaler].reset();
    geometry_touch(chDescr);
    camera::WindowChange()
        .crop(eProcWindowCrop{PROC_WINDOW_CROP_BES0 + std::uint32_t{scaler}}, crop)
        .apply(chDescr);
    const int rc = hBESProc->Zoom1xCropSet(ch, crop, scaler);
    // A started channel hands over only the 1x crop; the scaler's own crop is set here only before
    // the start.
    return chDescr.started ? rc : rc | hBESProc->ScalerCropSet(ch, crop, eBackEndOutput{scaler});
}

int CDSControllerCresk::ProcessYCCCropCommand(std::size_t ch, const sBTRect& crop) {
    Channel& chDescr = channelInfo[ch];
    const sBTRect was = std::exchange(chDescr.yccCrop, crop);
    Print("[%s] CH = 0x%x  YCC CROP -> [%d, %d][%d, %d]  original crop = [%d %d %d %d]\n",
          NameGet(), static_cast<unsigned>(ch), crop.x, crop.y, crop.width, crop.height, was.x,
          was.y, was.width, was.height);
    geometry_touch(chDescr);
    camera::WindowChange().crop(PROC_WINDOW_CROP_YCC, crop).apply(chDescr);
    return chDescr.started ? 0 : hAlgoControl->ClrProcCropSet(ch, crop, ALGOCTRL_FLOW_VIDEO);
}

int CDSControllerCresk::OptimizeFESSize(std::size_t ch) {
    Channel& chDescr = channelInfo[ch];
    const std::optional<sScaledWindow> fes = camera::optimal_fes(chDescr);
    // No value means that the geometry can stay. That counts as success, so ApplyFESAdjustment()
    // still goes on to the crops.
    if (!fes) return 0;
    const auto& [crop, size] = *fes;
    PELLUM_MESSAGE(debugLevel_, "optimized FES crop = [%d %d %d %d]  FES output = [%d %d]", crop.x,
                   crop.y, crop.width, crop.height, size.width, size.height);
    // Both refusals come before the first change, so the channel keeps its old geometry. A crop
    // 1900 wide is refused for an output 1920 wide, even if its height is enough.
    if (crop.width < size.width || crop.height < size.height)
        return Refuse(chDescr, "the front-end scaler would enlarge");
    if (!FESSizeIsSettable(chDescr, size)) return -1;
    // Unlike ||, the | runs both commands even if one fails, and the language leaves open which
    // goes first. The capture filter of a channel that isn't started ends up right either way:
    // each command sends crop and size together, so the later one sends both new values.
    const int rc =
        ProcessFESSizeCommand(ch, size.width, size.height) | ProcessFESCropCommand(ch, crop);
    UpdateLTMParam(ch,
                   whole(size.width >> chDescr.bSBSEnabled, size.height >> chDescr.bSBSEnabled));
    return rc;
}

int CDSControllerCresk::ApplyFESAdjustment(std::size_t ch) {
    const Channel& chDescr = channelInfo[ch];
    int rc = OptimizeFESSize(ch);
    if (rc != 0) return rc;
    // Read only now, because OptimizeFESSize() may have replaced the crop and the size in this
    // same channel entry.
    const sScaledWindow fes = {chDescr.fesCrop, {chDescr.fesOutputWidth, chDescr.fesOutputHeight}};
    for (const std::uint8_t k : {0, 1, 2}) {
        // The request itself is kept and converted anew each time, so a crop is never derived from
        // one made for an earlier size.
        if (!chDescr.fes.cropReq[k]) continue;
        const sBTRect crop = camera::crop_in_fes(chDescr, fes, *chDescr.fes.cropReq[k]);
        rc |= k != Channel::ycc
                  ? ProcessBESCropCommand(ch, crop, k)
                  : ProcessYCCCropCommand(
                        ch, chDescr.YccIsCompressed() ? camera::on_compression_grid(crop) : crop);
    }
    return rc;
}
