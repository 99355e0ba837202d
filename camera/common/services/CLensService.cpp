// The histories and the settings. The calibration is in CLensServiceCalibration.cpp.

#include "camera/common/services/CLensService.h"

#include "arch/saturate.h"
#include "camera/common/SysUtil.h"
#include "camera/common/services/task_label.h"
#include "pellum/objects/CLogger.h"

#include <cmath>
#include <cstring>

namespace {

constexpr unsigned integral_time_bits = 18;

/// Also before the host has powered the camera on.
std::uint32_t time_codes_per_second() {
    const std::uint32_t frequency = IspTimestampFrequency();
    return frequency != 0 ? frequency : 1000 * ISP_TIME_CODES_PER_MS;
}

/// Sums up the lens's position from `a` to `b`, which count time codes from the event on.
float integral_of_move(const _sLenPositionZ& event, std::uint64_t a, std::uint64_t b) {
    const float length = static_cast<float>(b - a), start = event.startPos,
                target = event.targetPos;
    if (event.moveType == LENS_MOVE_DONE) return length * start;

    const float from = static_cast<float>(a), to = static_cast<float>(b);
    const float arrival =
        static_cast<float>(event.moveTimeUs) * static_cast<float>(time_codes_per_second()) * 1e-6f;
    if (from >= arrival) return length * target;
    const auto position = [&](float time) { return start + (target - start) / arrival * time; };
    if (to <= arrival) return (position(from) + position(to)) / 2 * length;
    return (position(from) + target) / 2 * (arrival - from) + (to - arrival) * target;
}

} // namespace

CLensService::CLensService(const char* name, CObject* parent, std::uint32_t maxData,
                           std::uint32_t limitData)
    : CLensService(name, parent, HistorySize(maxData, limitData, {1024, 20})) {}

CLensService::CLensService(const char* name, CObject* parent, HistorySize size)
    : CObject(name, parent), channels_{Channel(size), Channel(size), Channel(size), Channel(size)} {
    Publish(this);
}

void CLensService::Reset() {
    const CScopedLock guard(mutex);
    for (Channel& it : channels_) {
        it.xy.Reset();
        it.z.Reset();
        it.aps.Reset();
        it.debugReadIdx = 0;
    }
}

// --- along the axis ------------------------------------------------------------------------------

int CLensService::AddLenZPos(const _sLenPositionZ* node, std::size_t channel) {
    PELLUM_CHECK(ASSERT, channel < ISP_CAMERA_CHANNEL_TOT);
    PELLUM_CHECK(ASSERT, NULL != node);
    const CScopedLock guard(mutex);
    return channels_[channel].z.AddIfLater(*node) ? 0 : -1;
}

int CLensService::GetLenZByIndex(std::uint64_t index, _sLenPositionZ* node,
                                 std::size_t channel) const {
    PELLUM_CHECK(ASSERT, channel < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex);
    const _sLenPositionZ* const record = channels_[channel].z.At(index);
    if (record == nullptr) return -1;
    *node = *record;
    return 0;
}

int CLensService::GetLenZIndexByTs(std::uint64_t ts, std::uint64_t& lower, std::uint64_t& upper,
                                   bool& predict, std::size_t channel) const {
    PELLUM_CHECK(ASSERT, channel < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex);
    return report_bracket(
        channels_[channel].z.Find(ts, predict ? Prediction::from_one_record : Prediction::never),
        lower, upper, predict);
}

int CLensService::GetAvgZPos(std::uint64_t start, std::uint64_t end, std::size_t channel,
                             float* pZPosOut) const {
    PELLUM_CHECK_TEXT(ASSERT, "NULL != pChosenFifo", channel < ISP_CAMERA_CHANNEL_TOT);
    PELLUM_CHECK(PRE, pZPosOut != nullptr);
    PELLUM_CHECK(PRE, start < end);
    const CScopedLock guard(mutex);
    const auto& events = channels_[channel].z;
    const auto first = events.Find(start, Prediction::from_one_record),
               last = events.Find(end, Prediction::from_one_record);
    if (!first || !last) return -1;

    float sum = 0, weight = 0;
    for (std::uint64_t k = first->lower; k <= last->lower; ++k) {
        const _sLenPositionZ* const next = events.At(k + 1);
        const std::uint64_t t = events[k].ispTimeStamp;
        const std::uint64_t a = std::max(t, start),
                            b = next != nullptr ? std::min(next->ispTimeStamp, end) : end;
        if (a >= b) return -1;
        sum += integral_of_move(events[k], a - t, b - t);
        weight += static_cast<float>(b - a);
    }
    if (weight == 0) return emptyWindow;
    *pZPosOut = sum / weight;
    return 0;
}

void CLensService::GetLenServiceDebugInfo(void* buffer, std::size_t size, std::size_t channel) {
    using Info = sLensServiceDebugInfo;
    PELLUM_CHECK(ASSERT, size >= sizeof(sLensServiceDebugInfo));
    PELLUM_CHECK(ASSERT, channel < ISP_CAMERA_CHANNEL_TOT);
    if (buffer == nullptr) return;
    const auto put = [buffer](std::size_t offset, const auto& value) {
        std::memcpy(static_cast<std::byte*>(buffer) + offset, &value, sizeof(value));
    };
    put(offsetof(Info, version), Info::currentVersion);

    const CScopedLock guard(mutex);
    const auto& calibration = channels_[0].calibration;
    put(offsetof(Info, calibrationValid), std::uint16_t{calibration.has_value()});
    if (calibration) {
        put(offsetof(Info, lensCoefficients), calibration->value.lensCoefficients);
        put(offsetof(Info, gravityFactor), calibration->value.gravityFactor);
    }

    constexpr std::uint64_t room = std::extent_v<decltype(Info::records)>;
    Channel& it = channels_[channel];
    const auto window = it.z.Readable();
    it.debugReadIdx = std::max({it.debugReadIdx, window.first, std::max(window.end, room) - room});
    std::uint16_t count = 0;
    while (it.debugReadIdx < window.end)
        put(offsetof(Info, records) + sizeof(_sLenPositionZ) * count++, it.z[it.debugReadIdx++]);
    put(offsetof(Info, count), count);
}

int CLensService::AddApsPos(std::size_t ch, const sApsPositionSample* apsZ) {
    PELLUM_CHECK_TEXT(ASSERT, "apsIndex < nbrOfAPS", ch < ISP_CAMERA_CHANNEL_TOT);
    PELLUM_CHECK(ASSERT, NULL != apsZ);
    const CScopedLock guard(mutex);
    return channels_[ch].aps.AddIfLater(*apsZ) ? 0 : -1;
}

int CLensService::GetApsPosByIndex(std::size_t ch, std::uint64_t index,
                                   sApsPositionSample* node) const {
    PELLUM_CHECK_TEXT(ASSERT, "apsIndex < nbrOfAPS", ch < ISP_CAMERA_CHANNEL_TOT);
    PELLUM_CHECK(ASSERT, NULL != node);
    const CScopedLock guard(mutex);
    const sApsPositionSample* const sample = channels_[ch].aps.At(index);
    if (sample == nullptr) return -1;
    *node = *sample;
    return 0;
}

int CLensService::GetLatestApsPos(std::size_t ch, sApsPositionSample* node) const {
    PELLUM_CHECK_TEXT(ASSERT, "apsIndex < nbrOfAPS", ch < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex);
    const sApsPositionSample* const sample = channels_[ch].aps.Newest();
    if (sample == nullptr) return -1;
    *node = *sample;
    return 0;
}

// --- across the axis -----------------------------------------------------------------------------

int CLensService::AddLenXYPos(std::size_t ch, const _sLenPositionXY* lenXY) {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    PELLUM_CHECK(ASSERT, NULL != lenXY);
    const CScopedLock guard(mutex);
    PELLUM_MESSAGE(debugLevel_, "Add Lens XY Position Here for Task %s\n", own_task_label());
    XYRecord record = {
        lenXY->x, lenXY->y, lenXY->xWithoutFudge, lenXY->yWithoutFudge, lenXY->ispTimeStamp, 0, 0};
    auto& samples = channels_[ch].xy;
    if (const XYRecord* const last = samples.Newest()) {
        const auto dt = static_cast<float>(static_cast<std::uint32_t>(
            ((record.ispTimeStamp - last->ispTimeStamp) << integral_time_bits) /
            time_codes_per_second()));
        record.xIntegral =
            last->xIntegral + arch::saturate<std::int32_t>(std::floor(record.x * dt));
        record.yIntegral =
            last->yIntegral + arch::saturate<std::int32_t>(std::floor(record.y * dt));
    }
    return samples.AddIfLater(record) ? 0 : -1;
}

int CLensService::GetLatestXY(std::size_t ch, float* x, float* y, std::uint64_t* time) const {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex);
    const XYRecord* const record = channels_[ch].xy.Newest();
    if (record == nullptr) return -1;
    *x = record->x;
    *y = record->y;
    if (time != nullptr) *time = record->ispTimeStamp;
    return 0;
}

int CLensService::GetLenXYByIndex(std::size_t ch, std::uint64_t index,
                                  _sLenPositionXY* lenXY) const {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex);
    const XYRecord* const record = channels_[ch].xy.At(index);
    if (record == nullptr) return -1;
    lenXY->x = record->x;
    lenXY->y = record->y;
    lenXY->xWithoutFudge = record->xWithoutFudge;
    lenXY->yWithoutFudge = record->yWithoutFudge;
    lenXY->ispTimeStamp = record->ispTimeStamp;
    return 0;
}

std::optional<HistoryBracket> CLensService::FindXY(std::size_t ch, std::uint64_t ts,
                                                   bool predict) const {
    const auto found =
        channels_[ch].xy.Find(ts, predict ? Prediction::from_two_records : Prediction::never);
    if (found && found->predicted)
        PELLUM_MESSAGE(debugLevel_, "Need Prediction Here for Task %s\n", own_task_label());
    return found;
}

int CLensService::GetLenXYIndexByTs(std::size_t ch, std::uint64_t ts, std::uint64_t& lower,
                                    std::uint64_t& upper, bool& predict) const {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex);
    return report_bracket(FindXY(ch, ts, predict), lower, upper, predict);
}

int CLensService::GetAvgXYPos(std::size_t ch, std::uint64_t start, std::uint64_t end, float* x,
                              float* y) const {
    PELLUM_CHECK(PRE, ch < ISP_CAMERA_CHANNEL_TOT);
    PELLUM_CHECK(ASSERT, start < end);
    *x = *y = 0;
    const CScopedLock guard(mutex);
    const auto first = FindXY(ch, start, true), last = FindXY(ch, end, true);
    if (!first || !last) return -1;

    const XYRecord &from = channels_[ch].xy[first->lower], &to = channels_[ch].xy[last->lower];
    const auto difference = [](std::uint64_t a, std::uint64_t b) {
        return static_cast<std::int64_t>(a - b);
    };
    const auto span =
        static_cast<float>(static_cast<double>(difference(to.ispTimeStamp, from.ispTimeStamp)) *
                           (1 << integral_time_bits) / time_codes_per_second());
    *x = span != 0 ? 1 / span * static_cast<float>(difference(to.xIntegral, from.xIntegral))
                   : from.x;
    *y = span != 0 ? 1 / span * static_cast<float>(difference(to.yIntegral, from.yIntegral))
                   : from.y;
    return 0;
}

void CLensService::ResetLenXY(std::size_t ch) {
    PELLUM_CHECK(ASSERT, ch < std::size(channels_));
    const CScopedLock guard(mutex);
    channels_[ch].xy.Reset();
}

void CLensService::ResetMeasured(std::size_t ch) {
    PELLUM_CHECK(ASSERT, ch < std::size(channels_));
    const CScopedLock guard(mutex);
    channels_[ch].xy.Reset();
    channels_[ch].aps.Reset();
}

void CLensService::SetOisNeutralPosition(float x, float y) {
    const CScopedLock guard(mutex);
    oisNeutral_[0] = x;
    oisNeutral_[1] = y;
}

void CLensService::GetOisNeutralPosition(float* x, float* y) const {
    const CScopedLock guard(mutex);
    *x = oisNeutral_[0];
    *y = oisNeutral_[1];
}

// --- settings ------------------------------------------------------------------------------------

void CLensService::SetLogicalOLPosFromDAC(std::size_t ch, std::uint16_t position) {
    const CScopedLock guard(mutex);
    if (ch < ISP_CAMERA_CHANNEL_TOT) channels_[ch].logicalOLPos = position;
}

std::uint16_t CLensService::GetLogicalOLPosFromDAC(std::size_t ch) const {
    PELLUM_CHECK(ASSERT, ch < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex);
    return channels_[ch].logicalOLPos;
}

void CLensService::SetApsRunMode(std::size_t ch, eLCAbsolutePositionSystemMode mode) {
    const CScopedLock guard(mutex);
    if (ch >= ISP_CAMERA_CHANNEL_TOT) return;
    channels_[ch].apsRunMode = mode;
    // The lens may move, and no sample would tell of it.
    if (mode == LC_APS_MODE_OFF || mode == LC_APS_MODE_IDLE) channels_[ch].aps.Reset();
}

eLCAbsolutePositionSystemMode CLensService::GetApsRunMode(std::size_t ch) const {
    PELLUM_CHECK(ASSERT, ch < ISP_CAMERA_CHANNEL_TOT);
    const CScopedLock guard(mutex);
    return channels_[ch].apsRunMode;
}

std::uint32_t CLensService::GetApsType(std::size_t ch) const {
    constexpr std::uint8_t type_of_mode[LC_APS_MODE_TOT] = {0, 2, 1, 2, 1, 0, 2, 2, 0, 1};
    const eLCAbsolutePositionSystemMode mode = GetApsRunMode(ch);
    return mode < LC_APS_MODE_TOT ? type_of_mode[mode] : 0;
}
