/*
 * Plays the shim hardware for the firmware: registers read back what was written, and data
 * registers move bytes in and out of FIFOs. The firmware comes in through read() and write(), the
 * test through take(), feed() and time_out(). Both sides meet in the FIFOs and their mask flags,
 * and whoever changes these calls update(), which works out the service interrupt line anew. A
 * block's registers and the private helpers count shims from the block's first, while the test's
 * calls count them among all.
 */
#include "dmaio/test/board.h"

#include <stdexcept>

namespace dmaio_test {

using namespace dmaio;

// A word that was never written reads as zero, since the map creates it on access. The lower half
// of eight bytes lies at the lower offset.
std::uint64_t Memory::read(std::uint64_t offset, unsigned bytes) {
    return bytes == 8 ? words_[offset] | std::uint64_t{words_[offset + 4]} << 32 : words_[offset];
}
void Memory::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    // Counts accesses, not words: one of eight bytes adds one. Losing power doesn't reset it.
    ++writes;
    words_[offset] = static_cast<std::uint32_t>(value);
    if (bytes == 8) words_[offset + 4] = static_cast<std::uint32_t>(value >> 32);
}

Block::Place Block::place_of(std::uint64_t offset) {
    const auto shim = static_cast<std::uint32_t>(offset / shim_window::size);
    const auto at = static_cast<std::uint32_t>(offset % shim_window::size);
    // Compares from the highest part of the window down, so it relies on the order to_device,
    // from_device, to_device_data, from_device_data. Any offset within a data part means the same
    // FIFO, hence the 0.
    if (at >= shim_window::to_device_data)
        return {shim,
                at >= shim_window::from_device_data ? Direction::from_device : Direction::to_device,
                0, true};
    if (at >= shim_window::from_device)
        return {shim, Direction::from_device, at - shim_window::from_device, false};
    return {shim, Direction::to_device, at - shim_window::to_device, false};
}

std::uint32_t Block::reg(std::uint32_t shim, Direction direction, std::uint32_t offset) {
    const std::uint32_t registers =
        direction == Direction::to_device ? shim_window::to_device : shim_window::from_device;
    // Goes to the stored word directly, past read(), which would answer for the status register
    // with a computed level.
    return (*this)[shim * shim_window::size + registers + offset];
}

std::uint32_t Block::level(std::uint32_t shim, Direction direction) {
    // The register's upper half holds the size in units of four bytes: 0x00100000 gives 16 * 4 =
    // 64 bytes.
    const std::uint32_t size = (reg(shim, direction, shim_register::fifo) >> 16) * 4;
    const auto filled = static_cast<std::uint32_t>(fifos_[+direction][shim].bytes.size());
    // What counts is what the firmware can do next: room to write, or bytes to read. feed() may
    // put in more than the size, so the readable part is capped.
    return direction == Direction::to_device ? size - filled : std::min(filled, size);
}

std::uint32_t Block::pending(Direction direction) {
    std::uint32_t bits = 0;
    // A shim asks for service when it is unmasked, runs, has its interrupt enabled and its level
    // reaches the threshold. With 64 bytes of FIFO and a threshold of 16, a sender holding 48
    // bytes has room for 16 and asks; with 49 it doesn't.
    for (std::uint32_t shim = 0; shim < layout_.shims; ++shim)
        if (!fifos_[+direction][shim].masked && reg(shim, direction, shim_register::run) &&
            reg(shim, direction, shim_register::interrupt_enable) &&
            level(shim, direction) >= reg(shim, direction, shim_register::threshold))
            bits |= 1u << shim;
    return bits;
}

void Block::update() {
    // The line follows the present state in both directions, so it also falls once FIFOs are
    // served or masked.
    const bool wants_service = pending(Direction::to_device) | pending(Direction::from_device);
    wrapper_.interrupt(0x10000 + layout_.service_line).set(wants_service);
}

std::uint64_t Block::read(std::uint64_t offset, unsigned bytes) {
    const std::uint32_t service = layout_.interrupts + shim_interrupt::service_pending;
    // Pending bits are computed at each read and must be caught before the range check below,
    // which would answer with stored words.
    if (offset == service) return pending(Direction::to_device);
    if (offset == service + from_device_pair) return pending(Direction::from_device);
    if (offset >= layout_.shims * shim_window::size) return Memory::read(offset, bytes);

    const Place place = place_of(offset);
    if (!place.is_data)
        return place.offset == shim_register::status ? level(place.shim, place.direction)
                                                     : Memory::read(offset, bytes);
    // The first byte to arrive ends up lowest: 0x11, 0x22, 0x33, 0x44 read as 0x44332211. Reading
    // more than there is throws, so a firmware that ignores the level fails the test.
    auto& fifo = fifos_[+Direction::from_device][place.shim].bytes;
    std::uint64_t value = 0;
    for (unsigned i = 0; i < bytes; ++i) {
        if (fifo.empty()) throw std::logic_error("read from an empty FIFO");
        value |= std::uint64_t{fifo.front()} << 8 * i;
        fifo.pop_front();
    }
    update();
    return value;
}

void Block::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (offset >= layout_.shims * shim_window::size) {
        Memory::write(offset, bytes, value);
        // The registers for the two directions differ in the from_device_pair bit; without it, one
        // comparison serves both.
        const auto pair = static_cast<std::uint32_t>(offset - layout_.interrupts);
        const Direction direction =
            pair & from_device_pair ? Direction::from_device : Direction::to_device;
        const std::uint32_t which = pair & ~from_device_pair;
        const bool masks =
            which == shim_interrupt::mask_service || which == shim_interrupt::service_masks;
        // Ones in the value select shims and zeros leave theirs alone: 0b101 to unmask_service
        // unmasks shims 0 and 2.
        if (masks || which == shim_interrupt::unmask_service)
            for (std::uint32_t shim = 0; shim < layout_.shims; ++shim)
                if (value >> shim & 1) fifos_[+direction][shim].masked = masks;
        return update();
    }
    const Place place = place_of(offset);
    auto& fifo = fifos_[+place.direction][place.shim].bytes;
    if (!place.is_data) {
        Memory::write(offset, bytes, value);
        // Stopping a shim drops the bytes still in its FIFO.
        if (place.offset == shim_register::run && value == 0) fifo.clear();
        return update();
    }
    // Checked before the first byte goes in, so a write that doesn't fit leaves the FIFO as it
    // was.
    if (level(place.shim, Direction::to_device) < bytes)
        throw std::logic_error("written to a full FIFO");
    for (unsigned i = 0; i < bytes; ++i)
        fifo.push_back(static_cast<std::uint8_t>(value >> 8 * i));
    update();
}

std::string Block::take(std::uint32_t shim, std::size_t size) {
    auto& bytes = fifo(shim, Direction::to_device).bytes;
    const auto end = bytes.begin() + static_cast<std::ptrdiff_t>(std::min(size, bytes.size()));
    const std::string taken(bytes.begin(), end);
    bytes.erase(bytes.begin(), end);
    // The room made here may be what the firmware waits for, so this can raise the service line.
    update();
    return taken;
}

void Block::feed(std::uint32_t shim, const std::string& bytes) {
    auto& arrived = fifo(shim, Direction::from_device).bytes;
    arrived.insert(arrived.end(), bytes.begin(), bytes.end());
    update();
}

// The register then holds only this shim's bit, counted from the block's first. update() doesn't
// drive this line.
void Block::time_out(std::uint32_t shim, Direction direction) {
    const std::uint32_t pair = layout_.interrupts + shim_interrupt::timeouts;
    (*this)[direction == Direction::to_device ? pair : pair + from_device_pair] =
        1u << (shim - layout_.first_shim);
    wrapper_.interrupt(0x10000 + layout_.timeout_line).set(true);
}

void Block::lose_power() {
    Memory::lose_power();
    // Fresh FIFOs are empty and masked, so the update() that follows lowers the service line.
    fifos_ = {};
    update();
}

Board::Board(chip::Coprocessor& coprocessor, chip::Wrapper& wrapper) {
    const auto attach = [&](const RegisterWindow& window, chip::Device& device) {
        coprocessor.attach(window.address, window.size, device);
    };
    attach(shim_control, control);
    attach(shim_fabric, fabric);
    attach(dmaio::power_manager, power_manager);
    for (const ShimBlock& layout : shim_blocks) {
        // The blocks are attached by reference, so each has its own allocation and stays in place
        // when the vector grows.
        blocks.push_back(std::make_unique<Block>(layout, wrapper));
        attach(layout.window, *blocks.back());
    }
}

Block& Board::block_of(std::uint32_t shim) {
    for (std::size_t i = 0; i < blocks.size(); ++i)
        if (shim - shim_blocks[i].first_shim < shim_blocks[i].shims) return *blocks[i];
    throw std::out_of_range("no such shim");
}

// Fabric and power manager keep their registers.
void Board::lose_power() {
    control.lose_power();
    for (const auto& block : blocks)
        block->lose_power();
}

} // namespace dmaio_test
