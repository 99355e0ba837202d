// A channel's face detection is off, enabled, or started. A step that doesn't lead on from the
// state does nothing.

#include "camera/bases/CICBase.h"
#include "camera/controller/base/CDSControllerBase.h"
#include "camera/controller/base/back_end_input.h"
#include "camera/controller/base/face_geometry.h"
#include "camera/imageflow/CImageFlow.h"

using camera::must;

namespace {

/// An infrared camera with a projector shows the detector a small raw image.
void raw_resizer_switch(sDSCChannelInfo& chDescr, bool on) {
    sCICHwInfo hw = {};
    must(chDescr.hIC->HwInfoGet(chDescr.id, &hw, false));
    // The request is read again when the resizer is switched off, so its depth bit has to be the
    // same then as it was at switching on.
    if ((chDescr.fdEnableRequested & FD_OPTION_DEPTH) != 0 && hw.strobeConfig == 1)
        chDescr.hIC->VisionRawResizeEnable(chDescr.id, on);
}

} // namespace

int CDSControllerBase::FDEnable(Channel& chDescr) {
    if (chDescr.fdState != Channel::FD_OFF) return 0;
    // The state moves only after the flow has agreed. A failed call leaves it at off and can be
    // repeated.
    if (const int rc = hFlow->FDEnable(chDescr.id, chDescr.fdEnableRequested); rc != 0) return rc;
    chDescr.fdState = Channel::FD_ENABLED;
    raw_resizer_switch(chDescr, true);
    PELLUM_TRACE(debugLevel_, " ch %d FD enabled", static_cast<int>(chDescr.id));
    return 0;
}

int CDSControllerBase::FDStart(Channel& chDescr) {
    // A 0 also comes back when detection is off or already started, so it doesn't tell the caller
    // that anything has started.
    if (chDescr.fdState != Channel::FD_ENABLED) return 0;
    const int rc = hFlow->FDStart(chDescr.id, chDescr.fdEnableRequested);
    if (rc == 0) chDescr.fdState = Channel::FD_STARTED;
    return rc;
}

int CDSControllerBase::FDStop(Channel& chDescr) {
    if (chDescr.fdState != Channel::FD_STARTED) return 0;
    const int rc = hFlow->FDStop(chDescr.id, chDescr.fdEnableRequested);
    if (rc == 0) chDescr.fdState = Channel::FD_ENABLED;
    return rc;
}

int CDSControllerBase::FDDisable(Channel& chDescr) {
    // Off counts as done, but started gives -1, because FDStop has to come first.
    if (chDescr.fdState != Channel::FD_ENABLED) return chDescr.fdState == Channel::FD_OFF ? 0 : -1;
    if (const int rc = hFlow->FDDisable(chDescr.id, chDescr.fdEnableRequested); rc != 0) return rc;
    raw_resizer_switch(chDescr, false);
    chDescr.fdState = Channel::FD_OFF;
    return 0;
}

int CDSControllerBase::FDEnd(Channel& chDescr) {
    if (chDescr.fdState == Channel::FD_OFF) return 0;
    hFlow->ConfigKesto(0, chDescr.id); // as when the host ends it
    // From enabled, FDStop does nothing and gives 0, so FDDisable still runs. If stopping fails,
    // the state stays at started and disabling isn't tried.
    const int rc = FDStop(chDescr);
    return rc != 0 ? rc : FDDisable(chDescr);
}

int CDSControllerBase::FDInputSizeConfig(Channel& chDescr) {
    // This has to come first, as both calls below read the mode. With 0 the window stays in the
    // coordinates of the preview's crop and is bounded by the front end's output size, not by
    // output 1.
    chDescr.fdWindowMapMode = 0;
    camera::UpdateFDCrop(chDescr);
    const sScaledWindow input = camera::ComputeFDParam(chDescr);
    PELLUM_TRACE(debugLevel_, " fesOut:w=%d, h=%d\n", chDescr.fesOutputWidth,
                 chDescr.fesOutputHeight);
    camera::back_end_input_set(chDescr.id);
    const sRectSize map = {chDescr.fdMap1Width, chDescr.fdMap1Height};
    return chDescr.hIC->ProcWindowSizeSet(chDescr.id, PROC_WINDOW_AUX1, &input.rect, &map);
}
