#pragma once
// Small maps of floats, and areas of pictures.

#include "camera/filters/DCN/modules/fd/buffers.h"
#include "camera/records/faces/detector_results.h"

// The largest and the smallest of each 3 x 3 pixels. Borders are copies of what lies next to them.
void fwDetectorDilateBox3x3(const FwDetectorBuffer& src, const FwDetectorBuffer& dst);
void fwDetectorErodeBox3x3(const FwDetectorBuffer& src, const FwDetectorBuffer& dst);

/// What a circle covers of a rectangle.
float fwDetectorRectCircleIntersectArea(float x, float y, float w, float h, float cx, float cy,
                                        float r);

/// One channel of a square picture.
struct FwDetectorMap {
    const float* data;
    std::uint32_t pixelStride, rowStride; ///< bytes
    std::uint32_t size;                   ///< at least 2

    /// (0, 0) and (1, 1) are the picture's corners, and what lies outside is as its border.
    float Sample(float u, float v) const;
    const float& At(std::uint32_t x, std::uint32_t y) const {
        return *reinterpret_cast<const float*>(reinterpret_cast<const std::byte*>(data) +
                                               std::size_t{y} * rowStride +
                                               std::size_t{x} * pixelStride);
    }
};
inline float fwDetectorBilinearSample(const float* data, std::uint32_t pixelStride,
                                      std::uint32_t rowStride, std::uint32_t size, float u,
                                      float v) {
    return FwDetectorMap{data, pixelStride, rowStride, size}.Sample(u, v);
}

/// The same face in another frame, or twice in one.
bool fwDetectorSameFace(const sCIspFwDetectorBoundingBox& a, const sCIspFwDetectorBoundingBox& b);

/// Any of the box is in the picture.
bool fwDetectorIsVisible(const sCIspFwDetectorBoundingBox& box, std::uint32_t width,
                         std::uint32_t height);

/// The square around a face that the attention networks see, which may reach out of the picture.
struct FwDetectorFaceSquare {
    float x, y, side;
    explicit FwDetectorFaceSquare(const sCIspFwDetectorBoundingBox& face);
};
