#include "camera/filters/DCN/faces/FrameLog.h"

#include "camera/common/SysUtil.h"
#include "camera/records/metadata.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <span>
#include <utility>

FrameLog::FrameLog() : entries_(pellum::make_array<Entry>("entries_", capacity)) {}

FrameLog::Entry& FrameLog::Open(std::uint32_t frame, const sMetaData& meta,
                                std::uint32_t contexts) {
    constexpr std::uint8_t first_bracketed = 11, last_bracketed = 12;
    count_ = std::min(count_ + 1, capacity);
    Entry& it = entries_[count_ - 1] = {};
    it.frame = frame;
    it.contexts = contexts;
    it.bracket = meta.ae.bracketMode;
    it.projectorMode = static_cast<std::uint8_t>(meta.projector.evaluation);
    it.bracketIndex = meta.ae.bracketIndex;
    it.timestamp = meta.timestamp;
    it.arrival = IspTimeCodeGet();
    if (it.bracket == first_bracketed || it.bracket == last_bracketed) it.flags |= bracketed;
    return it;
}

int FrameLog::Show(bool withPacing) const {
    CLogger::Print("FD frameLogs %d\n", static_cast<int>(count_));
    if (count_ == 0) {
        CLogger::Print("FD invalid frameLog count");
        return -1;
    }
    bool isThere[capacity] = {};
    const auto ms = [](std::uint64_t codes) { return double(codes) / ISP_TIME_CODES_PER_MS; };
    const std::span entries(entries_.get(), count_);
    for (const Entry& it : entries) {
        CLogger::Print("Fr %d %s BK [%3d %3d:%3d] %s Face %d InvalInput %d noCxt %d Q %d "
                       "%.1fms,%.1fms\n",
                       it.frame, it.flags & infrared ? "I" : "D", it.bracket, it.projectorMode,
                       it.bracketIndex, it.flags & done ? "Done" : "Skip", it.flags & faces,
                       (it.flags & invalidInput) != 0, (it.flags & noContext) != 0, it.contexts,
                       ms(it.timestamp), ms(it.arrival));
        if (withPacing) pellum::port::sleep(1);
    }
    for (const Entry& it : entries)
        if (it.frame < capacity && std::exchange(isThere[it.frame], true))
            CLogger::Print("Duplicate frame %d\n", it.frame);
    for (std::size_t frame = 0; frame < count_; ++frame)
        if (!isThere[frame]) CLogger::Print("Missing frame %d\n", static_cast<int>(frame));
    return 0;
}

void LogFDFrameProfile(const FrameLog::Entry& frame, const FDStatistics& it, int level) {
    const auto us = [](std::uint64_t codes) {
        return static_cast<std::uint32_t>(codes * 1000 / ISP_TIME_CODES_PER_MS);
    };
    const auto mean = [&](std::uint64_t sum) {
        return it.completions == 0 ? 0 : us(sum / it.completions);
    };
    PELLUM_MESSAGE(level, "<<<<<<<<<<<<<<< FRAME-%d INFO >>>>>>>>>>>>>>>", frame.frame);
    PELLUM_MESSAGE(level, "     total   : %d us", us(frame.release - frame.arrival));
    PELLUM_MESSAGE(level, "     network : %d us", us(frame.networkDone - frame.submission));
    PELLUM_MESSAGE(level, "     pp      : %d us", us(frame.judgementEnd - frame.judgementStart));
    PELLUM_MESSAGE(level, "<<<<<<<<<<<<<<< STATS    INFO >>>>>>>>>>>>>>>");
    PELLUM_MESSAGE(level, "     frame received %d / detected %d / dropped %d", it.frames,
                   it.completions, it.frames - it.completions);
    PELLUM_MESSAGE(level, "     average Net time %.3u us", mean(it.networkSum));
    PELLUM_MESSAGE(level, "     average PP+Meta  time %.3u us", mean(it.latencySum));
    PELLUM_MESSAGE(level, "     average Post-processing  time %.3u us", mean(it.postProcessingSum));
}
