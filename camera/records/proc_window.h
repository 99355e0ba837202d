#pragma once
// The geometry of a frame: the chain of crops and scalers between the sensor and the outputs.

#include "camera/records/geometry.h"

using sProcWindowRect = sBTRect;
using sProcWindowSize = sRectSize;

/// Unless said otherwise a crop lies in the front-end scaler's output.
enum eProcWindowCrop : std::uint32_t {
    PROC_WINDOW_CROP_SENSOR = 0, ///< in sensor pixels
    PROC_WINDOW_CROP_BASE = 1,   ///< inside the sensor's crop
    PROC_WINDOW_CROP_FES = 2,    ///< of the front-end scaler, inside the base crop
    PROC_WINDOW_CROP_BES0 = 3,   ///< of the first back-end scaler
    PROC_WINDOW_CROP_BES1 = 4,   ///< in the first one's output where they are cascaded
    PROC_WINDOW_CROP_AUX0 = 5,
    PROC_WINDOW_CROP_YCC = 6, ///< not scaled
    PROC_WINDOW_CROP_UNSCALED = 7,
    PROC_WINDOW_CROP_AUX1 = 8,
    PROC_WINDOW_CROP_ALGO = 9,     ///< algorithm control sets it for each frame
    PROC_WINDOW_CROP_VISION0 = 10, ///< may lie in the first back-end scaler's output
    PROC_WINDOW_CROP_DEPTH = 11,   ///< in VISION0's output, or beside it
    PROC_WINDOW_CROP_VISION1 = 12,
    PROC_WINDOW_CROP_VISION2 = 13,    ///< in VISION1's output
    PROC_WINDOW_CROP_BES0_INNER = 14, ///< in the first back-end scaler's output
    PROC_WINDOW_CROP_TOT,
};

/// What the crop of the same name is scaled to; SENSOR is the whole raw frame.
enum eProcWindowSize : std::uint32_t {
    PROC_WINDOW_SIZE_SENSOR = 0,
    PROC_WINDOW_SIZE_FES = 1,
    PROC_WINDOW_SIZE_BES0 = 2,
    PROC_WINDOW_SIZE_BES1 = 3,
    PROC_WINDOW_SIZE_AUX0 = 4,
    PROC_WINDOW_SIZE_YCC = 5,      ///< follows its crop
    PROC_WINDOW_SIZE_UNSCALED = 6, ///< follows its crop
    PROC_WINDOW_SIZE_AUX1 = 7,
    PROC_WINDOW_SIZE_ALGO = 8,
    PROC_WINDOW_SIZE_VISION0 = 9,
    PROC_WINDOW_SIZE_DEPTH = 10,
    PROC_WINDOW_SIZE_VISION1 = 11,
    PROC_WINDOW_SIZE_VISION2 = 12,
    PROC_WINDOW_SIZE_TOT,
};

/// Coordinate systems. From DOMAIN_FES on, each is the output of the crop of the same name.
enum eProcWindowDomain : std::uint32_t {
    DOMAIN_SENSOR = 0,
    DOMAIN_SENSOR_CROP = 1,
    DOMAIN_BASE = 2,
    DOMAIN_FHS = 3, ///< the base crop, half as wide where the input is halved
    DOMAIN_SBS = 4, ///< the front-end scaler's output, halved in side-by-side processing
    DOMAIN_FES = 5,
    DOMAIN_BES0 = 6,
    DOMAIN_BES1 = 7,
    DOMAIN_AUX0 = 8,
    DOMAIN_YCC = 9,
    DOMAIN_UNSCALED = 10,
    DOMAIN_AUX1 = 11,
    DOMAIN_ALGO = 12,
    DOMAIN_VISION0 = 13,
    DOMAIN_DEPTH = 14,
    DOMAIN_INVALID = 15,
    DOMAIN_VISION1 = 16,
    DOMAIN_VISION2 = 17,
    DOMAIN_TOT,
};

/// What feeds the vision and depth pipes.
enum eVisionPipe0Config : std::uint32_t { VISION_PIPE0_FROM_FES = 0, VISION_PIPE0_FROM_BES0 = 1 };
enum ePDEPipelineConfig : std::uint32_t { PDE_BEHIND_VISION0 = 0, PDE_BESIDE_VISION0 = 1 };

struct sProcWindowRectDatabase {
    static constexpr std::uint32_t noFrame = 0xFFFFFFFF;

    std::uint32_t frameNo;
    sProcWindowRect crops[PROC_WINDOW_CROP_TOT];
    sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT];
    sFloatRect normCrops[PROC_WINDOW_CROP_TOT]; ///< as fractions of the sensor's frame
    eVisionPipe0Config visionPipe0Config;
    ePDEPipelineConfig pdeConfig;
    bool sbsEnable, sbsStillEnable; ///< side-by-side processing
    bool fhsEnable;                 ///< the ISP's input is halved horizontally
    bool chipIdNot9;
    bool fsclEnable[2]; ///< the front-end crop is in force: on the normal path, on the still path
    sBTRect ispInputCrop;
    bool auxSclCascadeEnable;
};
