/*
 * Decodes the firmware's accesses to a block, passes them to a shim's channel or to the block's
 * own interrupt registers, and combines the channels' wishes into three interrupt lines. A Way is
 * the line that its channel reports to: a change there flips a bit in requests_, and report()
 * computes the lines anew from requests, timeouts, errors and masks. In these pairs of words index
 * 0 is to the device and 1 from it, and a set mask bit silences its shim. Peripherals reach their
 * channel without the check for power that the firmware's accesses go through.
 */
#include "chip/devices/dma/dma_shim_block.h"

#include "chip/devices/core/refuse.h"

namespace chip {

namespace {

constexpr const char* block_name = "DMA shims";

// A shim's window has four places: registers and data of each direction.
constexpr std::uint32_t shim_registers = 0x20;
constexpr std::uint32_t data_access = 16; ///< data go through the first bytes of their window

// Offsets below this belong to the shims' windows, those from here on to the block as a whole.
constexpr std::uint64_t block_registers = 0xfc000;

// A block can interrupt two processors, each of which has a page of registers. The second isn't
// there: its registers take whatever is written.
constexpr std::uint64_t interrupt_page = 0x100;
constexpr std::uint64_t other_processor(std::uint64_t page) {
    return page == 0xfd100 ? 0xfd200 : 0xfd100;
}

constexpr RegisterDescription bus_error_registers[] = {
    {"status", dmaio::bus_error::status, 4, 0, true},
    {"write address", dmaio::bus_error::write_address, 4, 0, true},
    {"write ID", dmaio::bus_error::write_id, 4, 0, true},
    {"read address", dmaio::bus_error::read_address, 4, 0, true},
    {"read ID", dmaio::bus_error::read_id, 4, 0, true},
};

} // namespace

// The number counts from 0 within the block and must be below 32 to have a bit. The channel gets
// this Way as its service line.
DmaShimBlock::Way::Way(DmaShimBlock& owner, std::uint32_t number, DmaDirection way, Clock& clock)
    : block(owner), bit(1u << number), direction(way), channel(way, clock, *this) {}

void DmaShimBlock::Way::set(bool level) {
    std::uint32_t& requests = block.requests_[index(direction)];
    const auto before = requests;
    requests = level ? requests | bit : requests & ~bit;
    // A channel reports far more often than its wish changes, so the lines are computed only after
    // a change.
    if (requests != before) block.report();
}

DmaShimBlock::DmaShimBlock(const dmaio::ShimBlock& description, Clock& clock, const Lines& lines)
    : description_(description), lines_(lines), bus_error_("DMA shims' bus", bus_error_registers) {
    // way() relies on this order: two entries for a shim, first to the device, then from it. The
    // deque keeps them in place, which matters because a channel refers to its Way.
    for (std::uint32_t shim = 0; shim < description.shims; ++shim)
        for (const auto direction : {DmaDirection::to_device, DmaDirection::from_device})
            ways_.emplace_back(*this, shim, direction, clock);
}

void DmaShimBlock::reset() {
    // A reset channel doesn't run and so withdraws its wish through Way::set(), which clears
    // requests_ without a line for it below.
    for (Way& way : ways_)
        way.channel.reset();
    timeouts_ = errors_ = {};
    service_masks_ = error_masks_ = {~0u, ~0u};
    bus_error_.reset();
    report();
}

void DmaShimBlock::set_power(bool on) {
    has_power_ = on;
    // Both directions of the switch lose the state, so a block comes back with empty FIFOs and
    // everything masked.
    reset();
}

void DmaShimBlock::require_power(std::uint64_t offset) const {
    if (!has_power_) refuse(block_name, offset, "the block has no power");
}

DmaShimBlock::Way& DmaShimBlock::way(std::uint32_t shim, DmaDirection direction) {
    const auto place = shim - description_.first_shim;
    if (place >= description_.shims) refuse(block_name, shim, "the block has no such shim");
    // In a block whose first shim is 5, shim 7 from the device has place 2 and thus entry 5.
    return ways_[place * 2 + index(direction)];
}

DmaChannel& DmaShimBlock::channel(std::uint32_t shim, DmaDirection direction) {
    return way(shim, direction).channel;
}

void DmaShimBlock::time_out(std::uint32_t shim, DmaDirection direction) {
    timeouts_[index(direction)] |= way(shim, direction).bit;
    report();
}

void DmaShimBlock::fail(std::uint32_t shim, DmaDirection direction) {
    // The bit stays until reset(): write_block() lets firmware mask an error but has no register
    // to clear it.
    errors_[index(direction)] |= way(shim, direction).bit;
    report();
}

void DmaShimBlock::report() {
    const auto any = [](const Pair& bits, const Pair& masks) {
        return ((bits[0] & ~masks[0]) | (bits[1] & ~masks[1])) != 0;
    };
    lines_.service.set(any(requests_, service_masks_));
    // Timeouts have no masks, so one of them raises the line until firmware clears it.
    lines_.timeout.set(any(timeouts_, {}));
    lines_.error.set(any(errors_, error_masks_));
}

// --- the firmware's side ---

std::uint64_t DmaShimBlock::read(std::uint64_t offset, unsigned bytes) {
    namespace window = dmaio::shim_window;
    require_power(offset);
    if (offset >= block_registers) {
        if (bytes != 4) refuse(block_name, offset, "its registers have 32 bits");
        return read_block(offset);
    }
    const auto shim = description_.first_shim + static_cast<std::uint32_t>(offset / window::size);
    const auto place = static_cast<std::uint32_t>(offset % window::size);
    // The subtraction wraps for places below the window, so one comparison checks both ends. Data
    // come before the check for 32 bits because they may have other widths, and the exact place is
    // ignored: each read takes the next bytes.
    if (place - window::from_device_data < data_access)
        return channel(shim, DmaDirection::from_device).read_data(bytes);
    if (bytes != 4) refuse(block_name, offset, "its registers have 32 bits");
    if (place - window::from_device < shim_registers)
        return channel(shim, DmaDirection::from_device).read(place - window::from_device);
    if (place - window::to_device < shim_registers)
        return channel(shim, DmaDirection::to_device).read(place - window::to_device);
    refuse(block_name, offset, "there is no such register");
}

void DmaShimBlock::write(std::uint64_t offset, unsigned bytes, std::uint64_t wide_value) {
    namespace window = dmaio::shim_window;
    require_power(offset);
    const auto value = static_cast<std::uint32_t>(wide_value);
    const auto shim = description_.first_shim + static_cast<std::uint32_t>(offset / window::size);
    const auto place = static_cast<std::uint32_t>(offset % window::size);
    // The offset is tested too, since a block register's remainder could fall into the data
    // window.
    if (offset < block_registers && place - window::to_device_data < data_access)
        return channel(shim, DmaDirection::to_device).write_data(bytes, wide_value);
    if (bytes != 4) refuse(block_name, offset, "its registers have 32 bits");
    if (offset >= block_registers)
        write_block(offset, value);
    else if (place - window::from_device < shim_registers)
        write_shim(way(shim, DmaDirection::from_device), place - window::from_device, value);
    else if (place - window::to_device < shim_registers)
        write_shim(way(shim, DmaDirection::to_device), place - window::to_device, value);
    else
        refuse(block_name, offset, "there is no such register to write");
}

void DmaShimBlock::write_shim(Way& way, std::uint32_t offset, std::uint32_t value) {
    way.channel.write(offset, value);
    // Nothing to check while the channel is stopped. As its FIFO register can't change while it
    // runs, an overlap shows up at the write that starts it.
    if (way.channel.fifo_size() == 0) return;
    const auto end = [](const DmaChannel& one) { return one.fifo_begin() + one.fifo_size(); };
    if (end(way.channel) > dmaio::fifo_memory)
        refuse(block_name, way.channel.fifo_begin(), "a FIFO beyond its memory");
    // The directions have separate memories. Ranges overlap if each begins before the other ends:
    // bytes 0 to 7 and 4 to 11 do. The size must be tested as well, because a stopped FIFO is an
    // empty range that may begin inside this one.
    for (const Way& other : ways_)
        if (&other != &way && other.direction == way.direction &&
            other.channel.fifo_begin() < end(way.channel) &&
            way.channel.fifo_begin() < end(other.channel) && other.channel.fifo_size() != 0)
            refuse(block_name, way.channel.fifo_begin(), "two FIFOs in the same memory");
}

std::uint32_t DmaShimBlock::read_block(std::uint64_t offset) {
    namespace reg = dmaio::shim_interrupt;
    if (bus_error_.has(offset) && description_.name == 'E')
        return static_cast<std::uint32_t>(bus_error_.read(offset, 4));
    // Splits the offset into the direction and the register of the pair's first word. If the words
    // are 4 bytes apart, an offset ending in 0xc gives pair 1 and a first ending in 8.
    const auto pair = offset / dmaio::from_device_pair % 2;
    const auto first = offset - pair * dmaio::from_device_pair;
    // Shows errors whatever the masks say, unlike reg::errors below.
    if (first == dmaio::raw_errors) return errors_[pair];
    switch (first - description_.interrupts) {
    case reg::service_masks:
        return service_masks_[pair];
    case reg::service_pending:
        return requests_[pair] & ~service_masks_[pair];
    case reg::error_masks:
        return error_masks_[pair];
    case reg::errors:
        return errors_[pair] & ~error_masks_[pair];
    case reg::timeouts:
        return timeouts_[pair];
    default:
        refuse(block_name, offset, "there is no such register");
    }
}

void DmaShimBlock::write_block(std::uint64_t offset, std::uint32_t value) {
    namespace reg = dmaio::shim_interrupt;
    const auto pair = offset / dmaio::from_device_pair % 2;
    const auto first = offset - pair * dmaio::from_device_pair;
    if (first - other_processor(description_.interrupts) < interrupt_page) return;
    switch (first - description_.interrupts) {
    case reg::service_masks:
        service_masks_[pair] = value;
        break;
    // This and the next case change the shims whose bits are set and leave the others, so firmware
    // needn't read the masks first.
    case reg::mask_service:
        service_masks_[pair] |= value;
        break;
    case reg::unmask_service:
        service_masks_[pair] &= ~value;
        break;
    case reg::error_masks:
        error_masks_[pair] = value;
        break;
    case reg::clear_timeouts:
        timeouts_[pair] &= ~value;
        break;
    default:
        refuse(block_name, offset, "there is no such register to write");
    }
    // A new mask can raise or drop a line at once, as wishes and errors are kept while they are
    // masked.
    report();
}

} // namespace chip
