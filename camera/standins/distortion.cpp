// No centre is corrected and no table built: the driver hands back what it was given, and leaves
// the crop windows alone.

#include "camera/drivers/Distortion/CDistDrv.h"

CDistDrv::CDistDrv(const char* name, CObject* parent, eLensPair, bool) : CObject(name, parent) {
    for (sDistortion& lens : params_) {
        lens.tag = sDistortion::currentTag;
        lens.scale = lens.pflScale = 1;
    }
    for (sDistStatic& lens : static_)
        for (std::size_t axis = 0; axis < 3; ++axis)
            lens.extrinsicMatrix[axis][axis] = 1;
}

void CDistDrv::Reset() {}

void CDistDrv::SetCalibrationData(unsigned lens, const sDistortionCalData* cal,
                                  const sExtBaseCalData*) {
    static_[lens].calibration = *cal;
}

void CDistDrv::SetSensorSize(unsigned lens, unsigned short width, unsigned short height) {
    params_[lens].sensorWidth = width;
    params_[lens].sensorHeight = height;
}

void CDistDrv::SetImageSize(unsigned, unsigned short, unsigned short) {}
void CDistDrv::UpdatePrincipalOffsetAndPFLScale(float, float, float, unsigned short) {}
void CDistDrv::CenterXYAdjust(const sCenterCorrection*, const sCenterCorrection*,
                              const _sVector3d*) {}

void CDistDrv::GetCropWindow(sBTRect* dstCrop, sBTRect* srcCrop, int, int, sBTRect*, float) {
    params_[0].crop = *srcCrop;
    params_[1].crop = *dstCrop;
}

int CDistDrv::GetGDCMemTable(short*, unsigned, int, unsigned*, bool) { return -1; }
int CDistDrv::GetStaticGDCMemTable(short*, unsigned, unsigned*) { return -1; }
bool CDistDrv::NewStaticGDCTable(unsigned) { return false; }
void CDistDrv::StaticGDCTableDone(unsigned) {}

int CDistDrv::GetDistortionStatic(unsigned lens, sDistStatic* out) {
    *out = static_[lens];
    return 0;
}

int CDistDrv::GetDistortionParams(unsigned lens, sDistortion* out) {
    *out = params_[lens];
    return 0;
}
