#pragma once
// The audio hardware, for its drivers and its models.

#include <cstdint>

namespace audio_registers {

struct Window {
    std::uint64_t base, size;
};
inline constexpr Window clock_generator{0x23d200000, 0xf0024}, mini_clocks{0x23d240000, 0x354};
inline constexpr Window configuration{0x24a800000, 0x4000};
inline constexpr Window pdm_controller{0x24aa1c000, 0x114};
inline constexpr Window mca{0x24a870000, 0x708};
inline constexpr Window dsp{0x24b000000, 0x1000000}, dsp_globals{0x24bf00000, 0x400};
inline constexpr Window dsp_misc{0x24c000000, 0x384};
inline constexpr std::uint32_t decimators = 4, dsp_mcas = 6;
constexpr Window decimator_window(std::uint64_t n) { return {0x24a860000 + n * 0x4000, 0x1400}; }
/// These overlap their neighbours.
constexpr Window dsp_mca(std::uint64_t n) { return {0x24c100000 + n * 0x800, 0x2f08}; }
constexpr Window dsp_dma(std::uint64_t n) { return {0x24ab00000 + n * 0x4000, 0x34000}; }

} // namespace audio_registers

// Keys of the always-on power manager, and of the audio one.
inline constexpr std::uint32_t ZEPH_PMGR_DEVICE_PDMC_LPD = 29, ZEPH_PMGR_DEVICE_PDM_REF0 = 80;
inline constexpr std::uint32_t AUD_PMGR_DEVICE_DUNVO = 3, AUD_PMGR_DEVICE_AUDIO_SHIM = 6,
                               AUD_PMGR_DEVICE_DUNVO_ZEPH_CLK = 7;

namespace audio_registers {

/// In the clock generator.
namespace clocks {
inline constexpr std::uint32_t enable = 1u << 31, busy = 1 << 30, no_gate = 1 << 12;
inline constexpr std::uint32_t select_shift = 24, select = 0xf << select_shift;

inline constexpr std::uint32_t dsp = 0x40004, sense = 0x4002c, controller = 0x4032c;
constexpr std::uint32_t reference(std::uint32_t n) { return 0x40024 + 4 * n; }
inline constexpr std::uint32_t reference_settings = 0x101000;
inline constexpr std::uint32_t reference_hertz = 24'000'000;

// Each of the two PDM clocks divides twice its input.
constexpr std::uint32_t divider(std::uint32_t pdm) { return 0x40310 + 12 * pdm; }
inline constexpr std::uint32_t divider_enable = 1 << 19, divider_busy = 1 << 18, divisor = 0x3ff;
constexpr std::uint32_t input(std::uint32_t pdm) { return 0x40314 + 12 * pdm; }
inline constexpr std::uint32_t kXIOFinalClk = 0, kRefFinalClk = 1;

/// The gates towards the pins, in the order in which they are switched. They select a divider.
struct FinalClock {
    std::uint32_t bit, offset;
};
inline constexpr FinalClock finals[] = {
    {3, 0x40344}, {0, 0x40330}, {1, 0x4034c}, {2, 0x40350}, {4, 0x40338}};
inline constexpr std::uint32_t microphones = 0x40330;
inline constexpr std::uint32_t kPDM0DIVN = 0, kPDM1DIVN = 2;
} // namespace clocks

/// In the configuration block.
inline constexpr std::uint32_t pdm_clock = 0x300, pdm_clock_enable = 1, pdm_clock_busy = 2;
inline constexpr std::uint32_t pdm_routing = 0x304;

namespace pdmc {
inline constexpr std::uint32_t capabilities = 0x04, fifo_size_shift = 16, fifo_size = 0x3ff;
/// Four less the bytes of a sample.
inline constexpr std::uint32_t packing = 0x08, packing_shift = 11;
inline constexpr std::uint32_t fifo_mode = 0x0c;
inline constexpr std::uint32_t control = 0x10, command = 3, run = 1, halt = 2, decimators_shift = 4;
inline constexpr std::uint32_t channels = 0x14, channels_shift = 16;
inline constexpr std::uint32_t status = 0x18, running = 1 << 28;
inline constexpr std::uint32_t interrupts = 0x20;
inline constexpr std::uint32_t reset = 0x24; ///< bit 0, until it is done
inline constexpr std::uint32_t request_mode = 0x80, watermarks = 0x84;
inline constexpr std::uint32_t clock_request = 0x110, clock_request_busy = 2;
} // namespace pdmc

namespace decimator {
inline constexpr std::uint32_t stages = 0x00; ///< a setting of 7 bits in each of three bytes
inline constexpr std::uint32_t reset = 0x04, options = 0x08;
inline constexpr std::uint32_t status = 0x0c;
constexpr std::uint32_t overflow(unsigned stage) { return 1 << 2 * stage; }
constexpr std::uint32_t underflow(unsigned stage) { return 2 << 2 * stage; }
constexpr std::uint32_t saturation(unsigned stage) { return 0x40 << stage; }
inline constexpr std::uint32_t enables = 0x10, all_stages = 0x1111;
/// The whole ratio less 1 in ten bits, and above it the three factors in six each.
inline constexpr std::uint32_t ratios = 0x14;
constexpr unsigned factor_shift(unsigned stage) { return 10 + 6 * stage; }
inline constexpr std::uint32_t coefficients = 0x800;
/// Placeholder: the first stage's setting is the order of a comb filter, those of the others are
/// their numbers of taps. The taps follow each other, a signed word each, in which this is 1.
inline constexpr std::int32_t unity = 1 << 29;
} // namespace decimator

/// In the DSP's window.
namespace dunvo {
inline constexpr std::uint32_t cores = 2, core_size = 0x100000;
inline constexpr std::uint32_t version = 0, core_count = 8; ///< of the globals
inline constexpr std::uint32_t run = 0x80000;               ///< placeholder: 1 starts the program
constexpr std::uint32_t route(std::uint32_t index) { return 0xf01000 + 8 * index; }
inline constexpr std::uint32_t microphone_route = 0x58, routed = 1u << 31;
constexpr std::uint32_t fifo_tail(std::uint32_t fifo) { return 0xf01260 + 8 * fifo; }
constexpr std::uint32_t fifo_request(std::uint32_t fifo) { return 0xf00a60 + 8 * fifo; }
} // namespace dunvo

/// In the DSP's wrapper.
namespace misc {
inline constexpr std::uint32_t control = 0x04, second = 0x2c, interrupt_enable = 0xf4;
inline constexpr std::uint32_t receivers = 0xf4, generators = 0x100, channel_map = 0x110;
inline constexpr std::uint32_t multiplexers = 0x120, multiplexer_count = 69,
                               multiplexer_idle = 0x20;
inline constexpr std::uint32_t timing = 0x37c, delays = 0x380;
constexpr std::uint32_t fifo_status(std::uint32_t n) { return 0x238 + 4 * n; }
constexpr std::uint32_t fifo_interrupts(std::uint32_t n) { return 0x26c + 4 * n; }
/// The channels less 1 in six bits, and above them the enable.
constexpr std::uint32_t fifo_control(std::uint32_t n) { return 0x348 + 4 * n; }
inline constexpr std::uint32_t fifo_interrupt_line = 0x10035;
inline constexpr std::uint32_t fifo_channels = 0x3f, fifo_enable = 0x40;
} // namespace misc

/// At the start of a DMA window. The places of status and data are placeholders.
namespace dma_fifo {
inline constexpr std::uint32_t setup = 0, command = 4, status = 8, data = 12;
/// Where the fields lie in the two makes of the block.
struct Layout {
    unsigned index_shift, level_shift;
    std::uint32_t flush;
};
inline constexpr Layout layouts[] = {{8, 16, 2}, {0, 0, 1}};
} // namespace dma_fifo

} // namespace audio_registers
