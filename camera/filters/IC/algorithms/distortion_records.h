#pragma once
// A lens's distortion in the forms that the host and the frames get.

#include "camera/records/frame/capture.h"
#include "camera/records/lens/distortion.h"
#include "camera/wire/sensor_commands.h"

namespace ic {

/// All but the extrinsic matrix. False, with `info` as it was: the polynomials have other orders
/// than 0, 2 ... 14.
bool distortion_info_fill(sCICCmdDistortionInfo& info, const sDistortionCalData& calibration);
void extrinsic_matrix_fill(sCICCmdDistortionInfo& info, const sDistStatic& lens);

void distortion_params_fill(sCIspDistortionParams& host, const sDistortion& now,
                            const sDistStatic& lens);
/// From the signs of the factory's axes to those of the pipeline's.
void extrinsic_signs_flip(sExtBaseCalData& extrinsics);

void frame_centres_fill(sDistortionMeta& frame, const sDistortion& now);
void frame_crop_fill(sDistortionMeta& frame, const sDistortion& now);

} // namespace ic
