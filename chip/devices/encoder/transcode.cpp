/*
 * Runs a transcode behind the pipe. start() binds the context's handover and each step() writes
 * the next rows once the pipe is past them, then schedules another through resume(). A null
 * handover_ means idle: resume() does nothing then, while start() ignores calls during a run. The
 * last row or a fault leads to conclude(), and the done bit waits until no report is open.
 */
#include "chip/devices/encoder/transcode.h"

#include <algorithm>
#include <utility>

namespace chip::video {

void Transcode::start(unsigned context) {
    if (handover_) return;
    context_ = context;
    handover_ = &fabric_.handovers[context];
    fault_ = {};
    // The exchange closes the handover as it checks it, so one opening serves one start.
    fault_.require(std::exchange(handover_->is_open, false), reg::common::pipeStart,
                   reg::transcode::badSymbols);
    entropy_.emplace(fabric_, kind_.entropy);
    rows_done_ = 0;
    width_ = begin();
    resume();
}

void Transcode::reset() {
    handover_ = nullptr;
    sleep();
}

void Transcode::resume() {
    if (handover_) step_after(ticks_per_macroblock * width_ * kind_.rows_at_once / 2);
}

void Transcode::step() {
    fault_.take(handover_->fault);
    if (has_report() || (!handover_->is_known && !handover_->fault && !fault_)) return;
    fault_.require(handover_->hevc == kind_.hevc, reg::common::control);

    const std::uint32_t row = handover_->first_row + rows_done_;
    if (!fault_ && row < handover_->end_row) {
        const std::uint32_t count = std::min(kind_.rows_at_once, handover_->end_row - row);
        // Nothing is scheduled here, so only a later resume() continues the run.
        if (handover_->next_row < row + count) return;
        write_rows(row, count);
        rows_done_ += count;
        return resume();
    }

    // An open report ends this step, and a later one comes through here again. The exchange leaves
    // no search fault to be taken twice.
    fault_.take(std::exchange(fabric_.search_faults[context_], {}));
    conclude();
    if (has_report()) return;
    handover_ = nullptr;
    fabric_[reg::common::interruptStatus] |= kind_.done;
}

Symbols Transcode::read_symbols(std::uint32_t row, SliceKind kind) {
    const Symbols symbols = entropy_->get<Symbols>(row, fault_);
    const auto fits = [kind](const Prediction& unit) {
        return unit.is_intra() || (unit.mode <= Prediction::inter && kind != SliceKind::i);
    };
    fault_.require(std::ranges::all_of(symbols.units, fits), kind_.entropy.first,
                   reg::transcode::badSymbols);
    return symbols;
}

void Transcode::raise(std::uint32_t status, std::uint32_t control, std::uint32_t report) {
    // The error bit passes even if the control word masks it.
    fabric_[status] |= report & (fabric_[control] | reg::transcode::error);
}

} // namespace chip::video
