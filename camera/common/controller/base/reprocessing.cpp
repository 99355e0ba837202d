// What was recorded with a raw frame comes to life again when the host sends the frame back.

#include "camera/common/controller/base/CDSControllerBase.h"
#include "camera/common/controller/post_buffers.h"
#include "camera/common/imageflow/CImageFlow.h"
#include "camera/common/services/CLensService.h"
#include "camera/common/trace.h"
#include "camera/records/host_sections.h"
#include "camera/records/motion.h"
#include "pellum/buffers/CBufferPool.h"
#include "pellum/filters/CPipe.h"
#include "pellum/link/CEnvironment.h"

#include <cstring>

using camera::must;

namespace {

#pragma pack(push, 4)
struct RecordedMotion {
    std::uint64_t ispTimeStamp, zephTime;
    std::uint16_t kind, reserved;
    std::uint16_t tags[2];
    std::int32_t attitude[4];          ///< 30 fraction bits
    std::int32_t gravity[3];           ///< 16
    std::int32_t predictedAttitude[4]; ///< 30
    std::int32_t others[5];
    std::int32_t acceleration[3]; ///< 16
};
static_assert(sizeof(RecordedMotion) == sizeof(sMotionSample));

struct RecordedLens {
    std::uint64_t ispTimeStamp;
    std::uint32_t reserved0[4];
    std::int32_t x, y; ///< 8 fraction bits
    std::uint32_t reserved1[12];
};

struct StabiliserSection {
    static constexpr std::size_t section = CISP_META_DATA_OIS;
    static constexpr std::uint16_t currentType = 4;
    std::uint16_t type, lensCount, motionCount, reserved;
    RecordedLens lens[510];
    sMotionSample motion[CISP_MOTION_MAX_SAMPLES];
};
static_assert(offsetof(StabiliserSection, motion) == 0x9F68);
#pragma pack(pop)

_sQuaternion recorded_quaternion(const std::int32_t (&it)[4]) {
    constexpr double unit = 1 << 30;
    return {it[0] / unit, it[1] / unit, it[2] / unit, it[3] / unit};
}

_sVector3d recorded_vector(const std::int32_t (&it)[3]) {
    const auto value = [](std::int32_t fixed) { return static_cast<float>(fixed) / (1 << 16); };
    return {value(it[0]), value(it[1]), value(it[2])};
}

/// A sample for which there is no free buffer is lost.
void motion_replay(CImageFlow& flow, const sMotionSample* samples, std::size_t count) {
    CBufferPool* pool = nullptr;
    CPipe* pipe = nullptr;
    flow.MotionCaputreInputInfoGet(&pool, &pipe);
    if (pool == nullptr || pipe == nullptr) return;
    for (const sMotionSample& sample :
         std::span(samples, std::min(count, CISP_MOTION_MAX_SAMPLES))) {
        const auto it = camera::load<RecordedMotion>(&sample);
        CBuffer* const buffer = it.kind == MOTION_DATA_PROCESSED ? pool->Get(0) : nullptr;
        if (buffer == nullptr) continue;
        sMotionDataMeta& record = *new (buffer->DataPointer()) sMotionDataMeta{};
        record.ispTimeStamp = it.ispTimeStamp;
        record.zephTime = it.zephTime;
        record.kind = MOTION_DATA_PROCESSED;
        record.sampleTag = it.tags[0];
        record.attitude = recorded_quaternion(it.attitude);
        record.gravity = recorded_vector(it.gravity);
        record.predictedAttitude = recorded_quaternion(it.predictedAttitude);
        record.acceleration = recorded_vector(it.acceleration);
        buffer->PayloadSet(sizeof(record));
        buffer->WriteBack();
        camera::post_buffers(*pipe, {buffer});
        buffer->Release();
    }
}

void lens_replay(std::size_t ch, const RecordedLens* samples, std::size_t count) {
    CLensService* const pLen = CLensService::instance;
    PELLUM_CHECK(ASSERT, NULL != pLen);
    for (const RecordedLens& sample : std::span(samples, count)) {
        _sLenPositionXY position = {};
        position.ispTimeStamp = sample.ispTimeStamp;
        position.x = static_cast<float>(sample.x) / 256;
        position.y = static_cast<float>(sample.y) / 256;
        pLen->AddLenXYPos(ch, &position);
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
    if (const auto* const system = meta.section<sCIspMetaDataSharedSystem>())
        CEnvironment::instance->clockPairs.Add(
            {system->clockPair[0].value(), system->clockPair[1].value()});

    const auto* const stabiliser = meta.section<StabiliserSection>();
    if (stabiliser == nullptr) {
        const auto* const motion = meta.section<sCIspMetaDataSharedMotion>();
        if (motion != nullptr && meta.header()->version >= first_version_with_motion)
            motion_replay(*hFlow, motion->samples, motion->count);
        return;
    }
    if (const std::uint16_t type = stabiliser->type; type != stabiliser->currentType) {
        PELLUM_ERROR(debugLevel_, "OIS Metadata not matching, input(%d), current(%d).\n", type,
                     stabiliser->currentType);
        return;
    }
    const auto* const input = meta.section<sCIspMetaDataSharedInput>();
    if (const std::size_t ch = input != nullptr ? input->channel : 0; ch < chTot)
        lens_replay(ch, stabiliser->lens,
                    std::min(std::size_t{stabiliser->lensCount}, std::size(stabiliser->lens)));
    motion_replay(*hFlow, stabiliser->motion, stabiliser->motionCount);
}
