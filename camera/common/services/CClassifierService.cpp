#include "camera/common/services/CClassifierService.h"

#include <algorithm>
#include <utility>

namespace {

// The classes that the filters ask for.
constexpr std::size_t exposure_class = 1, first_colour_class = 9, second_colour_class = 4;

} // namespace

CClassifierService::CClassifierService(const char* name, CObject* parent) : CObject(name, parent) {
    Publish(this);
}

void CClassifierService::CClassifiersSet(std::size_t ch, const sCIspCmdSceneClassifierSet* cmd) {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex[ch]);
    classes_[ch] = *cmd;
    float minimum = 1, maximum = 0;
    for (const float confidence : classes_[ch].confidences) {
        minimum = std::min(minimum, confidence);
        maximum = std::max(maximum, confidence);
    }
    minimum_ = minimum;
    maximum_ = maximum;
    aeNews_ = awbNews_ = true;
}

bool CClassifierService::GetSceneClassConfidenceforAWB(std::size_t ch, float* minimum,
                                                       float* maximum, float* first, float* second,
                                                       bool* news) {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    if (!awbEnabled) return false;
    const CScopedLock guard(mutex[ch]);
    *news = std::exchange(awbNews_, false);
    if (!*news) return true;
    *minimum = minimum_;
    *maximum = maximum_;
    *first = classes_[ch].confidences[first_colour_class];
    *second = classes_[ch].confidences[second_colour_class];
    return true;
}

bool CClassifierService::GetSceneClassConfidenceforAE(std::size_t ch, float* minimum,
                                                      float* maximum, float* confidence,
                                                      bool* news) {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    if (!aeEnabled) return false;
    const CScopedLock guard(mutex[ch]);
    *news = std::exchange(aeNews_, false);
    *minimum = minimum_;
    *maximum = maximum_;
    *confidence = classes_[ch].confidences[exposure_class];
    return true;
}
