#pragma once

#include "encoder/control/CMIRELFilterBase.h"
#include "encoder/control/stage_records.h"
#include "encoder/control/stitching.h"

#include <cstdint>
#include <span>

/// The interrupts of the three stages: turns their ends into signals, and collects what the
/// transcode units report while they run.
class CMIRELPipeISRManager : public CMIRELFilterBase {
  public:
    /// Where several are pending, the first is served first.
    enum class Signal {
        pipeDone,
        transcodeDone,
        transcodeError,
        hevcPipeDone,
        hevcTranscodeDone,
        lrmeDone
    };
    static constexpr std::size_t signalCount = 6;

    CMIRELPipeISRManager(const char* name, CObject* parent, int priority,
                         std::span<const SEMA, signalCount> signals, _sStitchingFlagsType& flags);
    ~CMIRELPipeISRManager() override;

    /// After a transcode run's end: what it has reported. Valid until the next call.
    sCMirelTranscodeDoneInternal TakeResults(std::uint32_t codec);

  private:
    static constexpr std::uint32_t kMaxSlices = 256, kMaxSizes = 2048;
    static constexpr std::size_t kSources = 12;

    /// What doesn't fit is left out.
    template <std::uint32_t capacity>
    struct Reports {
        std::uint32_t count = 0;
        std::uint32_t words[capacity];

        void Append(std::uint32_t countRegister, std::uint32_t firstRegister,
                    std::uint32_t registers);
        std::span<const std::uint32_t> All() const { return {words, count}; }
    };

    struct Handler;
    static const Handler handlers[kSources];

    void Raise(Signal signal) const;
    void StageDone(Signal signal, std::uint32_t bit) const;
    void TranscodeHandler();
    void HevcTranscodeHandler(std::uint32_t half);
    void PiodmaHandler() const;
    std::span<std::uint32_t> GetSlicePos();
    std::span<std::uint32_t> GetSizeQueue();

    const std::span<const SEMA, signalCount> signals;
    _sStitchingFlagsType& flags;
    std::uint32_t handles[kSources] = {};

    /// By transcode unit. Interrupts write them while a run lasts.
    Reports<kMaxSlices> slicePos[2];
    Reports<kMaxSizes> sizeQueue[2];
    bool failed = false; ///< the handler clears the unit's own error bit

    std::uint32_t positions[2 * kMaxSlices];
    std::uint32_t sizes[2 * kMaxSizes];
};
