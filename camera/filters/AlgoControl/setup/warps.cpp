// The main scaler's warps: against a camera's shaking, and against the distortion of the depth
// engine's input. Each has a table in a buffer that the flow takes over.

#include "arch/saturate.h"
#include "camera/common/services/CServices.h"
#include "camera/drivers/Distortion/CDistDrv.h"
#include "camera/filters/AlgoControl/setup/FrameSetup.h"

namespace algo {

std::span<s32> FrameSetup::WarpTableTake() {
    bes.warperM3Buf = HeldBuffer::From(shared.warperM3BufPool);
    PELLUM_CHECK_TEXT(ASSERT, "pDescr->paramBES.warperM3Buf != 0", bool(bes.warperM3Buf));
    return {bes.warperM3Buf.as<s32>(), bes.warperM3Buf->Size() / sizeof(s32)};
}

void FrameSetup::WarpTableUse(u32 words) {
    bes.warperM3BufWords = words;
    d.dmaEnable[DMA_BES_WARP] = words != 0;
    if (words == 0) bes.warperM3Buf.Release();
}

/// Only the video of a rear camera is stabilised.
void FrameSetup::StabilisationSet() {
    if (bes.visOn == 0 || !frame.video() || frame.from_memory() || bes.bVIOReplay ||
        CServices::GetCameraOrientationByChannelId(d.channel) != 0 ||
        !ScalerMakes(IMAGE_BE_OUTPUT_0))
        return;
    const BESParams::Output& out = bes.output[0];
    const sBTRect& crop = bes.cropRect[0];
    CVisCtrlDrv::_sVisProcessFrameInfo job = {bes.inWidth,
                                              bes.inHeight,
                                              out.outWidth,
                                              out.outHeight,
                                              u16(crop.width),
                                              u16(crop.height),
                                              VFLOWFISKE_BES_SCL,
                                              out.paddingRows,
                                              out.outFormat,
                                              out.chromaOffsetH,
                                              out.chromaOffsetV,
                                              bes.sharpnessKnob,
                                              0,
                                              crop.x + (s32(crop.width) - bes.inWidth) / 2,
                                              crop.y + (s32(crop.height) - bes.inHeight) / 2};
    PELLUM_MESSAGE(level, "inW=%d, inH=%d, inCW=%d, inCH=%d, oW=%d, oH=%d", job.inW, job.inH,
                   job.cropW, job.cropH, job.outW, job.outH);

    CVisCtrlDrv& stabiliser = *d.hVisDrv;
    stabiliser.algOn = bes.visOn & 1;
    // Without that output the scaler may work for the depth engine.
    stabiliser.warpOn = bes.visOn & 2 && bes.outEnable[0];
    drv.hBESDrv.SetEffect(bes.visEffect);
    const std::span<s32> table = WarpTableTake();
    u32 words = 0;
    stabiliser.Process(frame.host, &meta, &drv.hBESDrv, &job, table.data(), u32(table.size()),
                       &words);
    WarpTableUse(words);
}

/// False: there is none. The table for all frames is kept until the driver has a new one.
bool FrameSetup::DistortionTableFetch() {
    constexpr unsigned wide_lens = 1;
    VisionParams& vision = d.paramVision;
    if (vision.bDynamicGDC) {
        vision.bStaticGDCTableValid = false;
        return distortion->GetGDCMemTable(vision.gdcTable.data(), wide_lens,
                                          s32(meta.distortion.first[8]), &vision.gdcRadius,
                                          true) == 0;
    }
    if (distortion->NewStaticGDCTable(wide_lens) || !vision.bStaticGDCTableValid) {
        // The capture filter may make another one meanwhile, which counts for the next frame.
        distortion->StaticGDCTableDone(wide_lens);
        vision.bStaticGDCTableValid =
            distortion->GetStaticGDCMemTable(vision.gdcTable.data(), wide_lens,
                                             &vision.gdcRadius) == 0;
    }
    return vision.bStaticGDCTableValid;
}

/// For the wide camera, whose main scaler makes the depth engine's input of `crop`.
void FrameSetup::DistortionWarpSet(const sBTRect& crop, sRectSize output) {
    const sDistortionMeta& lens = meta.distortion;
    VisionParams& vision = d.paramVision;
    // The warp reads pixels from beyond the crop.
    if (distortion == nullptr || lens.crop.x == 0 || lens.crop.y == 0 || !DistortionTableFetch())
        return;

    const auto rounded = [](u32 word) {
        return s32(arch::saturate<s16>(std::bit_cast<float>(word) + 0.5f));
    };
    const sBTRect centre =
        Mapped(DOMAIN_SENSOR, DOMAIN_FES, {rounded(lens.first[3]), rounded(lens.first[4]), 0, 0});
    const u32 radius = Mapped(DOMAIN_SENSOR, DOMAIN_FES, {0, 0, vision.gdcRadius, 0}).width;
    const u32 scale = radius < 512 ? 3 : radius < 1024 ? 2 : radius < 2048 ? 1 : 0;
    PELLUM_MESSAGE(level, "maxRadius %d, Radius %d radScale %d outw %d outh %d", vision.gdcRadius,
                   radius, scale, output.width, output.height);

    CISPBESProcDrvFiske& block = drv.hBESDrv;
    const std::span<s32> table = WarpTableTake();
    u32 words = 0;
    block.EnableGDC(true, VFLOWFISKE_BES_SCL);
    block.SetGDCM3Buffer(table.data(), u32(table.size()), &words, centre.x * 16, centre.y * 16,
                         u8(block.radScaleDornToEsko(scale)), vision.gdcTable.data(), crop,
                         output.width, output.height);
    block.SetupWarpConfig(0, 0, 0, 7, 0, 0, 0, 0, 1, 0, 3, 0);
    PELLUM_MESSAGE(level, "warpM3BufSizeInWord %d\n", words);
    WarpTableUse(words);
    vision.bPDEWarpActive = words != 0;
}

} // namespace algo
