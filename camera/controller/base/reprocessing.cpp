// What was recorded with a raw frame comes to life again when the host sends the frame back.

#include "camera/common/services/CLensService.h"
#include "camera/common/trace.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/post_buffers.h"
#include "camera/drivers/LensCtrlDrv/motion_sample.h"
#include "camera/imageflow/CImageFlow.h"
#include "camera/records/host/sections_lens.h"
#include "pellum/buffers/CBufferPool.h"
#include "pellum/filters/CPipe.h"

#include <cstring>
#include <utility>

using camera::must;

namespace {

/// A sample for which there is no free buffer is lost.
void motion_replay(CImageFlow& flow, const sMotionSample* samples, std::size_t count) {
    CBufferPool* pool = nullptr;
    CPipe* pipe = nullptr;
    flow.MotionCaputreInputInfoGet(&pool, &pipe);
    if (pool == nullptr || pipe == nullptr) return;
    for (const sMotionSample& sample :
         std::span(samples, std::min(count, CISP_MOTION_MAX_SAMPLES))) {
        CBuffer* const buffer = sample.kind == MOTION_DATA_PROCESSED ? pool->Get(0) : nullptr;
        if (buffer == nullptr) continue;
        const sMotionDataMeta record = lens::motion_record(sample);
        std::memcpy(buffer->DataPointer(), &record, sizeof(record));
        buffer->PayloadSet(sizeof(record));
        buffer->WriteBack();
        camera::post_buffers(*pipe, {buffer});
        buffer->Release();
    }
}

void lens_replay(std::size_t ch, const sOisLogEntry* samples, std::size_t count) {
    CLensService* const pLen = CLensService::instance;
    PELLUM_CHECK(ASSERT, NULL != pLen);
    bool first = true;
    for (const sOisLogEntry& sample : std::span(samples, count)) {
        _sLenPositionXY position = {};
        position.ispTimeStamp = sample.timeCode.value();
        position.x = static_cast<float>(sample.position[0]) / 256;
        position.y = static_cast<float>(sample.position[1]) / 256;
        // The history takes later samples only, so a frame that is older than the last begins it
        // anew.
        const bool late = pLen->AddLenXYPos(ch, &position) != 0;
        if (std::exchange(first, false) && late) {
            pLen->ResetLenXY(ch);
            pLen->AddLenXYPos(ch, &position);
        }
    }
}

} // namespace

int CDSControllerBase::RawReprocessConfigurationApply(Channel& chDescr) {
    TracePoint(KTRACE_EVENT_DSC_OUTPUTCONFIG_SET);
    must(OutputConfigSet(chDescr));
    must(CropRegionSet(chDescr));
    must(StaticDPCSetup(chDescr));
    TracePoint(KTRACE_EVENT_DSC_3A_ENABLE);
    TracePoint(KTRACE_EVENT_DSC_CONFIG_APPLIED);
    return 0;
}

void CDSControllerBase::RawReprocessMetadataProcess(const HostBlock& meta) {
    constexpr std::uint16_t first_version_with_motion = 0x126;
    const auto* const stabiliser = meta.section<sCIspMetaDataSharedOis>();
    if (stabiliser == nullptr) {
        const auto* const motion = meta.section<sCIspMetaDataSharedMotion>();
        if (motion != nullptr && meta.header()->version >= first_version_with_motion)
            motion_replay(*hFlow, motion->samples, motion->count);
        return;
    }
    if (const std::uint16_t type = stabiliser->version; type != stabiliser->currentVersion) {
        PELLUM_ERROR(debugLevel_, "OIS Metadata not matching, input(%d), current(%d).\n", type,
                     stabiliser->currentVersion);
        return;
    }
    const auto* const input = meta.section<sCIspMetaDataSharedInput>();
    if (const std::size_t ch = input != nullptr ? input->channel : 0; ch < chTot)
        lens_replay(ch, stabiliser->entries,
                    std::min<std::size_t>(stabiliser->count, CISP_LENS_MAX_SAMPLES));
    motion_replay(*hFlow, stabiliser->motion, stabiliser->motionCount);
}
