/*
 * Turns register accesses into work for the encoder's stages. A plain write is stored in the
 * fabric first and acted on afterwards, so a stage that it starts finds the new value there.
 * Status registers go another way: ones written to them clear bits, after which the transcodes get
 * a chance to go on. Whoever changes a status or an enable here also has the fabric bring the
 * interrupt lines up to date.
 */
#include "chip/devices/encoder/encoder_hardware.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>

namespace chip {

namespace reg = encoder_reg;

EncoderHardware::EncoderHardware(Coprocessor& coprocessor, const video::Fabric::Lines& lines)
    : fabric_(coprocessor, lines) {
    reset();
}

void EncoderHardware::reset() {
    // The order matters: whatever the stages' resets leave in registers is wiped next, and the
    // version and the scaling lists can only be filled in after that.
    reset_blocks(reg::reset::chip);
    fabric_.clear_all();
    fabric_[reg::common::version] = reg::common::versionValue;
    constexpr std::uint32_t flat = 0x10000010;
    for (const reg::Array& lists : {reg::avc::lumaScaling, reg::avc::chromaScaling,
                                    reg::hevc::scaling4x4, reg::hevc::scaling8x8})
        for (std::uint32_t address = lists.first; address < lists[lists.count]; address += 4)
            fabric_[address] = flat;
    fabric_.update_lines();
}

std::uint32_t EncoderHardware::checked(std::uint64_t offset, unsigned bytes) {
    if (bytes != 4 || offset % 4 != 0) refuse("encoder", offset, "registers are whole words");
    if (offset < video::Fabric::first || offset >= video::Fabric::end)
        refuse("encoder", offset, "there is no register");
    return static_cast<std::uint32_t>(offset);
}

std::uint64_t EncoderHardware::read(std::uint64_t offset, unsigned bytes) {
    const std::uint32_t address = checked(offset, bytes);
    // The status of this DMA is asked for at each read, since the stored word isn't what counts.
    return address == reg::piodma::status ? pio_dma_.status() : fabric_[address];
}

void EncoderHardware::write(std::uint64_t offset, unsigned bytes, std::uint64_t wide_value) {
    const std::uint32_t address = checked(offset, bytes);
    const auto value = static_cast<std::uint32_t>(wide_value);
    // Comes before the status and version cases, so the watcher also hears of writes that store
    // nothing.
    if (watcher_) watcher_(address, value);
    if (is_status(address)) return cleared(address, value);
    if (address == reg::common::version) return;
    fabric_[address] = value;
    written(address, value);
}

// For the small processors, taking the status offset away from an address must leave the start of
// one unit's block. A lower address wraps round to a large number and matches none.
bool EncoderHardware::is_status(std::uint32_t address) {
    return address == reg::common::interruptStatus || address == reg::piodma::interruptStatus ||
           address == reg::avc_transcode::status ||
           address == reg::hevc_transcode::units[0] + reg::hevc_transcode::status ||
           address == reg::hevc_transcode::units[1] + reg::hevc_transcode::status ||
           std::ranges::count(reg::mcpu::units, address - reg::mcpu::status,
                              &reg::mcpu::Unit::registers);
}

void EncoderHardware::cleared(std::uint32_t address, std::uint32_t bits) {
    // Has to look before the bits are cleared below: the count of sizes goes back to zero only if
    // sizesReady was set and is being acknowledged now.
    for (const unsigned unit : {0, 1})
        if (address == reg::hevc_transcode::units[unit] + reg::hevc_transcode::status &&
            fabric_[address] & bits & reg::transcode::sizesReady)
            fabric_[reg::hevc_transcode::units[unit] + reg::hevc_transcode::sizeCount] = 0;
    fabric_[address] &= ~bits;
    // A transcode may have held back because an earlier report was still unread.
    resume_transcodes();
    fabric_.update_lines();
}

void EncoderHardware::written(std::uint32_t address, std::uint32_t value) {
    constexpr std::uint32_t hevc_go[] = {
        reg::hevc_transcode::units[0] + reg::hevc_transcode::sourceGo,
        reg::hevc_transcode::units[1] + reg::hevc_transcode::sourceGo};
    // Writing the start register of a transcode doesn't start it. Only the go does, and it takes
    // the context from what was stored there before.
    const auto start = [this](video::Transcode& stage, std::uint32_t word) {
        if (reg::common::start::run.of(fabric_[word]))
            stage.start(reg::common::start::context.of(fabric_[word]));
    };
    switch (address) {
    case reg::reset::control:
        reset_blocks(value);
        break;
    case reg::common::lrmeStart:
        if (reg::common::start::run.of(value)) search_.start(reg::common::start::context.of(value));
        break;
    case reg::common::pipeStart:
        if (reg::common::pipe_start::run.of(value))
            pipe_.start(reg::common::pipe_start::context.of(value));
        break;
    case reg::mcpu::inputGo:
        if (value == reg::go) pipe_.input_goes();
        break;
    case reg::avc::headerFifo:
        pipe_.push_header(value);
        break;
    case reg::avc_transcode::sourceGo:
        if (value == reg::go) start(h264_transcode_, reg::common::avcTranscodeStart);
        break;
    case hevc_go[0]:
    case hevc_go[1]:
        // Both units have to be told to go, in either order; the first of the two writes changes
        // nothing yet.
        if (fabric_[hevc_go[0]] == reg::go && fabric_[hevc_go[1]] == reg::go)
            start(hevc_transcode_, reg::common::hevcTranscodeStart);
        break;
    case reg::piodma::command:
        pio_dma_.command(value);
        break;
    case reg::common::interruptEnable:
    case reg::piodma::interruptEnable:
        break;
    default:
        // Leaves out the update of the lines, as none of them follows the status of these units.
        return written_to_unit(address, value);
    }
    fabric_.update_lines();
}

void EncoderHardware::written_to_unit(std::uint32_t address, std::uint32_t value) {
    for (std::uint32_t unit = 0; unit < reg::mcpu::count; ++unit) {
        const std::uint32_t block = reg::mcpu::units[unit].registers;
        if (address == block + reg::mcpu::control)
            pipe_.controlled(static_cast<reg::mcpu::Id>(unit));
        if (address == block + reg::mcpu::request)
            fabric_[block + reg::mcpu::status] |= value & reg::mcpu::fifoPush;
    }
}

// The chip bit stands for every block. For each block that is meant, the lambda first withdraws
// its finished interrupts and then lets its stage be reset; the lines are left to the caller.
void EncoderHardware::reset_blocks(std::uint32_t bits) {
    const auto resets = [&](std::uint32_t block, std::uint32_t interrupts) {
        if (!(bits & (block | reg::reset::chip))) return false;
        fabric_[reg::common::interruptStatus] &= ~interrupts;
        return true;
    };
    if (resets(reg::reset::lrme, reg::common::done::lrme)) search_.reset();
    if (resets(reg::reset::pipe, reg::common::done::avcPipe | reg::common::done::hevcPipe))
        pipe_.reset();
    if (resets(reg::reset::avcTranscode, reg::common::done::avcTranscode)) h264_transcode_.reset();
    if (resets(reg::reset::hevcTranscode, reg::common::done::hevcTranscode))
        hevc_transcode_.reset();
    // The DMA and the faults of the search have no bit of their own and go only with the whole
    // chip.
    if (!(bits & reg::reset::chip)) return;
    pio_dma_.reset();
    fabric_.search_faults = {};
}

void EncoderHardware::resume_transcodes() {
    h264_transcode_.resume();
    hevc_transcode_.resume();
}

} // namespace chip
