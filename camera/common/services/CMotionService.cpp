/*
 * Answers what the device's gravity and attitude were at a given time, from a history of
 * timestamped motion records. A time is first turned into a bracket of two records by Find, and
 * ValueAt then blends the wanted field between them. Readers of the motion history take no lock,
 * so ValueAt checks after reading that the record was not overwritten meanwhile. The proximity
 * states are kept apart, in one history for each message type, and those are guarded by mutex_.
 */
#include "camera/common/services/CMotionService.h"

#include "camera/common/services/task_label.h"
#include "camera/drivers/VIS/CGVSCore.h"
#include "pellum/objects/CLogger.h"

namespace {

bool is_processed(const sMotionDataMeta& record) { return record.kind == MOTION_DATA_PROCESSED; }

} // namespace

CMotionService::CMotionService(const char* name, CObject* parent, std::uint32_t maxData,
                               std::uint32_t limitData)
    : CMotionService(name, parent, HistorySize(maxData, limitData, {1024, 20})) {}

// One size serves the motion history and both state histories.
CMotionService::CMotionService(const char* name, CObject* parent, HistorySize size)
    : CObject(name, parent), motion_(size, "NULL != pData"), states_{States(size), States(size)} {
    Publish(this);
}

int CMotionService::AddMotionData(const sMotionDataMeta* motion) {
    PELLUM_CHECK(ASSERT, NULL != motion);
    motion_.Add(*motion);
    return 0;
}

bool CMotionService::GetReadable(std::uint64_t& oldest, std::uint64_t& latest) const {
    const auto window = motion_.Readable();
    // The window is half open, so an empty one must be caught before 1 is taken from its end. A
    // window from 5 to 9 answers 5 and 8.
    if (window.Empty()) return false;
    oldest = window.first;
    latest = window.end - 1;
    return true;
}

bool CMotionService::GetLatestIndex(std::uint64_t& index) const {
    std::uint64_t oldest;
    return GetReadable(oldest, index);
}

const sMotionDataMeta* CMotionService::GetRawMotionDataByIndex(std::uint64_t index) const {
    const sMotionDataMeta* const record = motion_.At(index);
    // Null has two causes that the caller can't tell apart: the index can't be read, or its record
    // isn't processed.
    return record != nullptr && is_processed(*record) ? record : nullptr;
}

std::optional<HistoryBracket> CMotionService::Find(std::uint64_t ts, bool predict) const {
    const auto found =
        motion_.Find(ts, predict ? Prediction::from_two_records : Prediction::never, is_processed);
    if (found && found->predicted)
        PELLUM_MESSAGE(debugLevel_, "Need Prediction Here for Task %s\n", own_task_label());
    return found;
}

int CMotionService::GetIndexByTs(std::uint64_t ts, std::uint64_t& lower, std::uint64_t& upper,
                                 bool& predict) const {
    return report_bracket(Find(ts, predict), lower, upper, predict);
}

// Copies the lower record's field and blends it with the upper one's unless the bracket is a
// prediction or a single record. For equal records the time difference would be 0, and the
// division must not happen.
template <typename Value, typename Blend>
int CMotionService::ValueAt(std::uint64_t ts, bool predict, Value sMotionDataMeta::*field,
                            Value* out, Blend blend) const {
    const auto found = Find(ts, predict);
    if (!found) return -1;
    const sMotionDataMeta& lower = motion_[found->lower];
    Value value = lower.*field;
    if (!found->predicted && found->upper != found->lower) {
        const sMotionDataMeta& upper = motion_[found->upper];
        // The times are subtracted as integers first, since a float would lose small differences
        // between large timestamps. Between records at 1000 and 3000, a time of 1500 gives t =
        // 0.25.
        const float t = static_cast<float>(ts - lower.ispTimeStamp) /
                        static_cast<float>(upper.ispTimeStamp - lower.ispTimeStamp);
        value = blend(value, upper.*field, t);
    }
    // Must follow the last read of either record. The lower one is the older and so the first to
    // be overwritten; `out` is written only once it has proved intact.
    if (!motion_.Intact(found->lower))
        return -1; // this task was held up for longer than the margin
    *out = value;
    return 0;
}

int CMotionService::GetGravityByTs(std::uint64_t ts, _sVector3d* pG, bool predict) const {
    PELLUM_CHECK(ASSERT, NULL != pG);
    // Each component is blended linearly and the length isn't restored: halfway between (1, 0, 0)
    // and (0, 1, 0) the result is (0.5, 0.5, 0).
    return ValueAt(
        ts, predict, &sMotionDataMeta::gravity, pG,
        [](const _sVector3d& a, const _sVector3d& b, float t) {
            return _sVector3d{a.x + t * (b.x - a.x), a.y + t * (b.y - a.y), a.z + t * (b.z - a.z)};
        });
}

int CMotionService::GetQuaternionByTs(std::uint64_t ts, _sQuaternion* pQ, bool predict) const {
    PELLUM_CHECK(ASSERT, NULL != pQ);
    return ValueAt(ts, predict, &sMotionDataMeta::attitude, pQ,
                   [](const _sQuaternion& a, const _sQuaternion& b, float t) {
                       return GVSInterpolateQuaternionsByAngle(&a, &b, t, 0);
                   });
}

int CMotionService::AddQuentiState(const sQuentiState* pNode) {
    PELLUM_CHECK(ASSERT, pNode != NULL);
    // The type is used as an index into states_, so it has to be checked first.
    PELLUM_CHECK(ASSERT, pNode->type < QUENTI_MESSAGE_TYPE_TOT);
    const CScopedLock guard(mutex_);
    return states_[pNode->type].AddIfLater(*pNode) ? 0 : -1;
}

int CMotionService::GetLatestQuentiState(sQuentiState* pNode,
                                         eMotionCaptureQuentiMessageType msgType) const {
    PELLUM_CHECK(ASSERT, msgType < QUENTI_MESSAGE_TYPE_TOT);
    const CScopedLock guard(mutex_);
    // This points into the history, so the state is copied out while the lock is still held.
    const sQuentiState* const newest = states_[msgType].Newest();
    if (newest == nullptr) return -1;
    *pNode = *newest;
    return 0;
}
