// Where the lenses' centres are now: gravity pulls at a lens, and the stabiliser moves it.

#include "camera/common/services/CMotionService.h"
#include "camera/drivers/Distortion/CDistDrv.h"
#include "camera/drivers/Distortion/posture.h"
#include "pellum/objects/CLogger.h"

void CDistDrv::CenterXYAdjust(const sCenterCorrection* srcOis, const sCenterCorrection* dstOis,
                              const _sVector3d* gravity) {
    _sVector3d latest;
    const CMotionService* const motion = CMotionService::instance;
    // `latest` has no value until the service succeeds, so the pointer is set only then. Otherwise
    // gravity stays null and no sag is applied.
    if (gravity == nullptr && motion != nullptr && motion->GetGravityByTs(0, &latest, false) == 0)
        gravity = &latest;
    // A correction for one lens moves that lens alone; with none or with both, both are renewed.
    if (srcOis != nullptr || dstOis == nullptr) CentreCorrect(SRC, srcOis, gravity);
    if (dstOis != nullptr || srcOis == nullptr) CentreCorrect(DST, dstOis, gravity);
}

void CDistDrv::CentreCorrect(unsigned lens, const sCenterCorrection* ois,
                             const _sVector3d* gravity) {
    sDistortion& it = params_[lens];
    const float pixel = it.pixSizeMM * 1000; // µm
    const LensPlace place = lens == SRC ? LensPlace::src : LensPlace::dst;
    const _sVector3d pull = gravity != nullptr ? *gravity : _sVector3d{};
    Offset posture;
    // This version's sag comes in pixels of the array, so only binning is divided out. The other
    // model gives µm, which the pixel size turns into pixels.
    if (gravity != nullptr && extrinsicVersion == EXTRINSIC_SENSOR_C4) {
        const auto [x, y] = posture_sag_c4(place, pull);
        posture = {x / lenses_[lens].binning, y / lenses_[lens].binning};
    } else if (gravity != nullptr) {
        const auto [x, y] = posture_sag(place, pull, calibratedAlongAxis);
        posture = {x / pixel, y / pixel};
    }
    const float sags[] = {posture.x, posture.y};
    const float moves[] = {ois != nullptr ? ois->x / pixel : 0,
                           ois != nullptr ? ois->y / pixel : 0};
    // Starts from the calibrated centres each time, so calls don't add up. Sag is subtracted and
    // movement added: centre 2000, sag 1.5 and a move of 2.8 µm at 1.4 µm a pixel give a
    // postureCentre of 1998.5 and an optical_cxy of 2000.5.
    for (std::size_t axis = 0; axis < 2; ++axis) {
        const float shift = moves[axis] + (lens == DST ? it.principalOffset[axis] : 0);
        it.posture[axis] = sags[axis];
        it.postureCentre[axis] = it.opticalCentre[axis] - sags[axis];
        it.optical_cxy[axis] = it.postureCentre[axis] + shift;
        it.cxyW[axis] = it.distortionCentre[axis] + shift - sags[axis];
    }
    it.gravity[0] = pull.x, it.gravity[1] = pull.y, it.gravity[2] = pull.z;
    PELLUM_MESSAGE(debugLevel_, "CenterXYAdjust %s postrure %f %f gravity %f %f %f", it.name,
                   posture.x, posture.y, pull.x, pull.y, pull.z);
    PELLUM_MESSAGE(debugLevel_, "%s %s: %s: optical_cxy = {%f, %f}, cxyW = {%f, %f}", NameGet(),
                   __func__, it.name, it.optical_cxy[0], it.optical_cxy[1], it.cxyW[0], it.cxyW[1]);
}
