#pragma once
// A history of records with rising time stamps. Records are numbered from 0 on; the newest
// maxData - limitData - 1 can be read. The slots beyond those are a margin, so that one writer
// needs no lock against readers: it may add limitData records while a reader looks at the oldest.

#include "camera/common/HeapArray.h"

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <optional>

struct HistorySize {
    std::uint32_t maxData, limitData;

    constexpr HistorySize(std::uint32_t records, std::uint32_t margin)
        : maxData(records), limitData(margin) {}
    /// 0 stands for the usual value.
    constexpr HistorySize(std::uint32_t records, std::uint32_t margin, HistorySize usual)
        : HistorySize(records != 0 ? records : usual.maxData,
                      margin != 0 ? margin : usual.limitData) {}
};

/// The records around a time. A prediction has the newest record as `lower`, and 0 as `upper`.
struct HistoryBracket {
    std::uint64_t lower, upper;
    bool predicted;
};

/// What a search does with a time that is later than the newest record.
enum class Prediction { never, from_two_records, from_one_record };

/// Hands a search's result to a service's caller: 0, or -1 with the outputs as they were.
inline int report_bracket(const std::optional<HistoryBracket>& found, std::uint64_t& lower,
                          std::uint64_t& upper, bool& predicted) {
    if (!found) return -1;
    lower = found->lower;
    upper = found->upper;
    predicted = found->predicted;
    return 0;
}

template <typename Record, std::uint64_t Record::*time>
class CServiceFifo {
  public:
    /// The readable numbers at one moment: first <= n < end.
    struct Window {
        std::uint64_t first, end;
        bool Empty() const { return first == end; }
        bool Holds(std::uint64_t index) const { return first <= index && index < end; }
    };

    /// `check` is what the firmware stops with when there is no room.
    explicit CServiceFifo(HistorySize size, const char* check = "NULL != pNode")
        : pNode(size.maxData, check), capacity_(size.maxData),
          readLimit(size.maxData - size.limitData - 1) {
        const auto [maxData, limitData] = size;
        PELLUM_CHECK(ASSERT, 0 < maxData);
        PELLUM_CHECK(ASSERT, 0 < limitData);
        PELLUM_CHECK(ASSERT, maxData > limitData + 1 + 10);
    }

    void Reset() { writeIdx.store(0, std::memory_order_release); }

    void Add(const Record& record) {
        const std::uint64_t index = writeIdx.load(std::memory_order_relaxed);
        pNode[index % capacity_] = record;
        writeIdx.store(index + 1, std::memory_order_release);
    }

    /// False, and nothing is stored, unless the record is later than the newest.
    bool AddIfLater(const Record& record) {
        const Record* const newest = Newest();
        if (newest != nullptr && record.*time <= newest->*time) return false;
        Add(record);
        return true;
    }

    Window Readable() const {
        const std::uint64_t end = writeIdx.load(std::memory_order_acquire);
        return {end - std::min<std::uint64_t>(end, readLimit), end};
    }
    const Record& operator[](std::uint64_t index) const { return pNode[index % capacity_]; }
    /// Null outside the window.
    const Record* At(std::uint64_t index) const {
        return Readable().Holds(index) ? &(*this)[index] : nullptr;
    }
    const Record* Newest() const {
        const Window window = Readable();
        return window.Empty() ? nullptr : &(*this)[window.end - 1];
    }
    /// For a reader without a lock, after it has read a record: the writer hasn't reached its slot.
    bool Intact(std::uint64_t index) const {
        std::atomic_thread_fence(std::memory_order_acquire);
        return writeIdx.load(std::memory_order_relaxed) - index < capacity_;
    }

    /// Time 0 stands for the newest record. The search fails when it meets one that isn't usable.
    template <typename Usable>
    std::optional<HistoryBracket> Find(std::uint64_t ts, Prediction prediction,
                                       Usable usable) const {
        const Window window = Readable();
        if (window.Empty()) return std::nullopt;
        const auto exactly = [](std::uint64_t index) {
            return HistoryBracket{index, index, false};
        };
        std::uint64_t low = window.first, high = window.end - 1;
        const Record &oldest = (*this)[low], &newest = (*this)[high];

        if (ts == 0) return usable(newest) ? std::optional(exactly(high)) : std::nullopt;
        if (usable(oldest) && oldest.*time == ts) return exactly(low);
        if (low == high && prediction != Prediction::from_one_record) return std::nullopt;
        if (!usable(newest)) return std::nullopt;
        if (newest.*time == ts) return exactly(high);
        if (!usable(oldest) || oldest.*time > ts) return std::nullopt;
        if (newest.*time < ts) {
            if (prediction == Prediction::never) return std::nullopt;
            return HistoryBracket{high, 0, true};
        }
        while (high - low > 1) {
            const std::uint64_t middle = low + (high - low) / 2;
            const Record& record = (*this)[middle];
            if (!usable(record)) return std::nullopt;
            if (record.*time == ts) return exactly(middle);
            (record.*time < ts ? low : high) = middle;
        }
        return HistoryBracket{low, high, false};
    }
    std::optional<HistoryBracket> Find(std::uint64_t ts, Prediction prediction) const {
        return Find(ts, prediction, [](const Record&) { return true; });
    }

  private:
    HeapArray<Record> pNode;
    std::atomic<std::uint64_t> writeIdx = 0;
    const std::uint32_t capacity_;
    const std::uint32_t readLimit;
};
