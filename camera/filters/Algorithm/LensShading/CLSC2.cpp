/*
 * Passes the thumbnail in a frame's statistics to the shader's adaptation, and leaves frames to
 * CLSC. The statistics are looked for in the host's metadata block first and in their own buffer
 * second. Either way take_thumbnail() checks the layout, works out which part of the sensor was
 * seen and hands over the samples. No record is made on this path; it only changes what the shader
 * bases later ones on.
 */
#include "camera/filters/Algorithm/LensShading/CLSC2.h"

#include "camera/bases/intake.h"
#include "camera/drivers/Algorithm/LensShading/Shader.h"
#include "camera/records/capture/messages.h"
#include "camera/records/host/metadata.h"
#include "camera/records/metadata.h"
#include "camera/records/statistics/statistics.h"
#include "pellum/check.h"

namespace {

/// The record may lie in the host's block, so each of its numbers is read once.
void take_thumbnail(std::span<const std::byte> record, const sMetaData& meta, lsc::Shader& shader) {
    if (record.size() < sizeof(_FE_3A_Stats_Fiske)) return;
    const auto& stats = *reinterpret_cast<const _FE_3A_Stats_Fiske*>(record.data());
    const sStatArea area = stats.thumbnail;
    // The samples are read as 16-bit numbers, so the offset has to be even. The sum is made in 64
    // bits: in 32, 0xFFFFFFFE + 4 would wrap to 2 and pass.
    if (area.offset % 2 != 0 || std::uint64_t{area.offset} + area.size > record.size()) return;
    // Statistics don't know that the sensor has halved its picture, or leaves out its edges, or
    // that a zoom does. The profiles show all of it.
    const sLSParamsCropped& crop = shader.Crop();
    sBTRect zoom = meta.zoom.sensorReadOutCropRect;
    // Statistics not made on the fly start at the corner of the raw crop, so it is added to that
    // of the readout.
    if (!meta.onTheFlyStats) {
        zoom.x += meta.zoom.rawDMASrcCropRect.x;
        zoom.y += meta.zoom.rawDMASrcCropRect.y;
    }
    CAdaptiveLS2& als = shader.als;
    // Binning is undone to get sensor pixels: with binW = 1, a zoom.x of 100 counts as 200, and
    // with a cropX of 8 the thumbnail starts at 208. The decimation grows by the same power of
    // two.
    const bool prepared = als.prepareThumbnailGainMaps(
        {stats.thumbnailSize.width, stats.thumbnailSize.height, stats.thumbnailDownsampleX,
         stats.thumbnailDownsampleY, std::uint8_t(stats.decimationX + meta.binW),
         std::uint8_t(stats.decimationY + meta.binH), stats.scaleX, stats.scaleY,
         crop.cropX + (std::uint32_t(zoom.x) << meta.binW),
         crop.cropY + (std::uint32_t(zoom.y) << meta.binH)});
    // The gain maps are prepared even when no thumbnail is waited for.
    if (!prepared || !als.WaitsForThumbnail()) return;
    als.TakeThumbnail({stats.At<std::uint16_t>(area.offset), area.size / 2}, stats.thumbnailTotal,
                      meta.awb.sceneLux[0], meta.ae.gainDigi);
}

} // namespace

CLSC2::CLSC2(const char* name, CObject* parent, int priority) : CLSC(name, parent, priority) {
    constexpr std::size_t stack_size = 1792;
    // Done here and not in CLSC: during the base constructor, virtual calls wouldn't reach the
    // overrides of this class yet.
    Spawn(stack_size, 0, nullptr, true);
}

void CLSC2::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                            void* extra) {
    if (pin != CLSC_INPUT_STATS) return CLSC::BufferProcessor(pin, count, buffers, size, extra);
    const auto [statistics, metaData, host] = camera::take_buffers<3>({buffers, count});
    const auto* const meta = metaData.as<sMetaData>();
    PELLUM_CHECK_TEXT(PRE, "ref[1] != 0", meta != nullptr, return );
    const CAdaptiveLS2& als = shader_->als;
    // The statistics of a replayed frame mustn't steer the choice for the live stream.
    const bool replayed = meta->format.path == STREAMING_MODE_REPROCESS ||
                          meta->format.path == STREAMING_MODE_REPROCESS_2;
    if (!shader_->IsReady() || !als.IsEnabled() || als.Method() != CISP_ALS_METHOD_PROFILES ||
        replayed)
        return;

    // The table of sections doesn't know how large the statistics are.
    if (const auto head =
            HostBlock(host.get()).bytes(CISP_META_DATA_STATS, sizeof(_FE_3A_Stats_Fiske));
        !head.empty())
        return take_thumbnail(
            {head.data(), static_cast<std::byte*>(host->DataPointer()) + host->Size()}, *meta,
            *shader_);
    if (!statistics) return;
    // Drops what the cache holds of the buffer before the processor reads it.
    statistics->Invalidate();
    take_thumbnail({static_cast<const std::byte*>(statistics->DataPointer()), statistics->Size()},
                   *meta, *shader_);
}
