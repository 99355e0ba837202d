#pragma once
// Skin is much the same colour on everybody, so a face tells something of the lamp. The assist
// looks up the white that goes with the faces' colour, and adds a hill around it to the histogram.

#include "camera/drivers/Algorithm/3A/common/StatsView.h"
#include "camera/drivers/Algorithm/3A/white_balance/colour/chroma_plane.h"
#include "camera/drivers/Algorithm/3A/white_balance/estimator/histogram.h"

enum eFDAssistState : std::uint32_t {
    FD_ASSIST_MODIFIED = 0, ///< the last histogram; the points below hold
    FD_ASSIST_NO_SKIN = 1,
    FD_ASSIST_RESET = 5,
};

/// Colours are red, luma and blue.
struct fdAWBMetaData : sFaceList {
    static constexpr std::size_t tiles = 256, windows = 2;

    eFDAssistState fdAssistState = FD_ASSIST_RESET;
    float fdMixWeight = 0; ///< with which the hill was last added

    std::array<awb::Rgb, tiles> tileRGB = {};
    std::array<awb::Rgb, windows> fdWindowRGB = {};
    std::array<awb::Rgb, windows + tiles> skinRGB = {};
    std::array<awb::Point, windows + tiles> skinBin = {};
    awb::u16 tileRGBCount = 0, fdWindowCount = 0, skinColorCount = 0;

    awb::s32 fdTimes = 0; ///< frames in a row with a face in focus
    bool fdHistoryValid = false;
    std::array<awb::u8, tiles> fdTileProb = {}; ///< the evidence that a tile is skin
    awb::Point skinPointWeighted, skinPointFiltered;
    awb::Point whitePointMapped, whitePointFiltered;

    float appliedWeight = 0, targetWeight = 0;
    // What the target is made of.
    float skinSpread = 0, minLutDistance = 0, overlapRatio = 0;
    float countWeight = 0, spreadWeight = 0, distanceWeight = 0, overlapWeight = 0;
    awb::u64 histTotal = 0, whiteHistTotal = 0, overlapTotal = 0;

    /// Null: there is none.
    const sCIspFDRect* FaceInFocus() const {
        const auto index = static_cast<std::size_t>(fdDescr.focusFaceIndex);
        return fdDescr.faceCount != 0 && index < FD_FACE_COUNT_MAX ? &fdFaceRects[index] : nullptr;
    }
};

/// Each frame calls all of these, in this order.
class CAWBAFEFDAssist {
  public:
    static void GetfdWindowRGB(fdAWBMetaData& faces, const aaa::StatsView& stats);
    static void GetfdTileRGB_fdProbApproach(fdAWBMetaData& faces, const aaa::StatsView& stats);
    /// Also collects the colours of the windows and of the tiles that faces have covered for long.
    static void UpdateFDTileProbTable(fdAWBMetaData& faces, const aaa::StatsView& stats);
    /// Keeps those that lie on the plane.
    static void BinSkinColors(fdAWBMetaData& faces, const awb::ChromaPlane& plane);
    /// Nothing is averaged in a frame in which the flash comes or goes.
    void ModifyColorHistogramFD_fdProbApproach(fdAWBMetaData& faces, const AWBSkinTable& lut,
                                               awb::Histogram& hist, bool flashChanges);

  private:
    void calculateWhiteColorHist(awb::Point white);
    void WeighHill(fdAWBMetaData& faces, const awb::Histogram& hist) const;

    awb::Histogram whiteHist = {};
};
