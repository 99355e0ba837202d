// Where the frame cycle calls on what the filter can't do yet. Commands that ask for it are
// refused.

#include "camera/filters/IC/core/common.h"

// --- projectors: they stay dark ---
void CImageCaptureAbrin::ProjectorInit() {}
void CImageCaptureAbrin::ProjectorReset() { projector = {}; }
void CImageCaptureAbrin::ProjectorRelease() {}
void CImageCaptureAbrin::ProjectorStart() {}
void CImageCaptureAbrin::ProjectorStop(bool) {}
void CImageCaptureAbrin::ProjectorPowerOn() {}
void CImageCaptureAbrin::ProjectorPowerOff() {}
void CImageCaptureAbrin::ProjectorFrameStart() {}
void CImageCaptureAbrin::ProjectorTimerStart() {}
void CImageCaptureAbrin::ProjectorTimerExpired() {}
void CImageCaptureAbrin::ProjectorErrorProcess() { projector.errorWord = 1; }
void CImageCaptureAbrin::ProjectorDeviceControl(bool, u32) {}
void CImageCaptureAbrin::ProjectorMetaUpdate(bool) {}
void CImageCaptureAbrin::ProjectorQuentiSignal(u32, u32) {}
void CImageCaptureAbrin::ProjectorLUTUpdate(const ProjectorMode&, u32, u32) {}
void CImageCaptureAbrin::ProjectorSeqCreate() {}
void CImageCaptureAbrin::ProjectorScriptEnable() {}
void CImageCaptureAbrin::ProjectorSafetyQuery(u32*, u32*, u32*, u64) {}
void CImageCaptureAbrin::PDESafetyUpdate(u32, u32, u64) {}
void CImageCaptureAbrin::CmdProjectorScriptSet(u32, u32) {
    CAMERA_REFUSE("%s: no scripts for projectors", NameGet());
}

// --- frames from memory ---
void CImageCaptureAbrin::RawProcessingDone() {}
void CImageCaptureAbrin::FSMSifDMAInGO() {}

// --- others ---
void CImageCaptureAbrin::ContextSwitchParamsSet(const sAEMetaDataExt&) {}
void CImageCaptureAbrin::OisSafeControllerSelect() {}
bool CImageCaptureAbrin::MotionMetaDataUpdate(const CBuffer&, sMotionSample&) { return false; }
