#include "chip/devices/encoder/encoder_hardware.h"

#include "chip/devices/core/refuse.h"

#include <algorithm>

namespace chip {

using namespace encoder_reg;

EncoderHardware::EncoderHardware(Coprocessor& coprocessor, const video::Fabric::Lines& lines)
    : fabric_(coprocessor, lines) {
    reset();
}

void EncoderHardware::reset() {
    reset_blocks(reset::chip);
    fabric_.clear_all();
    fabric_[common::version] = common::versionValue;
    constexpr std::uint32_t flat = 0x10000010;
    for (const Array& lists :
         {avc::lumaScaling, avc::chromaScaling, hevc::scaling4x4, hevc::scaling8x8})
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
    return address == piodma::status ? pio_dma_.status() : fabric_[address];
}

void EncoderHardware::write(std::uint64_t offset, unsigned bytes, std::uint64_t wide_value) {
    const std::uint32_t address = checked(offset, bytes);
    const auto value = static_cast<std::uint32_t>(wide_value);
    if (watcher_) watcher_(address, value);
    if (is_status(address)) return cleared(address, value);
    if (address == common::version) return;
    fabric_[address] = value;
    written(address, value);
}

bool EncoderHardware::is_status(std::uint32_t address) {
    return address == common::interruptStatus || address == piodma::interruptStatus ||
           address == avc_transcode::status ||
           address == hevc_transcode::units[0] + hevc_transcode::status ||
           address == hevc_transcode::units[1] + hevc_transcode::status ||
           std::ranges::count(mcpu::units, address - mcpu::status, &mcpu::Unit::registers);
}

void EncoderHardware::cleared(std::uint32_t address, std::uint32_t bits) {
    for (const unsigned unit : {0, 1})
        if (address == hevc_transcode::units[unit] + hevc_transcode::status &&
            fabric_[address] & bits & transcode::sizesReady)
            fabric_[hevc_transcode::units[unit] + hevc_transcode::sizeCount] = 0;
    fabric_[address] &= ~bits;
    resume_transcodes();
    fabric_.update_lines();
}

void EncoderHardware::written(std::uint32_t address, std::uint32_t value) {
    constexpr std::uint32_t hevc_go[] = {hevc_transcode::units[0] + hevc_transcode::sourceGo,
                                         hevc_transcode::units[1] + hevc_transcode::sourceGo};
    const auto start = [this](video::Transcode& stage, std::uint32_t word) {
        if (common::start::run.of(fabric_[word])) stage.start(common::start::context.of(fabric_[word]));
    };
    switch (address) {
    case reset::control:
        reset_blocks(value);
        break;
    case common::lrmeStart:
        if (common::start::run.of(value)) search_.start(common::start::context.of(value));
        break;
    case common::pipeStart:
        if (common::pipe_start::run.of(value)) pipe_.start(common::pipe_start::context.of(value));
        break;
    case mcpu::inputGo:
        if (value == go) pipe_.input_goes();
        break;
    case avc::headerFifo:
        pipe_.push_header(value);
        break;
    case avc_transcode::sourceGo:
        if (value == go) start(h264_transcode_, common::avcTranscodeStart);
        break;
    case hevc_go[0]:
    case hevc_go[1]:
        if (fabric_[hevc_go[0]] == go && fabric_[hevc_go[1]] == go)
            start(hevc_transcode_, common::hevcTranscodeStart);
        break;
    case piodma::command:
        pio_dma_.command(value);
        break;
    case common::interruptEnable:
    case piodma::interruptEnable:
        break;
    default:
        return written_to_unit(address, value);
    }
    fabric_.update_lines();
}

void EncoderHardware::written_to_unit(std::uint32_t address, std::uint32_t value) {
    for (std::uint32_t unit = 0; unit < mcpu::count; ++unit) {
        const std::uint32_t block = mcpu::units[unit].registers;
        if (address == block + mcpu::control) pipe_.controlled(static_cast<mcpu::Id>(unit));
        if (address == block + mcpu::request) fabric_[block + mcpu::status] |= value & mcpu::fifoPush;
    }
}

void EncoderHardware::reset_blocks(std::uint32_t bits) {
    const auto resets = [&](std::uint32_t block, std::uint32_t interrupts) {
        if (!(bits & (block | reset::chip))) return false;
        fabric_[common::interruptStatus] &= ~interrupts;
        return true;
    };
    if (resets(reset::lrme, common::done::lrme)) search_.reset();
    if (resets(reset::pipe, common::done::avcPipe | common::done::hevcPipe)) pipe_.reset();
    if (resets(reset::avcTranscode, common::done::avcTranscode)) h264_transcode_.reset();
    if (resets(reset::hevcTranscode, common::done::hevcTranscode)) hevc_transcode_.reset();
    if (!(bits & reset::chip)) return;
    pio_dma_.reset();
    fabric_.search_faults = {};
}

void EncoderHardware::resume_transcodes() {
    h264_transcode_.resume();
    hevc_transcode_.resume();
}

} // namespace chip
