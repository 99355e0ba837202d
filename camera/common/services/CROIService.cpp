// The histories. Drawing is in CROIServiceDisplay.cpp.

#include "camera/common/services/CROIService.h"

#include "pellum/objects/CLogger.h"

CROIService::CROIService(const char* name, CObject* parent, std::uint32_t maxData,
                         std::uint32_t limitData)
    : CObject(name, parent) {
    for (auto& ofKind : histories)
        for (auto& history : ofKind)
            history.emplace(HistorySize(maxData, limitData, {35, 5}));
    Publish(this);
}

int CROIService::AddROI(_eROIIndex index, const _sROIInfoNode* node) {
    PELLUM_CHECK(ASSERT, index < eROIIndex_MAX);
    PELLUM_CHECK(ASSERT, NULL != node);
    const std::uint32_t ch = node->ch;
    PELLUM_CHECK(ASSERT, ch < maxChannel);
    PELLUM_MESSAGE(debugLevel_, "ROI Add ch %d index %d", ch, index);
    const bool stored = [&] {
        const CScopedLock guard(mutex);
        return histories[index][ch]->AddIfLater(*node);
    }();
    LogRecord(*node);
    return stored ? 0 : -1;
}

void CROIService::LogRecord(const _sROIInfoNode& node) const {
    for (const sROIWindow& window : node.Windows()) {
        const sFloatRect& it = window.faceRect;
        PELLUM_MESSAGE(debugLevel_, "node %.3f %.3f %.3f %.3f", it.x, it.y, it.width, it.height);
    }
    if (node.roiType != ROI_TYPE_BODY) return;
    PELLUM_MESSAGE(debugLevel_, "Frame No %d: %d body Detected", node.frameNo, node.numWindows);
    for (int i = 0; const sROIWindow& window : node.Windows()) {
        const sFloatRect& it = window.rect;
        PELLUM_MESSAGE(debugLevel_, "Win %d: %f %f %f %f", i, it.x, it.y, it.width, it.height);
        ++i;
    }
}

void CROIService::ResetROIByChannel(std::uint32_t ch) {
    PELLUM_CHECK(ASSERT, ch < maxChannel);
    const CScopedLock guard(mutex);
    for (auto& ofKind : histories)
        ofKind[ch]->Reset();
}

int CROIService::GetByIndex(_eROIIndex roiIndex, std::uint64_t index, _sROIInfoNode* out,
                            std::uint32_t ch, bool checkChannel) const {
    PELLUM_CHECK(ASSERT, roiIndex < eROIIndex_MAX);
    PELLUM_CHECK(ASSERT, ch < maxChannel);
    const CScopedLock guard(mutex);
    const _sROIInfoNode* const record = histories[roiIndex][ch]->At(index);
    if (record == nullptr || (checkChannel && record->chId != ch)) return -1;
    *out = *record;
    out->numWindows = static_cast<std::uint32_t>(record->Windows().size());
    return 0;
}

int CROIService::GetIndexByTs(_eROIIndex roiIndex, std::uint64_t timeStamp, std::uint64_t& low,
                              std::uint64_t& high, bool& extrapolated, std::uint32_t ch) const {
    PELLUM_CHECK(ASSERT, roiIndex < eROIIndex_MAX);
    PELLUM_CHECK(ASSERT, ch < maxChannel);
    const CScopedLock guard(mutex);
    const Prediction prediction = extrapolated ? Prediction::from_one_record : Prediction::never;
    return report_bracket(histories[roiIndex][ch]->Find(timeStamp, prediction), low, high,
                          extrapolated);
}

int CROIService::GetLatest(_eROIIndex roiIndex, _sROIInfoNode* out, std::uint32_t ch) const {
    const CScopedLock guard(mutex); // across both, so that no reset comes between them
    std::uint64_t newest, unused;
    bool extrapolated = false;
    if (GetIndexByTs(roiIndex, 0, newest, unused, extrapolated, ch) != 0) return -1;
    return GetByIndex(roiIndex, newest, out, ch, false);
}
