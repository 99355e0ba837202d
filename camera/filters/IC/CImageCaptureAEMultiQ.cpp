/*
 * Moves exposure settings between a frame's metadata and the unit that waits in an update row, and
 * merges two units when one replaces another. The bits of request link the three steps: Of takes
 * them over, Inherit adds the older unit's, and Impose writes only the groups whose bit is set.
 */
#include "camera/filters/IC/CImageCaptureAEMultiQ.h"

// Values are copied whatever the flags say. The projector and infrared parts start zeroed, since
// nothing is read for them here.
sUpdateRow::Meta sUpdateRow::Meta::Of(const sAEMetaData& ae) {
    return {.request = ae.updateFlags,
            .exposure = {ae.exposure, ae.sifrShutter, ae.splitPDOn != 0},
            .frameLength = {ae.vFrameSize, ae.RDOffset},
            .gain = {ae.gainAnalog, ae.sifrAG, ae.sifrSkipRatio, ae.sifrWeight},
            .gDS = ae.gainSensor,
            .gD = ae.gainDigi,
            .sifrGDS = ae.sifrSensorDigitalGain,
            .sifrGD = ae.sifrDG,
            .inverseBinningGain = ae.inverseBinningGain,
            .projector = {},
            .infrared = {},
            .hdrRatio = ae.hdrRatio,
            .ev0Ratio = ae.ev0Ratio,
            .counter = ae.counter,
            .irMarker = ae.irMarker,
            .biasTag = ae.exposureBiasId,
            .manualTag = ae.manualExposureParam,
            .currentEIT = ae.currentEIT,
            .gainLimit = ae.gainLimit,
            .bracketingCapture = ae.bracketingCapture != 0,
            .firstBracket = ae.firstBracket != 0,
            .lastBracket = ae.lastBracket != 0,
            .captureRequest = ae.captureRequest != 0,
            .sifrTurningOff = ae.sifrTurningOff != 0};
}

void sUpdateRow::Meta::Impose(sAEMetaData& ae) const {
    if (request & AE_REQUEST_EXPOSURE)
        ae.exposure = exposure.exposure, ae.sifrShutter = exposure.sifrExposure;
    if (request & AE_REQUEST_FRAME_LENGTH)
        ae.vFrameSize = frameLength.v, ae.RDOffset = frameLength.rd;
    if (request & AE_REQUEST_ANALOG_GAIN) {
        ae.gainAnalog = gain.gA;
        ae.sifrAG = gain.sifrGA;
        ae.sifrSkipRatio = gain.skipRatio;
        ae.sifrWeight = gain.sifrWeight;
    }
    if (request & AE_REQUEST_SENSOR_GAIN) ae.gainSensor = gDS, ae.sifrSensorDigitalGain = sifrGDS;
    if (request & AE_REQUEST_ISP_GAIN) ae.gainDigi = gD, ae.sifrDG = sifrGD;
    if (request & AE_REQUEST_INFRARED) ae.strobePattern = infrared.pattern;
    // An empty request leaves the metadata untouched, tags included. Any bit is enough to pass,
    // even one that has no group above.
    if (request == 0) return;
    ae.ev0Ratio = ev0Ratio;
    ae.exposureBiasId = biasTag;
    ae.manualExposureParam = manualTag;
    ae.currentEIT = currentEIT;
}

void sUpdateRow::Meta::Inherit(const Meta& older) {
    // Worked out before request grows at the end. If the older unit has bits 0110 and this one
    // 0011, only 0100 is missing: that group is copied, and request becomes 0111. Tags, ratios and
    // the counter stay this unit's own.
    const unsigned missing = older.request & ~request;
    if (missing & AE_REQUEST_EXPOSURE) exposure = older.exposure;
    if (missing & AE_REQUEST_FRAME_LENGTH) frameLength = older.frameLength;
    if (missing & AE_REQUEST_ANALOG_GAIN) gain = older.gain;
    if (missing & AE_REQUEST_SENSOR_GAIN) gDS = older.gDS, sifrGDS = older.sifrGDS;
    if (missing & AE_REQUEST_ISP_GAIN) gD = older.gD, sifrGD = older.sifrGD;
    if (missing & AE_REQUEST_BINNING_GAIN) inverseBinningGain = older.inverseBinningGain;
    if (missing & AE_REQUEST_PROJECTOR) projector = older.projector;
    if (missing & AE_REQUEST_INFRARED) infrared = older.infrared;
    request |= older.request;
}
