#pragma once
// From a picture as it was taken to one in which the face is upright, and back.

#include "camera/records/faces/detector_results.h"

template <class T>
struct FwDetectorArea {
    T x, y, width = 0, height = 0;
};

/// `lastX` and `lastY` are the far edges of the picture that is turned; both 0 turn around the
/// origin. Upright and unknown faces stay as they are.
template <class T>
constexpr FwDetectorArea<T> fwDetectorTurnUpright(eCIspFwDetectorFaceOrientation orientation,
                                                  const FwDetectorArea<T>& it, T lastX, T lastY) {
    const T fromRight = lastX - it.x - it.width, fromBottom = lastY - it.y - it.height;
    switch (orientation) {
    case CISP_FW_DETECTOR_FACE_ORIENTATION_LEFT:
        return {fromBottom, it.x, it.height, it.width};
    case CISP_FW_DETECTOR_FACE_ORIENTATION_RIGHT:
        return {it.y, fromRight, it.height, it.width};
    case CISP_FW_DETECTOR_FACE_ORIENTATION_DOWN:
        return {fromRight, fromBottom, it.width, it.height};
    default:
        return it;
    }
}

/// The far edges are those of the upright picture.
template <class T>
constexpr FwDetectorArea<T> fwDetectorTurnBack(eCIspFwDetectorFaceOrientation orientation,
                                               const FwDetectorArea<T>& it, T lastX, T lastY) {
    const bool left = orientation == CISP_FW_DETECTOR_FACE_ORIENTATION_LEFT,
               right = orientation == CISP_FW_DETECTOR_FACE_ORIENTATION_RIGHT;
    return fwDetectorTurnUpright(left    ? CISP_FW_DETECTOR_FACE_ORIENTATION_RIGHT
                                 : right ? CISP_FW_DETECTOR_FACE_ORIENTATION_LEFT
                                         : orientation,
                                 it, lastX, lastY);
}
