#pragma once
// From a frame's statistics to the tables of the tone-mapping block: a curve for each block, a
// global one behind them and, if asked for, one for the colours behind both. Process() shows the
// order of the steps; output.cpp smooths the results over time and writes them.

#include "camera/drivers/Algorithm/LTM/LTM51/allocation.h"
#include "camera/drivers/Algorithm/LTM/LTM51/white_points.h"
#include "camera/drivers/Algorithm/LTM/Smoothed.h"
#include "camera/records/pipeline/config.h"
#include "camera/records/pipeline/tone_tables.h"

#include <optional>

class CLTMCoreLTM51 {
  public:
    /// Starts from straight curves. Does nothing a second time, until DeInit().
    void Init(std::uint16_t width, std::uint16_t height, eLTMMode mode);
    /// For another size of picture; the curves go on from where they are.
    void Reset(std::uint16_t width, std::uint16_t height);
    void DeInit() { initialised_ = false; }
    void SetMode(eLTMMode mode) { mode_ = mode; }
    /// A frame has been seen since the last reset, so there is something to smooth with.
    bool AreAllFilterBuffersInitialized() const { return statisticsValid_; }

    /// Fills the tables, and the header as far as it describes them. False, and nothing is written:
    /// it isn't initialised, or the picture is too small for the grid.
    bool Process(const sImageMetaData& frame, std::span<const sCIspFDRect> faces,
                 const ltm::Statistics& statistics, sLTMMetaDataBuffer& out);

  private:
    /// What Process() works out for the steps behind it.
    struct Scene {
        float headroom, stretch; ///< the second is at least 1
        float lux, luxFactor;    ///< that goes from 0 in the dark to 1
        ltm::Flare flare;
        float flareKnot; ///< its level in the picture as it has been exposed
    };

    Scene Measure(const sImageMetaData& frame, const ltm::Statistics& statistics);
    void makeScaleGlobLUT(float lift);
    void MakeGradients(const Scene& scene, bool rgbCurve);
    void StretchGradients(const Scene& scene, float gainB);
    void AllocateGlobal(const Scene& scene, bool rgbCurve);
    void updateGlobalLUTWithFlareSubtraction(const Scene& scene, const ltm::Knots& curve);
    void AllocateLocal(const ltm::PerBlock<ltm::Bins>& histograms);
    void MakeRgbCurve(const Scene& scene);

    void Output(const sImageMetaData& frame, std::span<const sCIspFDRect> faces,
                const ltm::Statistics& statistics, sLTMMetaDataBuffer& out);
    void KeepLastIfBroken(bool rgbCurve);
    void WriteRgbCurve(const sImageMetaData& frame, ToneCurve& out);
    void WriteCurves(const sImageMetaData& frame, sLTMMetaDataBuffer& out);
    void WriteMatrices(const sImageMetaData& frame, std::span<const sCIspFDRect> faces,
                       const ltm::Statistics& statistics, sLTMMetaDataBuffer& out);

    bool initialised_ = false, statisticsValid_ = false;
    eLTMMode mode_{};
    std::optional<sLTMBlockSize> grid_;
    ltm::Knots perceptual_ = {}, inversePerceptual_ = {};

    // From the previews so far.
    std::uint64_t exposureProduct_ = 0;
    ltm::Smoothed flareLevel_, flareStrength_;
    std::array<ltm::Smoothed, 257> lastScale_, lastRgb_;
    ltm::PerBlock<ltm::Knots> lastLocal_ = {};
    ltm::Knots lastGlobal_ = {};

    // The frame at hand has these; they are too large for the stack.
    ltm::Highlights highlights_ = {};
    ltm::LumaHistograms histograms_ = {};
    ltm::Budget budget_ = {};
    ltm::Bins globalGradient_ = {}, localGradient_ = {}, globalGains_ = {}, floor_ = {};
    ltm::PerBlock<ltm::Knots> local_ = {};
    ltm::Knots global_ = {};
    ltm::Lut scale_ = {}, rgb_ = {}, scratch_ = {};
    ltm::PerBlock<float> weights_ = {};
};
