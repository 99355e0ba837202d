#pragma once
// What the back end's scalers write.

#include <cstdint>

enum eBackEndOutput : std::uint32_t {
    IMAGE_BE_OUTPUT_0,
    IMAGE_BE_OUTPUT_1,
    IMAGE_BE_OUTPUT_STILL,
    IMAGE_BE_OUTPUT_TOT,
};

enum eBESProcOutputFormat : std::uint32_t {
    BES_PROC_OUTPUT_YCC422 = 0,
    BES_PROC_OUTPUT_YCC422_2PLANE = 1,
    BES_PROC_OUTPUT_YCC422_10 = 2,
    BES_PROC_OUTPUT_YCC420 = 4,
    BES_PROC_OUTPUT_YCC420_10 = 5,
    BES_PROC_OUTPUT_Y = 6,
};
enum eBESProcOutputPackType : std::uint32_t { BES_PROC_OUTPUT_PACKED, BES_PROC_OUTPUT_UNPACKED };

/// What becomes of a camera's frames.
enum eCIspCamProcessingMode : std::uint32_t {
    CISP_CAM_PROCESSING_MODE_COLOR,
    CISP_CAM_PROCESSING_MODE_INFRARED,
    CISP_CAM_PROCESSING_MODE_ELSEWHERE, ///< they don't pass the pipeline
};
