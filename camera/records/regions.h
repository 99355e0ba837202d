#pragma once
// Regions of interest: what detectors have found in a frame, and what is drawn into frames for
// debugging. Rectangles are fractions of the output frame.

#include "camera/records/geometry.h"

#include <algorithm>
#include <cstddef>
#include <span>

enum _eROIIndex : std::uint32_t {
    eROIIndex_Spare,
    eROIIndex_Face,
    eROIIndex_KVZ, ///< face identification
    eROIIndex_MAX,
};

/// An index into the overlay's palette; those beyond it stand for 0.
using _eColor = std::uint32_t;

struct sROIWindow {
    std::uint32_t id; ///< of the tracked object
    sFloatRect rect, faceRect, altRect;
    std::uint8_t producerFlags[2];
    std::uint8_t hasSecondRect;
    float gateValue; ///< below -200 the window isn't drawn
    std::uint8_t producerData[28];
    _eColor color, secondColor;
    std::uint8_t producerFlag;
};
static_assert(sizeof(sROIWindow) == 100);

inline constexpr std::size_t ROI_WINDOW_TOT = 16;
inline constexpr std::uint32_t ROI_NO_WINDOW = 0xFFFFFFFF;
inline constexpr std::uint32_t ROI_TYPE_BODY = 14;

/// One frame's regions of one kind.
struct _sROIInfoNode {
    std::uint8_t useAltRect; ///< the second rectangle is altRect, not faceRect
    std::uint32_t chId;      ///< the channel that it tells of
    std::uint64_t timeStamp;
    std::uint32_t frameNo;
    std::uint32_t numWindows;
    std::uint32_t primaryWindow; ///< the largest, or ROI_NO_WINDOW
    std::uint32_t orientation;   ///< of a body, in quarter turns
    std::uint32_t ch;            ///< the channel whose history gets it
    float producerValues[4];
    sROIWindow windows[ROI_WINDOW_TOT];
    std::uint8_t producerData[68];
    std::uint32_t roiType;

    std::span<const sROIWindow> Windows() const {
        return {windows, std::min<std::size_t>(numWindows, ROI_WINDOW_TOT)};
    }
};
static_assert(offsetof(_sROIInfoNode, windows) == 52 && sizeof(_sROIInfoNode) == 1728);

enum eDisplayID : std::uint32_t {
    eDisplayID_AFWindows,
    eDisplayID_PDAF,
    eDisplayID_FocusROI,
    eDisplayID_Keypoints,
    eDisplayID_Spare,
    eDisplayIDMax,
};

struct sROIDisplayNode {
    struct Box {
        sFloatRect rect;
        _eColor color;
    };
    std::uint64_t timeStamp; ///< 0: there is none
    std::uint32_t frameNo;
    std::uint64_t numBoxes;
    Box boxes[32];
};

struct sROISaliencyNode {
    std::uint64_t timeStamp; ///< 0: there is none
    std::uint32_t numRects;
    sFloatRect rects[2];
    std::uint8_t mapValid;
    std::uint16_t mapWidth, mapHeight, mapStride;
    std::uint8_t map[5120];
};

/// How the saliency map is shown.
struct sSaliencyDisplayCfg {
    enum Corner : std::uint8_t { TOP_LEFT, TOP_RIGHT, BOTTOM_RIGHT, BOTTOM_LEFT };

    bool enable;
    std::uint8_t zoom;    ///< a cell is twice as many pixels wide; 0 stands for 3
    std::uint16_t margin; ///< from the corner, in pixels
    /// In ninths. Positive: only in frames at most as wide; negative: at least as wide; 0: in all.
    std::int8_t aspectGate;
    Corner corner; ///< any other value: the frame's origin, without a margin

    /// From the value of the face detector's property.
    static constexpr sSaliencyDisplayCfg Unpack(std::uint32_t value) {
        return {(value & 1) != 0, static_cast<std::uint8_t>(value >> 4 & 0xF),
                static_cast<std::uint16_t>(value >> 8 & 0xFFF),
                static_cast<std::int8_t>(value >> 20), static_cast<Corner>(value >> 28)};
    }
};
