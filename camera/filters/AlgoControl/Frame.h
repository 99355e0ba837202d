#pragma once
// A frame as it lies in one of algorithm control's queues, and the questions that many ask of it.

#include "camera/common/services/CPipelineDecimationService.h"
#include "camera/drivers/FE/routing.h"
#include "camera/records/capture/messages.h"
#include "camera/records/exposure/plans.h"
#include "camera/records/frame_info.h"
#include "camera/records/host/metadata.h"
#include "camera/records/metadata.h"
#include "camera/records/pipeline/multi_pass.h"
#include "camera/wire/general_process.h"
#include "pellum/buffers/CBuffer.h"
#include "pellum/containers/CMsgQueue.h"

#include <cstring>
#include <optional>

namespace algo {

using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
using s16 = std::int16_t;
using s32 = std::int32_t;

inline constexpr u32 INVALID_FRAME_COUNT = 0xFFFFFFFF;
inline constexpr u8 maxPasses[MULTI_PASS_MODE_TOT] = {1, 2, 4, 3, 3};
inline constexpr u8 maxSteps[MULTI_STEP_MODE_TOT] = {1, 9, 2, 3, 2, 3};

/// The decimation service's slots.
enum class Slot : u16 {
    raw_noise = 3,
    exposure = 5,
    focus = 6,
    white_balance = 7,
    tone_statistics = 8,
    focus_pixels = 10,
    tone_curve = 11,
    noise_filter = 12,
    full_scaler = 14,
    band_noise = 15,
    depth = 16,
    second_output = 17,
    dynamic_defects = 19,
    shading = 20,
    odometry = 22,
    pyramid = 23,
    slave_focus_pixels = 24,
    blur = 25,
};

inline CBuffer* buffer_of(const sEntry& entry, std::size_t slot) {
    return slot < entry.entry.buffRef.buffers ? entry.entry.buffRef.ref[slot] : nullptr;
}
template <typename Record>
Record* record_in(const CBuffer* buffer) {
    const bool fits = buffer != nullptr && buffer->Size() >= sizeof(Record);
    return fits ? static_cast<Record*>(buffer->DataPointer()) : nullptr;
}
inline sMetaData& metadata_of(const sEntry& entry) {
    return *static_cast<sMetaData*>(buffer_of(entry, CIC_BUFFER_METADATA)->DataPointer());
}
template <typename Extra>
Extra& extra_of(sEntry& entry) {
    static_assert(sizeof(Extra) <= PELLUMMSG_REF_EXTRA_SIZE);
    return *reinterpret_cast<Extra*>(entry.entry.buffRef.extra);
}

/// The host has sent it, to be processed again.
inline bool is_from_memory(const sMetaData& meta) {
    return meta.format.path == STREAMING_MODE_REPROCESS ||
           meta.format.path == STREAMING_MODE_REPROCESS_2;
}
inline bool is_synchronised(const sMetaData& meta) { return meta.syncTag.chInSync >= 2; }
/// Its bracket has a set of knobs for each frame.
inline bool is_unified_bracket(const sMetaData& meta) {
    return ::is_unified_bracket(meta.ae.bracketMode);
}
inline sMultiPassProcessing passes_of(const sMetaData& meta) {
    return sMultiPassProcessing::of(meta.tm.multiPass);
}
inline eMultiPassMode pass_mode_of(const sMetaData& meta) {
    return eMultiPassMode{passes_of(meta).multiPassMode};
}

/// Whether a decimated stage runs for this frame. Without the service the answer is `otherwise`.
inline bool is_due(Slot slot, const sMetaData& meta, bool otherwise) {
    CPipelineDecimationService* const service = CPipelineDecimationService::instance;
    return service == nullptr
               ? otherwise
               : service->IsSlotReadyToRun(static_cast<u16>(slot), meta.frameCount,
                                           service->FrameTime(meta.frameRate), meta.channel);
}

/// The same for a stage that counts frames, however long each takes.
inline bool is_due_by_count(Slot slot, const sMetaData& meta, bool otherwise) {
    CPipelineDecimationService* const service = CPipelineDecimationService::instance;
    return service == nullptr ? otherwise
                              : service->IsSlotReadyToRun(static_cast<u16>(slot), meta.frameCount,
                                                          1, meta.channel);
}

/// An entry that has yet to be prepared.
struct Frame {
    explicit Frame(sEntry& it)
        : entry(it), meta(metadata_of(it)), extra(extra_of<sFrameExtraInfo>(it)),
          host(buffer(CIC_BUFFER_HOST_METADATA)) {}

    CBuffer* buffer(std::size_t slot) const { return buffer_of(entry, slot); }

    bool still() const { return extra.kind == FRAME_KIND_STILL; }
    bool general() const { return extra.kind == FRAME_KIND_GENERAL_PROCESS; }
    /// With the size and the format of its output, and the buffer for it.
    bool brings_output() const { return general() && meta.out.bReprocess; }
    /// The host wants its raw pixels corrected, and no picture of them.
    bool stays_raw() const {
        return brings_output() && meta.proc.gpOutputFormat == GENERAL_PROCESS_OUTPUT_RAW;
    }
    bool video() const { return !still() && !general(); }
    bool from_memory() const { return is_from_memory(meta); }
    /// Its settings are those that its host metadata has recorded.
    bool replayed() const { return meta.format.path == STREAMING_MODE_REPROCESS; }
    bool infrared() const { return meta.projector.kind == 1; }
    bool monochrome() const { return infrared() || meta.projector.kind == 3; }
    /// Where it enters the engine. One from memory may do so further down.
    u32 source() const {
        constexpr u32 first_inner = 32;
        if (from_memory() && meta.statInputIndex >= first_inner &&
            meta.statInputIndex <= DATA_SOURCE_VELMO_AUX_PROC_DMA)
            return meta.statInputIndex;
        return DATA_SOURCE_VELMO_SENS0_DMA + (infrared() ? meta.channel : 0);
    }
    bool binned() const { return meta.binW != 0 || meta.binH != 0; }
    /// The first pass of a capture that keeps its raw pixels, which no gain may touch.
    bool pass_through() const { return passes_of(meta).firstPass != 0; }
    bool has_ycc_output() const {
        return meta.out.mode == OUTPUT_MODE_YCC || meta.out.mode == OUTPUT_MODE_YCC_AND_SCALERS;
    }

    sEntry& entry;
    sMetaData& meta;
    sFrameExtraInfo& extra;
    const HostBlock host;
};

} // namespace algo
