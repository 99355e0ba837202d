#include "encoder/control/stitching.h"

#include "arch/processor.h"
#include "encoder/control/piodma.h"
#include "encoder/control/signals.h"
#include "encoder/registers.h"
#include "encoder/window.h"
#include "pellum/tasks/CResourcePool.h"
#include "pellum/tasks/CScopedLock.h"
#include "pellum/tasks/CTaskPool.h"

namespace {

/// Copies the pieces of one job, each as soon as its unit has written it.
class PieceCopier {
  public:
    PieceCopier(const StitchingJob& itsJob, const _sStitchingFlagsType& itsFlags)
        : job(itsJob), flags(itsFlags) {}

    bool CopyAll() {
        for (std::uint32_t piece = 0; piece < job.slices; ++piece)
            if (!Copy(piece)) return false;
        return job.slices == 0 ||
               (Await([&] { return flags.bDmaDone.load(); }) && !flags.bDmaError);
    }

  private:
    /// False after a DMA error.
    bool Await(auto condition) const {
        for (; !flags.bDmaError; arch::relax())
            if (condition()) return true;
        return false;
    }

    bool Copy(std::uint32_t piece) {
        namespace reg = encoder_reg;
        namespace units = reg::hevc_transcode;
        const std::uint32_t half = piece % 2, index = piece / 2, unit = units::units[half];
        if (index >= units::sizes.count) return false;

        // The count is cleared with the unit's report: from then on all of its sizes are there.
        const auto hasSize = [&] {
            if (index >= known[half]) known[half] = hw::read(unit + units::sizeCount);
            return index < known[half] || flags.bHalfSizes[half];
        };
        if (!Await([&] { return hasSize() || flags.bTranscodeDone; }) || !hasSize()) return false;
        const std::uint32_t size = hw::read(unit + units::sizes[index]);
        if (size > job.sourceSize[half] - taken[half] || size > job.outputSize - Copied() ||
            size >> reg::piodma::length.bits)
            return false;

        const auto isWritten = [&] {
            return flags.bTranscodeDone || hw::read(reg::dma::hevcBitstream[half] +
                                                    reg::dma::written) >= taken[half] + size;
        };
        const auto hasSlot = [&] {
            if (slots == 0) slots = reg::piodma::freeSlots.of(hw::read(reg::piodma::status));
            return slots != 0;
        };
        if (!Await(isWritten) || !Await(hasSlot)) return false;
        SetPIODMA(job.output + Copied(), job.source[half] + taken[half], size,
                  piece + 1 == job.slices);
        --slots;
        taken[half] += size;
        return true;
    }

    std::uint32_t Copied() const { return taken[0] + taken[1]; }

    const StitchingJob job;
    const _sStitchingFlagsType& flags;
    std::uint32_t known[2] = {}; ///< sizes
    std::uint32_t taken[2] = {}; ///< bytes
    std::uint32_t slots = 0;
};

void stitchingTask() {
    auto& arguments = *static_cast<StitchingArguments*>(CTaskPool::InqTaskArg());
    const auto job = [&] {
        const CScopedLock lock(arguments.lock);
        return arguments.job;
    };
    while (pellum::port::wait(arguments.start, PELLUM_FOR_EVER) == PELLUM_OK &&
           CTaskPool::Instance()->IsAlive(0)) {
        const bool cancelled = !PieceCopier(job(), arguments.flags).CopyAll();
        if (cancelled) CancelPIODMA();
        {
            const CScopedLock lock(arguments.lock);
            arguments.cancelled = cancelled;
        }
        pellum::port::signal(arguments.done);
    }
    CTaskPool::Instance()->Terminate(0);
}

} // namespace

Stitcher::Stitcher() {
    arguments.start = acquireSignal();
    arguments.done = acquireSignal();
    arguments.lock = CResourcePool::Instance()->ObjectAcquire();
    CTaskPool::Instance()->Spawn("StitchingTask", 1, 4096, stitchingTask, &arguments, false, &task);
    PELLUM_CHECK(ASSERT, arguments.lock != 0 && task != 0);
}

Stitcher::~Stitcher() {
    endTask(task, arguments.start);
    returnSignal(arguments.start);
    returnSignal(arguments.done);
    CResourcePool::Instance()->ObjectReturn(arguments.lock);
}
