// Commands for the small pictures that depth, detection and odometry work on.

#include "camera/filters/AlgoControl/calculations.h"
#include "camera/filters/AlgoControl/commands/handlers.h"

namespace algo {
namespace {

void VisionResEnable(Descr& d, bool enable, u32 resID) {
    // The id indexes the array directly, here and in the two commands below.
    ALGO_REQUIRE(d, resID < VISION_RES_TOT);
    d.paramVision.resolution[resID].enable = enable;
}

void VisionResCropSet(Descr& d, const sBTRect& crop, u32 resID) {
    ALGO_REQUIRE(d, resID < VISION_RES_TOT);
    d.paramVision.resolution[resID].crop = crop;
}

void VisionResSizeSet(Descr& d, u16 width, u16 height, u32 resID) {
    ALGO_REQUIRE(d, resID < VISION_RES_TOT);
    d.paramVision.resolution[resID].size = {width, height};
}

void PDEEnable(Descr& d, bool preview, bool still) {
    PELLUM_ALGO(d.shared->dbgTopicLevel[TOPIC_DEPTH], " ch=%ld, PDEEnable=%d,%d", d.channel,
                preview, still);
    // The preview switch also decides `orderSync`; the one for stills has no say in it.
    d.orderSync = d.pdeEnable[ALGOCTRL_FLOW_VIDEO] = preview;
    d.pdeEnable[ALGOCTRL_FLOW_STILL] = still;
    // The service may not exist. The flags above are kept all the same.
    if (CPipelineDecimationService* const service = CPipelineDecimationService::instance)
        service->AddOrModifyOneConfig(static_cast<u16>(Slot::depth), 1, preview ? 2 : 1);
}

/// The size of the pyramid's base that the second scaler makes of `crop`, beside an output.
sRectSize BaseBeside(const Descr& d, sRectSize size, const sBTRect& crop) {
    constexpr u32 widest = 4609, instead = 1920; // as the frames have it
    // Scales the height by the same ratio in 16-bit fixed point, then rounds it down to a multiple
    // of 4. For 4624x3472 the ratio is 157832, the height 1441, and the result 1920x1440.
    if (size.width > widest)
        return {instead, u32(u64{size.height} * 65536 / (u64{size.width} * 65536 / instead)) & ~3u};
    // If either side is under half the crop's, both are replaced: 1000x2000 from a crop of
    // 4000x3000 becomes 2000x1500.
    if (size.height < crop.height / 2 || size.width < crop.width / 2) {
        PELLUM_WARNING(d.owner->DbgLevelGet(), "AuxScl can only downscale upto 4x!!");
        size = {crop.width / 2, crop.height / 2};
    }
    return {size.width & ~3u, size.height & ~3u};
}

/// Of the picture that odometry has, or whose pyramid it has. Empty without an output, and where
/// it would have to unpack one.
sRectSize OdometryBase(const Descr& d, bool reduced) {
    const BESParams& bes = d.paramBES;
    const auto traced = [&](const char* from, const sBTRect& crop, sRectSize size) {
        ALGO_TRACE(d, " InCrop[%s]:w=%d,h=%d,out:w=%d,h=%d", from, crop.width, crop.height,
                   size.width, size.height);
        return size;
    };
    // Logs the size as it was before any adjustment, then fits it for the second scaler if a
    // reduced picture is wanted.
    const auto beside = [&](const char* from, const sBTRect& crop, sRectSize size) {
        traced(from, crop, size);
        return reduced ? BaseBeside(d, size, crop) : size;
    };
    const sBTRect& tap = d.paramNoiClr.clrProcCroppedRect[ALGOCTRL_FLOW_VIDEO];
    const BESParams::Output &first = bes.output[0], &second = bes.output[1];
    // Looks at the output that would serve: the second if it is on, else the first, else the
    // colour block's.
    const bool compressed = bes.outEnable[1]   ? second.cmpEnable
                            : bes.outEnable[0] ? first.cmpEnable
                                               : d.paramNoiClr.clrProcOutCmp;
    if (compressed && !reduced) return {};
    // A pyramid that has been given its own input size overrides the outputs, but just for reduced
    // pictures.
    if (reduced && bes.pyramid.inWidth != 0 && bes.pyramid.inHeight != 0)
        return {bes.pyramid.inWidth, bes.pyramid.inHeight};
    // This output comes from the second scaler itself, so its size is taken as it is, without
    // BaseBeside.
    if (bes.outEnable[1])
        return traced("AuxScl", bes.cropRect[1], {second.outWidth, second.outHeight});
    // The colour block's picture is only taken where there is no other.
    if (d.paramNoiClr.streamYCCTapEnable && (reduced || !bes.outEnable[0]))
        return beside("ClrBe", tap, {tap.width, tap.height});
    if (!bes.outEnable[0]) return {};
    return beside("BesScl", bes.cropRect[0],
                  {first.outWidth, u32{first.outHeight} + first.paddingRows});
}

/// The factor has 10 fraction bits.
void PYRVIOOutputConfig(Descr& d, sPyrVioOutputConfigInfo& info, u16 downScale, u16& status) {
    // The fraction is dropped: 4096 means 4, and 2560, which is 2.5, counts as 2.
    const u32 factor = downScale >> 10;
    ALGO_REQUIRE(d, factor <= 16);
    // At a factor of 1 the picture itself is used, and otherwise a pyramid's base.
    sRectSize size = OdometryBase(d, factor != 1);
    if (size.width == 0) {
        PELLUM_ALGO_ERROR(d.owner->DbgLevelGet(), "No output is enabled!");
        // The status is written only in this case. The function goes on, and the size it reports
        // is then 0x0, since halving leaves 0 at 0.
        status = 0xFFFF;
    }
    // Halves once for each power of two, rounding up: at a factor of 4, 1922x1080 becomes 961x540
    // and then 481x270. A factor of 3 halves once, just as 2 does.
    for (u32 left = factor; left > 1; left /= 2)
        size = {(size.width + 1) / 2, (size.height + 1) / 2};
    info.width = size.width;
    info.height = size.height;
}

} // namespace

// `keyEnable` can also be written and read as property 0x1413, so the last writer of either kind
// wins.
constinit const Handlers vision_handlers{
    row<VisionResEnable>(algo_command::VisionResEnable),
    row<VisionResCropSet>(algo_command::VisionResCropSet),
    row<VisionResSizeSet>(algo_command::VisionResSizeSet),
    row<PDEEnable>(algo_command::PDEEnable),
    row<PYRVIOOutputConfig>(algo_command::PYRVIOOutputConfig),
    row<stores<ALGO_FIELD(rawOut2Always)>>(algo_command::RawPDPEnable),
    row<stores<ALGO_FIELD(paramVision.keyConfig)>>(algo_command::KeyPointConfigSet),
    row<answers<ALGO_FIELD(paramVision.keyConfig)>>(algo_command::KeyPointConfigGet),
    row<stores<ALGO_FIELD(paramVision.keyEnable)>>(algo_command::KeyPointEnableSet),
    row<answers<ALGO_FIELD(paramVision.keyEnable)>>(algo_command::KeyPointEnableGet),
};

} // namespace algo
