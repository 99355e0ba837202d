/*
 * Takes one run at a time from start to its interrupt. A run needs an open handover, an input
 * stage that has been started, and the right program in each gated sub-processor, so every event
 * that may complete these conditions ends in begin_if_ready. From then on step codes a row at each
 * interval until the last row or a fault. start sets the input back to waiting, so it has to
 * precede the signal that starts the input.
 */
#include "chip/devices/encoder/pipe.h"

namespace chip::video {

void Pipe::start(unsigned context) {
    if (handover_) return;
    handover_ = &fabric_.handovers[context];
    *handover_ = {.is_open = true};
    input_ = Input::waiting;
}

void Pipe::reset() {
    sleep();
    run_.reset();
    if (handover_) {
        // The aborted run leaves a fault in its handover, which outlives the pointer to it, so
        // that whoever on_progress_ wakes can see why no more rows come.
        handover_->fault.require(false, reg::reset::control, reg::transcode::badSymbols);
        handover_ = nullptr;
        on_progress_();
    }
    header_fifo_.clear();
    for (const reg::mcpu::Unit& unit : reg::mcpu::units)
        fabric_[unit.gate] = 0;
    fabric_[reg::dma::reconLuma + reg::dma::recon_luma::compression] = 0;
    for (std::uint32_t slot = 0; slot < reg::referenceSlots; ++slot)
        fabric_[reg::dma::referenceLuma[slot] + reg::dma::reference_luma::compression] = 0;
}

void Pipe::push_header(std::uint32_t word) {
    if (header_fifo_.size() < reg::avc::headerFifoWords) header_fifo_.push_back(word);
}

void Pipe::input_goes() {
    input_ = Input::by_firmware;
    begin_if_ready();
}

void Pipe::controlled(reg::mcpu::Id unit) {
    using namespace reg::mcpu;
    if (unit == mbInput && fabric_[units[unit].registers + control] == run)
        input_ = Input::by_program;
    begin_if_ready();
}

bool Pipe::runs_program(std::uint32_t unit, bool hevc) {
    using namespace reg::mcpu;
    const std::uint32_t label = fabric_[units[unit].instructions];
    return fabric_[units[unit].registers + control] == run &&
           (hevc ? label == programLabel(unit, 1) || label == programLabel(unit, 2)
                 : label == programLabel(unit, 0));
}

void Pipe::begin_if_ready() {
    if (!handover_ || run_ || input_ == Input::waiting) return;
    const bool hevc = reg::common::format::hevc.of(fabric_[reg::common::control]);
    for (std::uint32_t unit = 0; unit < reg::mcpu::count; ++unit) {
        // Sub-processors whose gate is not 1 have no say in whether the run begins.
        if (fabric_[reg::mcpu::units[unit].gate] != 1) continue;
        handover_->had_gates = true;
        if (!runs_program(unit, hevc)) return;
    }

    const HeldTime held(fabric_.clock());
    const bool has_blocks = input_ == Input::by_program;
    handover_->hevc = hevc;
    // The header words serve only an H.264 run that the firmware started; otherwise the null
    // pointer tells the run to use the sub-processors.
    run_ = hevc ? PipeRun::h265(fabric_, *handover_, has_blocks)
                : PipeRun::h264(fabric_, *handover_, has_blocks ? nullptr : &header_fifo_);
    // Set after the run is constructed, because the constructor fills in the handover's rows.
    handover_->is_known = true;
    step_after(ticks_per_macroblock * run_->width());
}

void Pipe::step() {
    // The reference stays usable after handover_ is cleared below.
    Handover& handover = *handover_;
    // A fault from the constructor arrives here before any row. Coding is then skipped, as the run
    // may have no coder.
    if (!handover.fault) run_->code_row();
    if (handover.fault || handover.next_row == handover.end_row) {
        run_->finish();
        run_.reset();
        handover_ = nullptr;
        fabric_[reg::common::interruptStatus] |=
            handover.hevc ? reg::common::done::hevcPipe : reg::common::done::avcPipe;
    } else {
        step_after(ticks_per_macroblock * run_->width());
    }
    on_progress_();
}

} // namespace chip::video
