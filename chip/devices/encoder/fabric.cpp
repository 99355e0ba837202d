/*
 * Backs the stages with registers, memory, interrupt lines and alarms. Registers live in pages
 * made on first use, and the lines are worked out from them. A stage asks for an alarm, takes one
 * step when it rings, and has the lines updated from the statuses that the step left.
 */
#include "chip/devices/encoder/fabric.h"

namespace chip::video {

Fabric::Fabric(Coprocessor& coprocessor, const Lines& lines)
    : coprocessor_(coprocessor), pages_((end - first) / sizeof(Page)) {
    namespace done = reg::common::done;
    for (const auto& [source, bit] : {std::pair{reg::source::lrmeDone, done::lrme},
                                      {reg::source::avcPipeDone, done::avcPipe},
                                      {reg::source::avcTranscodeDone, done::avcTranscode},
                                      {reg::source::hevcPipeDone, done::hevcPipe},
                                      {reg::source::hevcTranscodeDone, done::hevcTranscode}})
        interrupts_.push_back(
            {&lines(source), reg::common::interruptStatus, bit, reg::common::interruptEnable});
    interrupts_.push_back({&lines(reg::source::avcTranscode), reg::avc_transcode::status, ~0u, 0});
    for (const unsigned unit : {0, 1})
        interrupts_.push_back({&lines(reg::source::hevcTranscode[unit]),
                               reg::hevc_transcode::units[unit] + reg::hevc_transcode::status, ~0u,
                               0});
    interrupts_.push_back({&lines(reg::source::piodma), reg::piodma::interruptStatus, ~0u,
                           reg::piodma::interruptEnable});
}

// The address must lie from first up to end. 0x1051004 is word 1 of page 1, which works out
// because first is a multiple of the page size.
std::uint32_t& Fabric::operator[](std::uint32_t address) {
    std::unique_ptr<Page>& page = pages_[(address - first) / sizeof(Page)];
    // A new page is all zeros, which is why clear_all can just drop pages. References into a
    // dropped page are dead.
    if (!page) page = std::make_unique<Page>();
    return (*page)[address % sizeof(Page) / 4];
}

void Fabric::clear(reg::Array registers) {
    for (std::uint32_t i = 0; i < registers.count; ++i)
        (*this)[registers[i]] = 0;
}

void Fabric::clear_all() {
    for (std::unique_ptr<Page>& page : pages_)
        page.reset();
}

std::span<std::uint8_t> Fabric::memory(std::uint64_t address, std::size_t size, Fault& fault,
                                       std::uint32_t cause) {
    // The end has to stay below 4 GB, and the host's limit is asked before memory is looked up.
    const bool is_reached = (address + size) >> 32 == 0 && reach(address, size);
    const auto found = is_reached ? coprocessor_.memory(address, size) : std::span<std::byte>{};
    fault.require(found.size() == size, cause, reg::transcode::noMemory);
    return {reinterpret_cast<std::uint8_t*>(found.data()), found.size()};
}

void Fabric::update_lines() {
    for (const Interrupt& interrupt : interrupts_)
        interrupt.line->set((*this)[interrupt.status] & interrupt.bits &
                            (interrupt.enable ? (*this)[interrupt.enable] : ~0u));
}

void Stage::step_after(std::uint64_t ticks) {
    // An earlier request keeps its time; a second one neither delays nor doubles the step.
    if (is_due_) return;
    is_due_ = true;
    fabric_.clock().set_alarm(*this, fabric_.clock().now() + ticks);
}

void Stage::sleep() {
    if (is_due_) fabric_.clock().set_alarm(*this, Clock::never);
    is_due_ = false;
}

void Stage::ring() {
    // Cleared before the step, or the step couldn't ask for the next one.
    is_due_ = false;
    {
        const HeldTime held(fabric_.clock());
        step();
    }
    fabric_.update_lines();
}

} // namespace chip::video
