#pragma once
// What of the sensor becomes which picture: the windows that the controller computes for a zoom.

#include "camera/records/geometry.h"

/// 0 and 4 have a region and a size, and so have 1 to 3, the outputs; 5 and 6 a region only.
enum eProcWindow : std::uint32_t {
    PROC_WINDOW_FES = 0,
    PROC_WINDOW_BES0 = 1,
    PROC_WINDOW_BES1 = 2,
    PROC_WINDOW_AUX0 = 3,
    PROC_WINDOW_AUX1 = 4,
    PROC_WINDOW_YCC = 5,
    PROC_WINDOW_UNSCALED = 6,
    PROC_WINDOW_TOT
};

/// A region, and the size that it is scaled to.
struct sScaledWindow {
    sBTRect rect;
    sRectSize size;
};

struct sProcWindows {
    sScaledWindow fes;       ///< window 0: the front-end scaler's
    sBTRect outputCrop[3];   ///< windows 1 to 3: what each output's scaler takes
    sRectSize outputSize[3]; ///< and makes of it
    sBTRect outputZoom[3];   ///< the same outputs' own zoom
    sBTRect ycc[2];          ///< windows 5 and 6
    sScaledWindow aux;       ///< window 4
    sBTRect outputRect[3];   ///< what of each output is delivered
};
static_assert(sizeof(sProcWindows) == 248);

/// A request to the capture filter; it takes effect between two frames.
struct sZoomParam {
    /// Which groups count.
    struct {
        bool sensorReadOutCrop, rawDMASrcCrop, fes;
        bool outputs; ///< outputCrop and outputRect
        bool ycc, aux, outputSize, outputZoom;
    } valid;
    bool keepCrop;
    sBTRect sensorReadOutCropRect; ///< in the configuration's pixels
    sBTRect rawDMASrcCropRect;     ///< what is read back of the raw frame
    sProcWindows windows;
    bool defer;    ///< until streaming starts
    bool applyNow; ///< not together with the other cameras of the group
    std::uint16_t scale[2];
    std::uint32_t zoomSequence;
};

/// One camera's share of a zoom of several.
struct sMultiCamZoomCmdParam {
    std::uint8_t channel;
    sZoomParam zoom;
};
