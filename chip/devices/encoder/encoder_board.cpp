/*
 * Puts the encoder's registers, its wrapper and a small spare memory into the coprocessor's
 * address space. Both sections pass accesses on to the same hardware and add their own start, so
 * registers keep one numbering on either side of the wrapper.
 */
#include "chip/devices/encoder/encoder_board.h"

#include "encoder/board.h"

namespace chip {
namespace {

constexpr ScratchWrapper::Settings encoder_wrapper = {
    .wrapper = encoder_board::wrapper,
    .core = encoder_board::core,
    .scratch_registers = encoder_board::scratch_registers,
    .console_uart = encoder_board::console_uart,
    .host_sets = encoder_board::doorbell::host_sets,
    .firmware_clears = encoder_board::doorbell::firmware_clears,
    .firmware_sets = encoder_board::doorbell::firmware_sets,
    .host_clears = encoder_board::doorbell::host_clears,
    .doorbell_line = encoder_board::source::all_doorbells,
    .ticks_a_microsecond = 24};

constexpr std::uint64_t resets_size = 8, first_stage = 0x1060000, spare_doorbells_size = 0x20;

} // namespace

// The wrapper has to be declared before the hardware, whose fabric already asks it for interrupt
// lines during construction.
EncoderBoard::EncoderBoard(Coprocessor& coprocessor)
    : wrapper_(coprocessor, encoder_wrapper),
      hardware_(coprocessor,
                [this](std::uint32_t source) -> Line& { return wrapper_.line(source); }),
      resets_(hardware_, encoder_reg::reset::control), stages_(hardware_, first_stage),
      doorbells_without_host_("doorbells without a host", spare_doorbells_size) {
    using encoder_board::window;
    coprocessor.attach(window, spare_doorbells_size, doorbells_without_host_);
    coprocessor.attach(window + resets_.first, resets_size, resets_);
    // Offset 0 here reaches the hardware as 0x1060000, and the length is 0x1400000 - 0x1060000 =
    // 0x3A0000.
    coprocessor.attach(window + stages_.first, video::Fabric::end - stages_.first, stages_);
}

void EncoderBoard::reset() {
    hardware_.reset();
    wrapper_.reset();
}

} // namespace chip
