#pragma once
// The ways in which a frame of a bracket gets its exposure. Each fills a set; Finish() then says
// where it stands in the bracket.

#include "camera/drivers/Algorithm/3A/exposure/CAEAFE.h"

namespace aaa::exposure {

class Bracketer {
  public:
    /// The length of the infrared camera's frames beside those of another.
    static constexpr u32 infrared_partner_ticks = 476'280;

    /// `count` is that of the whole bracket.
    Bracketer(CAEAFE& core, State& state, const CAEAFE::Batch& batch, u32 mode, u32 count);

    // `scale` is the exposure that the set's camera needs, relative to this one.
    void Step(EITUpdateParams& set, s16 step, float scale = 1) const;
    void Still(EITUpdateParams& set, bool tele, float scale = 1) const;
    void Stabilised(EITUpdateParams& set, s16 type, bool tele, bool wideGain,
                    float scale = 1) const;
    /// The frame has room for the longer of the two times, which are in µs.
    void Manual(EITUpdateParams& set, u32 time, u16 gain, std::optional<u32> partnerTime) const;
    /// `camera` chooses the tables.
    void Unified(EITUpdateParams& set, const sAEUnifiedFrame& frame, u32 camera) const;
    void Explicit(EITUpdateParams& set,
                  const sCIspCmdChChannelBracketingParams::Frame& frame) const;
    /// The same picture from a camera that needs so much more exposure.
    void Scale(EITUpdateParams& set, float scale) const;
    void Fixed(EITUpdateParams& set, u32 ticks, u32 lines, u16 gain, u16 request) const;

    void Finish(EITUpdateParams& set, u32 index, float scale = 1) const;
    /// A finished frame of the infrared camera, whose strobe goes to a slot of the record.
    void Infrared(EITUpdateParams& set, u32 ticks, u32 lines, u32 index, u32 strobe) const;

    static void SameLength(EITUpdateParams& a, EITUpdateParams& b) {
        a.vFrameSize = b.vFrameSize = std::min(std::max(a.vFrameSize, b.vFrameSize), longest_frame);
    }
    /// Tells each frame the ratio of the next.
    static void Chain(std::span<EITUpdateParams> frames);

  private:
    u64 Scaled(float factor) const;
    /// What the sensor is to get of an EIT: in bright light less than all of it.
    u64 ForSensor(u64 eit) const { return gain_for(eit, s.ev0Ratio); }
    u32 ShortestFrame() const;

    CAEAFE& core_;
    State& s;
    const CAEAFE::Batch& batch_;
    const sMetaData& meta_;
    const u32 count_;
};

} // namespace aaa::exposure
