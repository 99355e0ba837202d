#pragma once
// Frames that go through the engine more than once, and frames that leave in the order of a group.

#include "camera/filters/AlgoControl/Frame.h"
#include "camera/filters/AlgoControl/descriptor.h"
#include "camera/records/channels.h"
#include "camera/records/frame/source.h"
#include "camera/records/white_balance/slave.h"

namespace algo {

void MultiPassInfoInit(sAlgoControlChDescr& d, sMetaData& meta);
/// For a frame without passes, when it is its turn: its outputs may have changed while it waited.
/// Answers whether it has steps.
bool StepsBegin(sAlgoControlChDescr& d, sMetaData& meta);

/// The pass that makes the picture.
constexpr u16 picture_pass(eMultiPassMode mode) {
    constexpr u16 passes[MULTI_PASS_MODE_TOT] = {0, 1, 3, 1, 2};
    return passes[mode];
}
inline bool makes_picture(const sAlgoControlProcessedFrame& job) {
    return job.passId == picture_pass(eMultiPassMode{job.mpMode}) &&
           (job.msMode == MULTI_STEP_MODE_NONE || job.stepId == PICTURE_STEP);
}

/// Of the frames that a flash lights, white balance measures the first that it gets, and the still
/// is the last. The cameras of a pair count their frames by themselves, so only the tag tells of
/// the moment.
inline bool belongs_to(const sAWBMetaData& awb, u32 frame, u32 syncTag, u32 framesLit) {
    const u32 later = syncTag != INVALID_FRAME_COUNT
                          ? static_cast<u32>(camera::frames_between(awb.syncTag, syncTag))
                          : frame - awb.frameCount;
    return later < std::max(framesLit, 1u);
}

/// The rear cameras are one, and the front ones.
inline bool in_one_pair(const sAlgoControlChDescr& one, const sAlgoControlChDescr& other) {
    return one.channel / 2 == other.channel / 2;
}
/// Depth may be measured from it and its partner's. The rear cameras' takes the tele camera's view:
/// while the wide one leads, neither frame would ever be done with waiting for the other.
inline bool is_one_of_two_views(const sAlgoControlChDescr& d, const sMetaData& meta) {
    const bool rear = d.channel <= TELE_CAM_CH, leads = meta.masterCamPreview != 0;
    return is_synchronised(meta) && !meta.proc.orderSyncExempt &&
           (!rear || leads == (d.channel == TELE_CAM_CH));
}
/// It leaves together with its partner's.
inline bool keeps_order(const sAlgoControlChDescr& d, const sMetaData& meta) {
    return d.orderSync && is_one_of_two_views(d, meta);
}

/// Whose frame may leave next. Of two rear frames with one tag, the later one leaves first.
struct OrderTag {
    u32 tag;
    u16 channel;
    u16 present = 1; ///< a FIFO can't hold 0

    static OrderTag of(std::size_t ch, const sMetaData& meta) {
        const bool yields = ch == TELE_CAM_CH || (ch == WIDE_CAM_CH && !meta.masterCamPreview);
        return {meta.syncTag.tag, static_cast<u16>(yields ? ch ^ 1 : ch)};
    }
    static OrderTag of(void* pointer) { return std::bit_cast<OrderTag>(pointer); }
    void* pointer() const { return std::bit_cast<void*>(*this); }
};

} // namespace algo
