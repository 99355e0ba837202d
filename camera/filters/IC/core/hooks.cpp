// Where the frame cycle calls on what the filter can't do yet. Commands that ask for it are
// refused.

#include "camera/filters/IC/core/common.h"

// --- frames from memory ---
void CImageCaptureAbrin::RawProcessingDone() {}
void CImageCaptureAbrin::FSMSifDMAInGO() {}
