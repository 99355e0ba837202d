#pragma once
// Metering by faces. The brightness and its target are both blends of the faces' and the scene's,
// with a weight that grows with the faces' size and fades when they leave.

#include "camera/drivers/Algorithm/3A/exposure/Meter.h"
#include "camera/drivers/Algorithm/3A/exposure/body.h"
#include "camera/drivers/Algorithm/3A/exposure/scene_shape.h"

namespace aaa::exposure {

/// The blend without any temporal filter, for the flash.
struct sNonFilterParameters {
    u32 brightness, target;
    u32 sceneLuma, sceneTarget;
    u32 faceLuma, faceTarget;
    u32 faceWeight;
};

/// The tiles' luma under rectangles, and how much they cover, in 256ths of a tile.
struct FaceLight {
    u32 luma = 0, coverage = 0;

    /// Rectangles and region are in the statistics' pixels.
    static FaceLight Of(Grid grid, const TileMap& tiles, std::span<const sCIspFDRect> faces,
                        const sCIspFDRect& region);
};

u32 sqrti(u32 value);

/// Words of the host's `bodyDebug`. The rectangle takes four.
enum BodyDebugWord { body_debug_coverage = 2, body_debug_luma = 4, body_debug_rect = 13 };

class FaceMeter {
  public:
    struct Frame {
        const sMetaData& meta;
        const StatsView& stats;
        const Thumbnail& thumbnail;
        const Meter& meter;
        const TileMap& weights;
        bool hold;          ///< nothing keeps the brightness near the last one
        bool flashSequence; ///< the pre-flashes run
        bool flash;         ///< they or the main flash
    };
    struct Result {
        u32 brightness, target;
    };

    /// While the pre-flashes run, faces don't get lost.
    void SetFaceData(const sCIspFDProcDescr& descr, const sCIspFDProcFaceDescr* faces,
                     bool flashSequence);
    Result fdAE(const Frame& frame, Services& services);
    /// In other modes, faces ask for nothing.
    void Rest() {
        nonFilter = {};
        fdToneGain = 1;
    }
    /// Blends today's faces into what was metered of a frame before they were found.
    void ReCalculateLODOffAverage(sNonFilterParameters& metered, Grid grid,
                                  const TileMap& luma) const;
    /// The faces of the last metered frame, in its statistics' pixels.
    std::span<const sCIspFDRect> Locate(const StatsView& stats, bool suppressed);

    u32 FaceCount() const { return faces.fdDescr.faceCount; }
    u16 Age() const { return track_.age; }

    // --- settings ---
    sCAEFDExposureParameters params;
    float outputGainScale = 1, outputGainScaleDefault = 1; ///< of the faces' weight
    bool bodyAEEnable = false, stageDetectEnable = true;
    bool fdResetRequest = true;

    // --- results ---
    sFaceList faces;
    sFDAEExposureDebugParams debug = {};
    sNonFilterParameters nonFilter = {};
    FaceLight lastFaces;           ///< of the last frame that had any
    sCIspFDRect lastFaceRect = {}; ///< the first of them
    u32 roiFrame = 0;
    Stage stage;
    float stageConfidence = 0;
    u32 sceneClassValue = 0; ///< the age at the classifier's last report
    float fdToneGain = 1;

  private:
    enum Phase : u16 { idle, appeared, present, steady, lost, fading };
    struct Track {
        Phase phase = idle;
        u16 smoothedWeight = 0, age = 0, presentCount = 0;
        s64 prevSceneLuma = 1, prevFaceLuma = 0, prevOutBrightness = 1;
    };
    struct Subject {
        s64 luma = 0, coverage = 0;
        bool there = false;
    };
    /// A brightness with its target.
    struct Light {
        s64 luma, target;
    };

    void SetTargets(u32 lux);
    Subject FindFaces(const Frame& frame);
    Subject FindBody(const Frame& frame, const Services& services);
    s64 GuardedWeight(s64 weight, Light face, Light scene) const;
    s64 Follow(const Subject& subject, s64 weight, s64 sceneLuma);
    s64 Steadied(s64 brightness, s64 sceneLuma, bool flash);
    s64 WithStage(const Frame& frame, Services& services, s64 brightness, s64 faceLuma);
    Result computeExposureParameters(const Frame& frame, Services& services);

    Track track_;
    u32 fdFaceCountHeld = 0;
    sCIspFDRect fdFaceTileRects[FD_FACE_COUNT_MAX] = {};
    std::size_t located_ = 0;
    sCIspFDRect region_ = {};
};

} // namespace aaa::exposure
