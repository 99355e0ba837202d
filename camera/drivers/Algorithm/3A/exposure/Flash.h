#pragma once
// A flash capture: the room is measured, then the scene under a weak pre-flash. From the two follow
// the light of the main flash and its exposure; afterwards the room's exposure comes back.

#include "camera/drivers/Algorithm/3A/exposure/SlowSync.h"

/// An exposure to come back to, with what was metered at it.
struct sFlashAEParams {
    std::uint32_t luxLevel, luxLevelLow, luxLevelHigh;
    std::uint32_t brightness;
    std::uint32_t virtFrmHeight, maxVirtFrmHeight;
    EITUpdateParams set; ///< `currentEITCopy` is that of the metered frame
    std::uint16_t ev0Ratio, gainFactor;
    eContextSwitchConfiguration contextSwitchConfig;
    std::uint32_t inputTargetBrightness;
    aaa::exposure::sNonFilterParameters faceMetering;
};

namespace aaa::exposure {

class Flash : public Part {
  public:
    Flash(const CObject& core, State& state);

    void StoreAEParams(sFlashAEParams& record) const;
    void StoreAEParamsWithFlashOff();
    /// With the first pre-flash: what has been stored may be for a still that needs none.
    void Begin();
    /// The host's new frame rates outlive the flash.
    void HeightsSet(u32 least, u32 most);
    void RestoreAEParams(const sFlashAEParams& record);
    /// Ends the sequence: the frame's limits are those from before it.
    void Finish();

    /// From the stored flash-off and pre-flash records, and the tiles of this frame.
    void GetBrightnessDiff(const sMetaData& frame, const Services& services);
    void AdjustParamsForMainFlash(sAEMetaData& ae);
    void ManualFlashExposureOverride(sAEMetaData& ae);
    void AddRestoreParamsForMainFlash(sAEMetaDataExt& ae, const sFlashAEParams& back) const;
    void CalculateFlashLTMAdjustment();

    // --- settings ---
    sAEMainFlashParams params = {0, 0, 0, 0, 200, 0, 0, 0, 0, 16 * unity, unity};
    sAEFlashManualExposure manual = {};
    u32 luxThreshold = 0xffffffff; ///< above it, the pre-flash's lux alone decide
    u32 flashTimingWord = 0;       ///< a delay in µs, which counts if a higher bit is set
    u32 flashRatioA = unity, flashRatioB = unity; ///< their product is main flash over pre-flash
    u32 flashRequestParam = 0;

    // --- measurements and results ---
    sFlashAEParams ambient, flashOff, preFlash;
    u32 flashOffFaceCount = 0;
    TileMap flashOffTileLuma = {}, preFlashTileLuma = {};
    float flashOffLuxF = 0, preFlashLuxF = 0, mainFlashLuxF = 0, mainFlashBrightnessDiff = 0;
    float mainFlashCenterLux = 0, mainFlashTargetLux = 0;
    u32 mainFlashTarget = 200, mainFlashTargetAdj = 0; ///< the second with the bias
    Map<u16> flashFraction = {};                       ///< the main flash's share of 1,024
    float flashLTMAdjustment = 1;
    SlowSync slowSync;

  private:
    /// Lux without the flash and under the pre-flash.
    struct Pair {
        float off, pre;
    };
    float Ratio() const { return float(flashRatioA) / unity * (float(flashRatioB) / unity); }
    float LuxOf(const sFlashAEParams& record, u32 brightness) const;
    Pair PairOf(u32 off, u32 pre) const;
    float Main(Pair lux) const { return lux.off + Ratio() * (lux.pre - lux.off) + 0.5f; }

    void ShortenFrames();
    void ConvertToThisConfiguration(const sFlashAEParams& record);
    void PredictFromLevels();
    u32 SceneWithoutPreFlash() const;
    /// Answers the main flash's lux on the faces; 0 without any.
    float PredictFromFaces();
    void PredictFromTiles();
    void BiasSlowSync(float leastGap);
    void EvaluateSlowSync(const sMetaData& frame, u64 now, float mainOnFaces);
    void ShareOut();
    void LeaveBinningForMainFlash(EITUpdateParams& from);
    /// Answers the flash's power where it has to be less than full, or else 0.
    u32 AdjustEITParams(u64 adjustment);
    u32 Darken(EITUpdateParams& set, u64 adjustment) const;
    void Publish(sAEMetaData& ae);

    State& s;
    FlashMaps maps_ = {};
    TileMap flashTileWeight = {};
    struct Heights {
        u32 least, most;
        eContextSwitchConfiguration configuration;
    };
    std::optional<Heights> frameSizeOverride; ///< those that the flash's have replaced
};

/// Time, gains, frame length, EIT and the short exposure.
void write_exposure(sAEMetaData& ae, const EITUpdateParams& set);

} // namespace aaa::exposure
