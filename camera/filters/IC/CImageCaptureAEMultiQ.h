#pragma once
// What is to be written to a sensor at the edges of its next frames: a row for each edge, and in it
// a unit for each kind of thing. Only the capture filter's task uses a queue.

#include "camera/common/HeapArray.h"
#include "camera/records/exposure/result.h"

#include <optional>

struct sUpdateRow {
    struct Exposure {
        std::uint32_t exposure, sifrExposure; ///< pixel clocks
        bool splitPDOn;
    };
    struct FrameLength {
        std::uint32_t v, rd; ///< lines of the frame, and between its two read-outs
    };
    struct Gain {
        std::uint16_t gA, sifrGA;
        std::uint32_t skipRatio;
        float sifrWeight;
    };
    struct Infrared {
        std::uint32_t pattern, subMode, probeMode;
    };
    /// What the metadata is to say of the frame that is prepared at this edge.
    struct Meta {
        std::uint16_t request; ///< eAERequest: which of the next eight count
        Exposure exposure;
        FrameLength frameLength;
        Gain gain;
        std::uint16_t gDS, gD, sifrGDS, sifrGD;
        std::uint16_t inverseBinningGain;
        ProjectorMode projector;
        Infrared infrared;

        std::uint16_t hdrRatio, ev0Ratio, counter;
        std::int32_t irMarker;
        std::uint32_t biasTag, manualTag;
        std::uint64_t currentEIT;
        float gainLimit;
        bool bracketingCapture, firstBracket, lastBracket, captureRequest, sifrTurningOff;

        static Meta Of(const sAEMetaData& ae);
        /// Takes from one that it replaces what it has nothing to say about itself.
        void Inherit(const Meta& older);
        /// Writes what is requested, and what names it.
        void Impose(sAEMetaData& ae) const;
    };
    struct Bracket {
        std::uint8_t mode, index, oisType;
        bool preBracket, quadra, multiCamera;
        std::uint32_t ratio, nextRatio;
        std::int16_t capEV;
    };
    /// A whole mode, or else a pattern that the projector makes one of.
    struct Projector {
        std::optional<ProjectorMode> mode;
        std::uint32_t exposure;
        Infrared infrared;
        std::uint32_t programme = 0; ///< as in sAEMetaDataExt
        bool inBurst = false;
    };
    /// A row without one is for a falling edge, and is used once.
    struct Tag {
        bool rising, repeat;
        std::uint32_t pattern;
    };

    std::optional<std::uint16_t> hdrRatio;
    std::optional<Exposure> exposure;
    std::optional<FrameLength> frameLength;
    std::optional<Gain> gain;
    std::optional<Meta> meta;
    std::optional<Bracket> bracket;
    std::optional<std::uint16_t> focus;
    std::optional<Projector> projector;
    std::optional<Tag> tag;
    bool isValueByHand = false; ///< the next one may join it

    bool Rising() const { return tag && tag->rising; }
    bool Repeats() const { return tag && tag->repeat; }
};

class CImageCaptureAEMultiQ {
  public:
    static constexpr std::size_t depth = 64;

    std::size_t UpdateQueueSize() const { return size_; }
    std::size_t Room() const { return depth - size_; }
    /// 0 is the next to be applied.
    sUpdateRow& operator[](std::size_t position) {
        PELLUM_CHECK_TEXT(ASSERT, "0", position < size_);
        return rows_.get()[(first_ + position) % depth];
    }
    sUpdateRow* UpdatePeek() { return size_ != 0 ? &(*this)[0] : nullptr; }

    sUpdateRow& UpdatePut(const sUpdateRow& row = {}) {
        PELLUM_CHECK_TEXT(ASSERT, "unit[i] != 0", size_ < depth);
        return (*this)[size_++] = row;
    }
    /// As the next.
    void UpdatePutBack(const sUpdateRow& row) {
        PELLUM_CHECK_TEXT(ASSERT, "unit[i] != 0", size_ < depth);
        first_ = (first_ + depth - 1) % depth;
        ++size_;
        (*this)[0] = row;
    }
    sUpdateRow UpdateGet() {
        const sUpdateRow row = (*this)[0];
        first_ = (first_ + 1) % depth;
        --size_;
        return row;
    }
    sUpdateRow TakeNewest() {
        const sUpdateRow row = (*this)[size_ - 1];
        --size_;
        return row;
    }
    void UpdateFlush() { size_ = 0; }
    /// For rows that wait while others are shown, since exposure control waits for its last number.
    void CounterSet(std::uint16_t counter) {
        for (std::size_t row = 0; row < size_; ++row)
            if (auto& meta = (*this)[row].meta) meta->counter = counter;
    }

  private:
    HeapArray<sUpdateRow> rows_{depth, "pool != 0"};
    std::size_t first_ = 0, size_ = 0;
};
