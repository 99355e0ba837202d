#pragma once

#include "encoder/ratecontrol/bit_accounting.h"
#include "encoder/ratecontrol/lookahead_window.h"
#include "encoder/ratecontrol/pass_state.h"
#include "encoder/ratecontrol/qp_decision.h"
#include "encoder/records/status.h"

#include <cstdint>
#include <optional>

/// The rate control of one session: gives every frame the QP that keeps the stream at its bitrate.
///
/// A frame's road: updatePTS when it comes in; calcFPSinstantaneous, the questions about references
/// and setRateControlFrameInfo when its references are chosen; RateControl for its QP; UpdateBits
/// and Accumulate when its cost is known.
///
/// With look-ahead each frame is coded twice. Each pass has its own state: 0 is the final pass, 1
/// the look-ahead pass. What names no pass goes to the active one.
class CRateControl {
  public:
    /// Refuses what the quantiser has no steps for: more than 10 bits of depth.
    MirelStatus Init(const sCRCInitParams& params);
    /// The stream starts again with this frame; only its frame rate goes on.
    void Reset(const RCFrameInfo& info);
    void SetActivePass(std::uint32_t pass) { rcIndex = pass & 1; }

    void updatePTS(const RCFrameInfo& info);
    void calcFPSinstantaneous(const RCFrameInfo& info, std::uint32_t pass);
    void setRateControlFrameInfo(const RCFrameInfo& info, const _sMIRELFrameInfo& frame,
                                 std::uint32_t pass);
    void updateTempID(std::uint16_t temporalId, std::uint16_t virtualTemporalId);

    std::uint32_t RateControl(const QpRequest& request);

    enum Engine : std::uint32_t { pipe = 0, transcode = 1 };
    void UpdateBits(std::uint32_t encodeOrder, const sCRCStatPerFrame& statistics,
                    std::uint32_t engine, std::uint32_t pass);
    void Accumulate(SliceType sliceType, std::uint32_t encodeOrder, std::uint32_t displayOrder,
                    const sCRCStatPerFrame& statistics);

    /// Places in the decoded picture buffer, or NO_REFERENCE. To be asked in this order.
    bool getIsThisFrameMarkedAsNonReference(const RCFrameInfo* info, std::int32_t* flag);
    std::uint32_t getFrameIndexReferenceFrameL00(const RCFrameInfo* info) {
        return Ask(info, ReferencePatterns::l00);
    }
    std::uint32_t getFrameIndexReferenceFrameL01(const RCFrameInfo* info) {
        return Ask(info, ReferencePatterns::l01);
    }
    std::uint32_t getFrameIndexReferenceFrameL02(const RCFrameInfo* info) {
        return Ask(info, ReferencePatterns::l02);
    }
    std::uint32_t getFrameIndexReferenceFrameL03(const RCFrameInfo* info) {
        return Ask(info, ReferencePatterns::l03);
    }
    std::uint32_t getFrameIndexReferenceFrameL10(const RCFrameInfo* info) {
        return Ask(info, ReferencePatterns::l10);
    }
    std::uint32_t getFrameIndexReferenceFrameL11(const RCFrameInfo* info) {
        return Ask(info, ReferencePatterns::l11);
    }
    std::uint32_t getFrameIndexReferenceFrameL12(const RCFrameInfo* info) {
        return Ask(info, ReferencePatterns::l12);
    }
    std::uint32_t getFrameIndexReferenceFrameL13(const RCFrameInfo* info) {
        return Ask(info, ReferencePatterns::l13);
    }

    /// The duration is an average, in ticks of the given unit.
    void getFpsAndDuration(std::int32_t timescale, float& fps, float& duration) const;
    HierarchicalMode getHierarchicalMode() const { return session.hierMode; }
    const PassState& Pass(std::uint32_t pass) const { return passes[pass & 1]; }

  private:
    void ProcessInit();
    std::uint32_t OrderInStream(std::uint32_t encodeOrder, std::uint32_t pass) const {
        return encodeOrder - baseOrders[pass & 1].value_or(0);
    }
    std::uint32_t ProcessRateControl(const QpRequest& request);
    void ProcessUpdateBits(std::uint32_t encodeOrder, const sCRCStatPerFrame& statistics,
                           std::uint32_t engine, std::uint32_t pass);
    void ProcessAccumulate(const FrameCost& frame);
    void StartPass(std::uint32_t index);
    std::int32_t ChooseInitialQp() const;
    std::uint32_t FixedQp(const QpRequest& request);
    PassState& Active() { return passes[rcIndex]; }
    LookaheadWindow* Window() { return session.IsTwoPass() ? &window : nullptr; }
    std::uint32_t Ask(const RCFrameInfo* info, ReferencePatterns::Question question);

    SessionSettings session = {};
    PassState passes[2];
    LookaheadWindow window;
    /// The stream's first frame: its number, and how many frames each pass had coded before it
    /// since the last INIT. Not known before its turn comes.
    std::uint32_t baseFrame = 0;
    std::optional<std::uint32_t> baseOrders[2];
    std::uint32_t rcIndex = 0;
    bool isInitialised = false;
};
