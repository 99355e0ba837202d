#pragma once
// The video stabiliser. From the device's attitudes during a frame it makes the warp that shows the
// frame as a steadier camera would: a homography for each slice of rows. It knows no services and
// no registers. One task at a time for each state.

#include "camera/records/host/sections_stabiliser.h"

#include <span>

/// Starts anew. False: there are too many poses, or the slices have no height.
bool GVSProessInitCore(_sGVSStorageCore& storage, const _sGVSOptionIn& option);
/// For each frame, before the rest: its sizes, and with them the middle of the camera's model.
void GVSSetupParameters(_sGVSStorageCore& storage, int inWidth, int inHeight, int outWidth,
                        int outHeight);
/// How many rows the slices have to cover for these sizes.
int GVSEffectiveHeight(int inHeight, int outHeight);
void GVSGetPicIn(const _sGVSMetaIn& metaIn, _sGVSPicInData& picIn);

/// Fills a slice for each `derivedTransformStep` rows. What the frame is corrected by comes back in
/// its `captureAttitude`.
void GVSProcessOneFrame(_sGVSStorageCore& storage, _sGVSPicInData& picIn,
                        std::span<sHomography> slices);

// --- its steps ---
void GVSAddRawHallDataIntoRing(_sGVSStorageCore& storage, const _sGVSPicInData& picIn);
/// Without a sample within a second `found` is cleared, and the answer is no rotation.
_sQuaternion GVSComputeQuaternionForTimeStamp(_sGVSStorageCore& storage, double time);
_sPosition GVSComputeLensMovementForTimeStamp(const _sGVSStorageCore& storage, double time);
/// When the frame was exposed, and the attitudes and the lens's shifts at those times.
void GVSUpdateCaptureTimes(_sGVSStorageCore& storage, _sGVSPicInData& picIn);
/// Null: the lens hasn't moved.
sHomography GVSComputeTransformFromCameraMotion(const _sQuaternion& rotation,
                                                const _sGVSStorageCore& storage,
                                                const _sGVSPicInData& picIn,
                                                const _sPosition* lensShift);
/// Where the rotation moves the optical centre. `shift` stays when that has gone behind the camera.
void GVSComputeTranslationFromCameraMotion(const _sQuaternion& rotation,
                                           const _sGVSStorageCore& storage,
                                           const _sGVSPicInData& picIn, _sPosition& shift);
void GVSComputeTransforms(const _sGVSStorageCore& storage, const _sGVSPicInData& picIn,
                          std::span<sHomography> slices);
/// A slice's first row may show `maxShear` rows of the input. One with more gets `targetShear`, and
/// stays between `top` and `bottom`.
void GVSLimitRowShear(int top, int bottom, int row, int xLeft, int xRight, sHomography& slice,
                      float maxShear, float targetShear);
