#pragma once
// The faces of a frame, as the filters hand them to exposure, white balance and tone mapping.

#include "camera/records/geometry.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>

inline constexpr std::size_t FD_FACE_COUNT_MAX = 10; ///< that the algorithms look at
inline constexpr std::int32_t FD_NO_FACE = -1;

/// In pixels of the frame that the list's descriptor measures.
struct sCIspFDRect {
    std::int32_t x, y;
    std::uint32_t width, height;
};

/// The head of a list of faces.
struct sCIspFDProcDescr {
    std::uint32_t reserved0;
    std::uint32_t frameNo;
    std::uint32_t timeStamp[2]; ///< low word first
    std::uint32_t frameWidth, frameHeight;
    std::uint32_t faceCount;
    std::uint32_t reserved28;
    std::int32_t focusFaceIndex; ///< the largest, or FD_NO_FACE
    std::uint32_t reserved36[3];
    std::uint32_t faceMetric; ///< of the first face, from the infrared camera's detector only
};
static_assert(sizeof(sCIspFDProcDescr) == 52 && offsetof(sCIspFDProcDescr, faceCount) == 24);

struct sCIspFDProcFaceDescr {
    sCIspFDRect rect;
    sCIspFDRect parts[2];
    sCIspRectNormalized normalized[3]; ///< those three, in thousandths of the sensor's frame
    std::uint16_t present;
    std::uint8_t reserved74[22];
    std::uint32_t confidence, id;
};
static_assert(sizeof(sCIspFDProcFaceDescr) == 104 && offsetof(sCIspFDProcFaceDescr, present) == 72);

/// What an algorithm keeps of the last list.
struct sFaceList {
    sCIspFDProcDescr fdDescr = {};
    sCIspFDRect fdFaceRects[FD_FACE_COUNT_MAX] = {};
    std::uint16_t fdFrameWidth = 0, fdFrameHeight = 0; ///< of the last list that had a face

    /// `faces` has as many entries as the descriptor counts, or ten.
    void Store(const sCIspFDProcDescr& descr, const sCIspFDProcFaceDescr* faces) {
        fdDescr = descr;
        if (faces == nullptr) fdDescr.faceCount = 0;
        if (fdDescr.faceCount == 0) return;
        fdFrameWidth = static_cast<std::uint16_t>(fdDescr.frameWidth);
        fdFrameHeight = static_cast<std::uint16_t>(fdDescr.frameHeight);
        for (std::size_t i = 0; i < Rects().size(); ++i)
            fdFaceRects[i] = faces[i].rect;
    }
    std::span<const sCIspFDRect> Rects() const {
        return {fdFaceRects, std::min<std::size_t>(fdDescr.faceCount, FD_FACE_COUNT_MAX)};
    }
};
