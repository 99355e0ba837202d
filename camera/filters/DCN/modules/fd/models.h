#pragma once
// How the detectors are set up for the networks in the neural accelerator's image.

#include "camera/filters/DCN/modules/fd/attention_post_processor.h"
#include "camera/filters/DCN/modules/fd/face_post_processor.h"
#include "camera/filters/DCN/modules/fd/obstruction.h"
#include "camera/filters/DCN/modules/fd/user_feedback.h"

/// Its weights are a placeholder's: see face_model.cpp.
extern const FwDetectorFdPostProcConfig fwDetectorFaceModel;
extern const FwDetectorMtPreProcConfig fwDetectorAttentionInputModel;
extern const FwDetectorMtPostProcConfig fwDetectorAttentionModel;
extern const FwDetectorOdPreProcConfig fwDetectorObstructionInputModel;
extern const FwDetectorOdPostProcConfig fwDetectorObstructionModel;
extern const FwDetectorUxFeedbackProcConfig fwDetectorUserFeedbackModel;
