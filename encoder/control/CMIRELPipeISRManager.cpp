/*
 * Serves the encoder's interrupts and gathers what a transcode run reports. A stage's end is
 * passed on as a semaphore, while slice positions, sizes and errors pile up in members until
 * TakeResults merges the two units' shares and empties the collections for the next run. DMA
 * results, HEVC size reports and the HEVC transcode end also set flags shared with the stitching.
 * TakeResults has to come after the run's end, because the handlers append to the same collections
 * while it lasts.
 */
#include "encoder/control/CMIRELPipeISRManager.h"

#include "encoder/print.h"
#include "encoder/registers.h"
#include "encoder/window.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/port/port.h"

#include <algorithm>
#include <utility>

namespace reg = encoder_reg;

// Ties an interrupt source to its function. A plain function pointer is enough, as the lambdas
// capture nothing and get the manager as argument.
struct CMIRELPipeISRManager::Handler {
    std::uint32_t source;
    void (*serve)(CMIRELPipeISRManager& it);
};

// The constructor registers each source listed here. Those with nothing to do have an empty
// function, so that the lookup by source still finds an entry.
constexpr CMIRELPipeISRManager::Handler CMIRELPipeISRManager::handlers[] = {
    {reg::source::lrmeDone,
     [](auto& it) { it.StageDone(Signal::lrmeDone, reg::common::done::lrme); }},
    {reg::source::avcPipeDone,
     [](auto& it) { it.StageDone(Signal::pipeDone, reg::common::done::avcPipe); }},
    {reg::source::avcTranscodeDone,
     [](auto& it) { it.StageDone(Signal::transcodeDone, reg::common::done::avcTranscode); }},
    {reg::source::hevcPipeDone,
     [](auto& it) { it.StageDone(Signal::hevcPipeDone, reg::common::done::hevcPipe); }},
    {reg::source::hevcTranscodeDone,
     [](auto& it) {
         // Set before the signal, so that whoever is woken by it finds the flag in place.
         it.flags.bTranscodeDone = true;
         it.StageDone(Signal::hevcTranscodeDone, reg::common::done::hevcTranscode);
     }},
    {reg::source::avcTranscode, [](auto& it) { it.TranscodeHandler(); }},
    {reg::source::hevcTranscode[0], [](auto& it) { it.HevcTranscodeHandler(0); }},
    {reg::source::hevcTranscode[1], [](auto& it) { it.HevcTranscodeHandler(1); }},
    {reg::source::hevcTranscodeThreshold[0], [](auto&) {}},
    {reg::source::hevcTranscodeThreshold[1], [](auto&) {}},
    {reg::source::decompressionError, [](auto&) {}},
    {reg::source::piodma, [](auto& it) { it.PiodmaHandler(); }},
};

CMIRELPipeISRManager::CMIRELPipeISRManager(const char* name, CObject* parent, int priority,
                                           std::span<const SEMA, signalCount> stageSignals,
                                           _sStitchingFlagsType& stitchingFlags)
    : CMIRELFilterBase(name, parent, priority, 0, 1), signals(stageSignals), flags(stitchingFlags) {
    Spawn(4096, 0, nullptr, false);
    const CISRManager::CallbackWithSource serve = [](void* it, unsigned source) {
        // Needs no test for a missing entry: the callback is registered only for sources from this
        // table.
        std::ranges::find(handlers, source, &Handler::source)
            ->serve(*static_cast<CMIRELPipeISRManager*>(it));
        return 1;
    };
    CISRManager& interrupts = *CISRManager::Instance();
    for (std::size_t i = 0; i < kSources; ++i) {
        // The source stays masked until its callback is registered and the handle is stored.
        interrupts.Mask(handlers[i].source);
        handles[i] = interrupts.Register(handlers[i].source, serve, this);
        interrupts.Unmask(handlers[i].source);
    }
    encoderDebug("--- CMIRELPipeISRManager is created\n");
}

CMIRELPipeISRManager::~CMIRELPipeISRManager() {
    for (std::size_t i = 0; i < kSources; ++i) {
        CISRManager::Instance()->Mask(handlers[i].source);
        CISRManager::Instance()->Unregister(handles[i]);
    }
    encoderDebug("--- CMIRELPipeISRManager is destroyed\n");
}

// --- in interrupts ---

void CMIRELPipeISRManager::Raise(Signal signal) const {
    pellum::port::signal(signals[static_cast<std::size_t>(signal)]);
}

// Writes only the stage's own bit to the status register, so the end of another stage that is
// pending there isn't acknowledged along with it.
void CMIRELPipeISRManager::StageDone(Signal signal, std::uint32_t bit) const {
    Raise(signal);
    hw::write(reg::common::interruptStatus, bit);
}

template <std::uint32_t capacity>
void CMIRELPipeISRManager::Reports<capacity>::Append(std::uint32_t countRegister,
                                                     std::uint32_t firstRegister,
                                                     std::uint32_t registers) {
    // Takes the least of what the unit reports, what its registers hold and what room is left.
    // With 250 of 256 words in use, a report of 10 adds at most 6. As count never passes capacity,
    // the subtraction can't wrap.
    const std::uint32_t added = std::min({hw::read(countRegister), registers, capacity - count});
    hw::readWords(firstRegister, {words + count, added});
    count += added;
}

void CMIRELPipeISRManager::TranscodeHandler() {
    namespace unit = reg::avc_transcode;
    const std::uint32_t status = hw::read(unit::status);
    if (status & reg::transcode::error) {
        failed = true;
        Raise(Signal::transcodeError);
    }
    if (status & reg::transcode::positionsReady)
        slicePos[0].Append(unit::positionCount, unit::positions.first, unit::positions.count);
    // Only what has been seen: a report that came meanwhile must not be lost.
    hw::write(unit::status, status & (reg::transcode::error | reg::transcode::positionsReady));
}

void CMIRELPipeISRManager::HevcTranscodeHandler(std::uint32_t half) {
    namespace unit = reg::hevc_transcode;
    const std::uint32_t base = unit::units[half];
    const std::uint32_t status = hw::read(base + unit::status);
    if (status & reg::transcode::error) {
        failed = true;
        Raise(Signal::transcodeError);
        hw::write(base + unit::status, reg::transcode::error);
    }
    if (status & reg::transcode::positionsReady) {
        slicePos[half].Append(base + unit::positionCount, unit::units[0] + unit::positions.first,
                              unit::positions.count);
        hw::write(base + unit::status, reg::transcode::positionsReady);
    }
    if (status & reg::transcode::sizesReady) {
        sizeQueue[half].Append(base + unit::sizeCount, base + unit::sizes.first, unit::sizes.count);
        flags.bHalfSizes[half] = true;
        hw::write(base + unit::status, reg::transcode::sizesReady);
    }
}

void CMIRELPipeISRManager::PiodmaHandler() const {
    // Error and end are tested separately because one status may show both; each is acknowledged
    // by its own write.
    const std::uint32_t status = hw::read(reg::piodma::interruptStatus);
    if (status & reg::piodma::errors) {
        flags.bDmaError = true;
        hw::write(reg::piodma::interruptStatus, reg::piodma::errors);
    }
    if (status & reg::piodma::done) {
        flags.bDmaDone = true;
        hw::write(reg::piodma::interruptStatus, reg::piodma::done);
    }
}

// --- for the flow controller ---

sCMirelTranscodeDoneInternal CMIRELPipeISRManager::TakeResults(std::uint32_t codec) {
    // The merged copies must be made before the counts are cleared below. The spans point into
    // positions and sizes, which the next call overwrites. Reading failed also resets it, so an
    // error is reported for one run only.
    const sCMirelTranscodeDoneInternal results = {codec, GetSlicePos(), GetSizeQueue(),
                                                  std::exchange(failed, false)};
    slicePos[0].count = slicePos[1].count = 0;
    sizeQueue[0].count = sizeQueue[1].count = 0;
    if (!encoderDebugPrints) return results;
    for (std::uint32_t i = 0; i < results.slicePositions.size(); ++i)
        encoderDebug("slice %d pos 0x%08x\n", i, positions[i]);
    encoderDebug("sizeCnt = %d\n", static_cast<int>(results.sizes.size()));
    for (std::uint32_t i = 0; i < results.sizes.size(); ++i)
        encoderDebug("size %d queue 0x%08x\n", i, sizes[i]);
    return results;
}

std::span<std::uint32_t> CMIRELPipeISRManager::GetSlicePos() {
    // Both halves must be in ascending order for the merge: {0, 64} and {32} become {0, 32, 64}.
    // An AVC run fills only the first half, which is then simply copied. The end that merge
    // returns sets the length.
    return {positions, std::ranges::merge(slicePos[0].All(), slicePos[1].All(), positions).out};
}

/// The units take rows in turn.
std::span<std::uint32_t> CMIRELPipeISRManager::GetSizeQueue() {
    const std::span all(sizes, sizeQueue[0].count + sizeQueue[1].count);
    // With nothing from the second unit, the first one's sizes are already in row order. Taking
    // turns would put a 0 in every odd row and push out half of the sizes.
    if (sizeQueue[1].count == 0) {
        std::ranges::copy(sizeQueue[0].All(), sizes);
        return all;
    }
    for (std::uint32_t row = 0; row < all.size(); ++row) {
        const auto& half = sizeQueue[row % 2];
        // Even rows come from the first unit, odd ones from the second: with 3 and 2 sizes, row 3
        // is the second unit's word 1 and row 4 the first unit's word 2. A row for which its unit
        // has no word gets 0.
        sizes[row] = row / 2 < half.count ? half.words[row / 2] : 0;
    }
    return all;
}
