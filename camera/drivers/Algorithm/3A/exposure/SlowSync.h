#pragma once
// Slow sync: a long exposure for the room, and a flash during a part of it for the subject. This
// decides whether that suits the scene, and finds the two times and the gain. Times are in ticks.

#include "camera/drivers/Algorithm/3A/exposure/State.h"

namespace aaa::exposure {

/// Lux by tile without the flash, and under the pre-flash.
struct FlashMaps {
    Map<float> off, pre;
};

class SlowSync {
  public:
    struct Request {
        float ratio; ///< of the main flash to the pre-flash
        s32 target, highTarget;
        bool face;
        float faceOff, facePre, faceWeight;
        float leastGap;      ///< between the flash's end and the exposure's
        float longestWindow; ///< of the flash
        LuxScale lux;
        u64 now; ///< time code
    };
    /// All 0 unless it is active.
    struct Decision {
        bool active = false;
        float window = 0, exposure = 0;
        s32 gain = 0;
    };
    /// What an ordinary flash should aim at instead; the target is negative when nothing is known.
    struct Fallback {
        float target = -1, mainLux = 0;
    };
    /// In lux: the room and what the pre-flash adds, over the frame and where the flash matters.
    struct Terms {
        float ambient = 0, flash = 0, salientAmbient = 0, salientFlash = 0;
    };
    enum Refusal {
        no_salient_tile = 50001,
        scene_unsuited = 100001,
        window_too_long = 200001,
        no_gap = 300001,
        window_too_short = 500001,
        no_gap_when_blended = 700001,
    };

    static constexpr float greatestGain = 96;

    explicit SlowSync(State& state) : s(state) {}

    /// `offLuma` is the tiles' luma without the flash.
    Fallback GetSlowSyncParameters(const Request& request, const FlashMaps& maps,
                                   const TileMap& offLuma);

    Decision decision;
    Terms terms;           ///< that it rests on
    float ssPredicted = 0; ///< brightness of the main frame, but for a bias

    // --- for the host ---
    Terms published;
    float ssFaceOff = -1, ssFacePre = -1;
    float ssExcessA = 0, ssExcessB = 0;
    float ssGainA = 0, ssGainB = 0; ///< the second may be a Refusal
    float ssDarkFactor = 0, ssBlendFactor = 0;
    float ssChangeOff = 0, ssChangePre = 0;
    /// The tiles that the flash hardly reaches.
    float ssWeakMaxLux = 0, ssWeakMinLux = -1;
    u32 ssWeakCount = 0;

  private:
    class Planner;

    /// Answers whether any tile is salient.
    bool Weigh(const FlashMaps& maps, const TileMap& offLuma);
    void NoteWeakTile(float off);
    void BlendFace(const Request& request);
    /// Answers whether the scene is the last evaluation's, and keeps the terms near those then.
    bool SmoothTerms(const Request& request, const FlashMaps& maps, const Terms& before);
    void SmoothDecision(const Decision& before, float leastGap);

    State& s;
    FlashMaps previous_ = {};
    Decision lastDecision_; ///< outlives a capture without slow sync
    u64 ssLastTime = 0;
    bool ssFirst = true, ssHadFace = false;
};

} // namespace aaa::exposure
