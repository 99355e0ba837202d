#pragma once
// What the map of a face's landmarks tells. It has 16 x 16 pixels of 8 channels: seven landmarks,
// and what covers the face.

#include "camera/filters/DCN/modules/fd/images.h"

inline constexpr std::uint32_t kFwDetectorLoSize = 16, kFwDetectorLoChannels = 8;
inline constexpr std::uint32_t kFwDetectorLoOcclusion = 7; ///< the channel
inline constexpr std::uint32_t kFwDetectorLandmarks = 7;

using FwDetectorLandmark = sCIspFwDetectorFacialLandmarks::Point;

/// The mean place of what lies around a channel's peak, as shares of the map. A score of 0: there
/// is nothing.
FwDetectorLandmark fwDetectorLocateLandmark(const FwDetectorBuffer& heatMap, std::uint32_t channel);

/// All channels but one, of each pixel.
void fwDetectorSumLandmarks(const FwDetectorBuffer& heatMap, std::uint32_t excludedChannel,
                            const FwDetectorBuffer& mask);
/// Clears a channel where the mask is below the threshold.
void fwDetectorFilterOuterOcclusion(const FwDetectorBuffer& mask, const FwDetectorBuffer& heatMap,
                                    std::uint32_t channel, float threshold);

/// How much covers the eyes, the nose and the mouth, and a bit for each that is above the
/// threshold. Whether there is any.
bool occlusionFlag(const FwDetectorMap& map,
                   const FwDetectorLandmark (&landmarks)[kFwDetectorLandmarks], float threshold,
                   std::uint32_t& flags, float (&values)[4]);
/// Along a segment, and twice beside it.
float fwDetectorSegmentOcclusion(const FwDetectorMap& map, const FwDetectorLandmark& p,
                                 const FwDetectorLandmark& q);

/// Moves a face's box to where upright landmarks say that it is. A sure detection keeps more of its
/// own, if the landmarks lie well inside it. False: the box stays.
bool fwDetectorFaceBBoxRegress(const FwDetectorLandmark (&points)[kFwDetectorLandmarks],
                               float score, float threshold, float& x, float& y, float& width,
                               float& height);
