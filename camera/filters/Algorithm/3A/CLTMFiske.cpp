/*
 * Makes tone mapping tables from the statistics of a measured picture and sends them on.
 * BufferProcessor checks the buffers, lets Normalise turn the histogram counts into shares, passes
 * on the faces, has the driver fill a buffer from the pool and gives that to Post. The shares are
 * kept in localHist and globalHist and overwritten for each picture, so Normalise has to run
 * before the driver does. The thumbnail isn't copied but stays in the statistics buffer, which
 * must be held until the driver has finished.
 */
#include "camera/filters/Algorithm/3A/CLTMFiske.h"

#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/common/services/CProcWindowService.h"
#include "camera/common/trace.h"
#include "camera/drivers/Algorithm/LTM/CLTMDrvLTM51.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "camera/records/pipeline/shading_grid.h"
#include "pellum/check.h"

namespace {

/// The hardware doesn't count what lies beyond its last bin, so that one gets all the rest.
void to_shares(std::span<float> shares, std::uint32_t pixels, auto count_of) {
    // With 100 pixels and counts of 50 and 30, three shares become 0.5, 0.3 and 0.2, whatever the
    // last bin counted. If the counts add up to more than pixels, the rest would be negative, so
    // it is cut off at 0. The caller has to pass at least one share and a pixel count above 0.
    float sum = 0;
    for (std::size_t i = 0; i + 1 < shares.size(); ++i)
        sum += shares[i] = float(count_of(i)) / float(pixels);
    shares.back() = std::max(1 - sum, 0.0f);
}

/// As a part of the picture that has been measured: a still's is all that the sensor has delivered,
/// whatever the zoom.
sFloatRect preview_of(const sMetaData& meta) {
    constexpr eProcWindowCrop previews[] = {PROC_WINDOW_CROP_BES0, PROC_WINDOW_CROP_BES1,
                                            PROC_WINDOW_CROP_YCC};
    constexpr sFloatRect all = {0, 0, 1, 1};
    // Without the service there is no geometry to go by, so the whole picture counts as shown.
    if (CProcWindowService::instance == nullptr) return all;
    const auto& crops =
        CProcWindowService::instance->Geometry(meta.channel, meta.frameCount).normCrops;
    const sFloatRect& picture =
        crops[meta.proc.hithUseCase != 0 ? PROC_WINDOW_CROP_SENSOR : PROC_WINDOW_CROP_FES];
    // Options above 2 are treated as 2, which keeps the index inside the table.
    const sFloatRect& shown = crops[previews[std::min<std::size_t>(meta.zoom.option, 2)]];
    // Keeps the divisions below from dividing by zero. Written as a negated test so that a NaN
    // size also ends up here, since it compares false.
    if (!(picture.width > 0 && picture.height > 0 && shown.width > 0 && shown.height > 0))
        return all;
    // Moves the shown crop into the picture's own coordinates. A picture at x = 0.1 with width 0.8
    // and a crop at x = 0.3 with width 0.4 give x = 0.2 / 0.8 = 0.25 and width 0.5.
    return {(shown.x - picture.x) / picture.width, (shown.y - picture.y) / picture.height,
            shown.width / picture.width, shown.height / picture.height};
}

} // namespace

CLTMFiske::CLTMFiske(const char* name, CObject* parent, int priority)
    : CLTM(name, parent, priority) {
    constexpr std::size_t stack_size = 4608;
    // By now the base constructor has made the driver and the members exist, so the task finds
    // both ready.
    Spawn(stack_size, 0, nullptr, true);
    TracePoint(KTRACE_EVENT_LTM_CREATED);
}

void CLTMFiske::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                std::size_t size, void* extra) {
    // The order of the four is fixed. The host's buffer isn't used here but has to be named to get
    // at the shading record behind it.
    const auto [statistics, metaData, host, shadingRecord] =
        camera::take_buffers<4>({buffers, count});
    const auto* const meta = metaData.as<sMetaData>();
    const auto* const shading = shadingRecord.as<sLensShadingMeta>();
    PELLUM_CHECK_TEXT(PRE, "ref[1] != 0", meta != nullptr, return );
    // The front end's statistics have neither the global histograms nor all samples of a thumbnail.
    if (pin != CLTM_INPUT_HITH || outputPipe_[CLTM_OUTPUT_0] == nullptr || shading == nullptr)
        return;
    // Tested only after the return above, so missing statistics count as an error only for a
    // picture that would have been used.
    PELLUM_CHECK_TEXT(PRE, "ref[0] != 0", statistics, return );
    const ltm::Thumbnail thumbnail = Normalise(statistics);
    // Unusable statistics end the work before a buffer is taken from the pool.
    if (thumbnail.data == nullptr) return;
    // The faces have to reach the driver before Process, or it would work with those of an earlier
    // picture.
    ProcessFDInput(*meta);

    const HeldBuffer tables = HeldBuffer::From(buffPool_[CLTM_POOL_0]);
    auto* const out = tables.as<sLTMMetaDataBuffer>();
    // The pool can run out, and then this picture gets no tables.
    if (out == nullptr) {
        PELLUM_ERROR(DbgLevelGet(), "Unable to get LTM buffer!");
        return;
    }
    // No return lies between this and the closing trace point, so the two always come in pairs.
    TracePoint(KTRACE_EVENT_B_LTM);
    const sSize16 picture = statistics.as<sHITHStatBuffer>()->image;
    pLTMDrv->Process(
        *meta,
        {thumbnail, localHist, globalHist, {picture.width, picture.height}, preview_of(*meta)},
        *out);
    // Set after Process, so nothing that the driver writes to the buffer can replace it.
    out->meta.lscFrame = shading->settingCounter;
    // Has to follow the last change to the tables and come before they are posted.
    tables->WriteBack();
    // A hold that has begun without any takes the first.
    if (!std::exchange(hasTables_, true) || !bUpdateSuspended_)
        Post(tables, camera::take_extra<sFrameExtraInfo>(size, extra));
    TracePoint(KTRACE_EVENT_E_LTM);
}

ltm::Thumbnail CLTMFiske::Normalise(const HeldBuffer& statistics) {
    // The local histograms arrive with twice as many bins as the driver takes, so neighbours are
    // added in pairs further down.
    constexpr std::size_t hardware_bins = 2 * ltm::bins;
    const auto* const header = statistics.as<sHITHStatBuffer>();
    if (header == nullptr) return {};
    // Gives the address of a part of the buffer, or null unless the header reports enough bytes
    // filled and the part ends within the buffer.
    const auto area = [&](std::uint32_t offset, std::size_t bytes,
                          std::size_t filled) -> const void* {
        const bool there = filled >= bytes && offset + bytes <= statistics->Size();
        return there ? reinterpret_cast<const std::byte*>(header) + offset : nullptr;
    };
    const auto* const thumbnail = static_cast<const std::uint16_t*>(
        area(header->thumbnailOffset, 2 * ltm::Thumbnail::pixels * header->planes,
             header->thumbnailStatSize));
    const auto* local = static_cast<const std::uint16_t*>(
        area(header->localHistOffset, 2 * ltm::blocks * hardware_bins, header->localHistStatSize));
    // No filled size is compared for this part: ~0u lets that test pass, and only the end of the
    // buffer limits it.
    const auto* global = static_cast<const std::uint32_t*>(
        area(header->globalHistOffset, sizeof(sRGBHistStats), ~0u));

    // The histograms count every second pixel.
    const std::uint32_t blockPixels =
        std::uint32_t{header->block.width} * header->block.height >> (header->localHistShift + 1);
    const std::uint32_t pixels = std::uint32_t{header->image.width} * header->image.height / 2;
    // Everything is tested before the first share is written, so a rejected buffer leaves the
    // histograms as they were. The pixel counts are divisors later, and a small block with a large
    // shift can bring blockPixels down to 0.
    if (thumbnail == nullptr || local == nullptr || global == nullptr ||
        header->planes < ltm::Thumbnail::samples || blockPixels == 0 || pixels == 0)
        return {};
    for (ltm::Bins& shares : localHist) {
        // Bins 0 and 1 make share 0, bins 2 and 3 make share 1, and so on. The lambda copies the
        // pointer, which moves on to the next block only afterwards.
        to_shares(shares, blockPixels,
                  [local](std::size_t i) { return local[2 * i] + local[2 * i + 1]; });
        local += hardware_bins;
    }
    for (auto& shares : globalHist) {
        to_shares(shares, pixels, [global](std::size_t i) { return global[i]; });
        // The global histograms lie one behind another and have as many bins as the shares, so
        // nothing is paired here.
        global += shares.size();
    }
    return {thumbnail, header->planes};
}

/// A still waits for its tables, so they displace older ones.
void CLTMFiske::Post(const HeldBuffer& tables, const sFrameExtraInfo& info) {
    CPipe* const pipe = outputPipe_[CLTM_OUTPUT_0];
    // Kept as a lambda because a still may need a second attempt with the same buffer.
    const auto post = [&] {
        return camera::post_buffers(pipe, deliveredMessages_, {tables.get()}, info);
    };
    if (post()) return;
    // Other kinds of frame don't push anything out: if the pipe won't take their tables, they are
    // given up with the message at the end.
    if (info.kind == FRAME_KIND_STILL) {
        // May come back empty, so the frame number is printed only if there is a record to read it
        // from.
        const HeldBuffer dropped = camera::drop_oldest(*pipe);
        if (const auto* const it = dropped.as<sLTMMetaDataBuffer>())
            PELLUM_ERROR(DbgLevelGet(), "drop ltm buf from frame=%d", it->meta.frameCount);
        // One buffer is dropped and one more attempt made. If that fails too, the still's tables
        // are given up as well.
        if (post()) return;
    }
    PELLUM_ERROR(DbgLevelGet(), "failed to send LTM buffer for frame=%d",
                 tables.as<sLTMMetaDataBuffer>()->meta.frameCount);
}
