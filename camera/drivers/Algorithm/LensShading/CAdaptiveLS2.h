#pragma once
// Chooses among measured profiles of red's and blue's shading: the one that would make a
// thumbnail's colours most even. A search takes a thumbnail and then scores three profiles a frame;
// the gains glide to those of the winner.

#include "camera/drivers/Algorithm/LensShading/CAdaptiveLS.h"
#include "camera/drivers/Algorithm/LensShading/Resampler.h"
#include "camera/wire/shading_commands.h"

#include <optional>

class CAdaptiveLS2 final : public CAdaptiveLS {
  public:
    struct ThumbnailGeometry {
        std::uint16_t width, height, blockWidth, blockHeight;
        std::uint8_t shiftX, shiftY;
        std::uint32_t scaleX, scaleY; ///< of the picture against the sensor; 16 fraction bits
        std::uint32_t originX = 0, originY = 0; ///< the picture's, on the sensor
        bool operator==(const ThumbnailGeometry&) const = default;
    };

    CAdaptiveLS2();

    static bool IsValid(const sCIspCmdChAls2ProfileSet& set);
    /// Keeps a copy, and starts the search anew. False: the set isn't valid, and the old one stays.
    bool ProfileSet(const sCIspCmdChAls2ProfileSet& set);
    /// `grid` is that of a valid calibration.
    void SetCameraChannel(std::uint32_t channel, const sLSCChannel& grid);

    /// False: there is no such thumbnail, or no calibration yet.
    bool prepareThumbnailGainMaps(const ThumbnailGeometry& geometry);
    bool WaitsForThumbnail() const;
    /// Starts a search if enough of the prepared thumbnail has one colour. Its pixels begin with
    /// red, green and blue. The frame's level and gain say which profiles the next search tries.
    void TakeThumbnail(std::span<const std::uint16_t> samples, std::size_t pixelStride,
                       std::uint32_t level, std::uint16_t gain);

    /// A frame's step: goes on with the search, unless updates are suspended, and changes the
    /// profile's red and blue. The light's chromaticity has 12 fraction bits. Gains of a normalised
    /// profile stay below 1, others above.
    void ApplyALS2(std::uint32_t x, std::uint32_t y, sLensShadingProfile& profile, bool normalised);
    /// The same gains, without a step.
    void ApplyALS2BaseProfile(sLensShadingProfile& profile);
    /// The gains of a profile that was chosen once; nothing if there is none of that index.
    void ReplayALS2(std::int16_t index, sLensShadingProfile& profile, bool normalised);
    sALS2state getALS2state() const;

  private:
    static constexpr std::size_t colours = 2, most_blocks = 32 * 24, history_size = 16;
    static constexpr std::uint16_t unit_gain = 32768;

    enum class Search { waiting, scoring };
    enum class Phase { fresh, first_search, steady };
    enum class Group { plain, bright, dim };
    struct Chromaticity {
        float x, y;
        bool is_unknown() const { return x == y && (x == 0 || x == 15.5f); }
    };
    /// A colour against green in the thumbnail, as it would be without these gains.
    struct Ratios {
        float mean = 1;
        float values[most_blocks] = {};
        std::uint16_t even[most_blocks] = {}; ///< the blocks that are near the mean
        std::size_t evenCount = 0;
    };
    /// A profile's gains over the calibration's grid.
    struct GainMaps {
        std::int16_t profile = -1; ///< -1: theirs has gone with its set
        std::uint16_t gains[colours][LSC_MAX_NODES];
    };

    void ForgetProfiles();
    void PrepareResamplers();
    void calcGainMap(std::size_t profile, std::size_t colour, const lsc::Resampler& to,
                     std::uint16_t* out) const;
    void getInvThumbMap(std::size_t colour, float* out) const;
    void Adapt(Chromaticity light);
    void Glide(Chromaticity light);
    std::optional<std::int16_t> determineALSprofile();
    double Score(std::size_t profile);
    void Choose(std::int16_t profile);
    void Load(GainMaps& maps, std::int16_t profile) const;
    void Apply(sLensShadingProfile& profile, const auto& maps, bool normalised) const;
    void ApplyCurrent(sLensShadingProfile& profile, bool normalised);

    sCIspCmdChAls2ProfileSet set_ = {};
    bool hostSet_ = false;
    lsc::Axis gridX_, gridY_, blocksX_, blocksY_;
    std::optional<ThumbnailGeometry> thumbnail_;
    lsc::Resampler setToGrid_, setToThumbnail_, gridToThumbnail_;

    Search search_ = Search::waiting;
    Phase phase_ = Phase::fresh;
    Group group_ = Group::plain;
    bool statisticsValid_ = false;
    std::uint32_t level_ = 0;
    std::uint16_t gain_ = 0;
    Chromaticity smoothedLight_ = {}, searchLight_ = {};
    std::size_t position_ = 0;
    double scores_[ALS2_MAX_PROFILES] = {};
    Ratios ratios_[colours];

    std::int16_t chosen_ = -1;
    std::uint32_t frames_ = 0;
    std::int16_t history_[history_size];
    std::uint32_t historyFrames_[history_size] = {};

    // Gains over the calibration's grid and over the thumbnail; those are made when first scored.
    float smoothed_[colours][LSC_MAX_NODES];
    GainMaps targets_, replayed_;
    std::uint64_t thumbnailGainsMade_ = 0; ///< a bit for each profile
    std::uint16_t thumbnailGains_[ALS2_MAX_PROFILES][colours][most_blocks];
};
