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
    Channel& it = channels_[ch];
    const CScopedLock guard(it.mutex);
    it.classes = *cmd;
    it.minimum = 1;
    it.maximum = 0;
    for (const float confidence : it.classes.confidences) {
        it.minimum = std::min(it.minimum, confidence);
        it.maximum = std::max(it.maximum, confidence);
    }
    it.aeNews = it.awbNews = true;
}

bool CClassifierService::GetSceneClassConfidenceforAWB(std::size_t ch, float* minimum,
                                                       float* maximum, float* first, float* second,
                                                       bool* news) {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    if (!awbEnabled) return false;
    Channel& it = channels_[ch];
    const CScopedLock guard(it.mutex);
    *news = std::exchange(it.awbNews, false);
    if (!*news) return true;
    *minimum = it.minimum;
    *maximum = it.maximum;
    *first = it.classes.confidences[first_colour_class];
    *second = it.classes.confidences[second_colour_class];
    return true;
}

bool CClassifierService::GetSceneClassConfidenceforAE(std::size_t ch, float* minimum,
                                                      float* maximum, float* confidence,
                                                      bool* news) {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    if (!aeEnabled) return false;
    Channel& it = channels_[ch];
    const CScopedLock guard(it.mutex);
    *news = std::exchange(it.aeNews, false);
    *minimum = it.minimum;
    *maximum = it.maximum;
    *confidence = it.classes.confidences[exposure_class];
    return true;
}
