/*
 * Models a bridge that takes I2C commands over SPMI and runs them on its blocks. A block has a
 * page of registers and, for each of two priorities, a FIFO of command bytes and one of received
 * bytes. Written bytes queue up; update() parses a whole command and sets an alarm for the time it
 * takes on the bus, and ring() then carries it out, stores what was read, retires it and looks for
 * the next. A refused command stays current and holds the block until control_fifos() clears it.
 */
#include "chip/devices/spmi/i2c_bridge.h"

#include "camera/drivers/I2C/hollin_registers.h"

#include <utility>

namespace chip {

namespace {

namespace sib {

using namespace hollin;

// Names for what the chip does; the high priority's warnings come first.
constexpr unsigned control = SIB_CONTROL, command_watermarks = FIFO_WATERMARK;
constexpr unsigned read_watermarks = FIFO_WATERMARK + 2, command_levels = LPW, read_levels = LPR;
constexpr unsigned refusal_valid = NACK_INFO0, refused_command = NACK_INFO1;
constexpr unsigned fifo_control = MAN_FIFO_CTRL, busy = BUSY, last_notified = LAST_INT_CMD_ID;
constexpr unsigned last_command = LAST_COMMAND_INFO, drained = DONE;
constexpr unsigned first_errors = SIB_EVENT_ERROR_0, second_errors = SIB_EVENT_ERROR_1;
constexpr unsigned command_warnings = SIB_EVENT_OFLOW_WARN;
constexpr unsigned read_warnings = SIB_EVENT_OFLOW_WARN + 2;
constexpr unsigned command_fifos = COMMAND_FIFO, read_fifos = READ_FIFO;

constexpr std::uint8_t flushes = 0x08;
// Indexed by priority, where 1 is the high one.
constexpr std::uint8_t command_fifo_bit[] = {0x10, 0x40}, read_fifo_bit[] = {0x20, 0x80};

constexpr std::size_t head_size = 3; // header, count, address
// Eight bits and the acknowledge at 24 ticks each, or 216 ticks a byte.
constexpr std::uint64_t ticks_a_byte = 9 * 24;

} // namespace sib

} // namespace

I2cBridge::I2cBridge(Clock& clock, Spmi& spmi, const BridgeRevision& revision)
    : clock_(clock), spmi_(spmi), revision_(revision) {
    (*this)[0] = revision.number;
    spmi.connect(slave_id, this);
}

// --- registers ----------------------------------------------------------------------------------

I2cBridge::Block* I2cBridge::block_at(std::uint16_t address) {
    // An address below the first page wraps to a large number, so one comparison rejects both
    // sides.
    const std::size_t number = std::uint16_t(address - sib::first_page) / sib::page_size;
    return number < blocks_.size() ? &blocks_[number] : nullptr;
}

/// At a FIFO the address stands still.
void I2cBridge::read(std::uint16_t address, std::span<std::uint8_t> bytes) {
    Block* const block = block_at(address);
    if (block == nullptr) return SpmiSlave::read(address, bytes);
    // Holds just as long as the first page starts at a multiple of the page size.
    unsigned offset = address % sib::page_size;
    for (std::uint8_t& byte : bytes)
        byte = block->load(offset < sib::command_fifos ? offset++ : offset);
}

void I2cBridge::write(std::uint16_t address, std::span<const std::uint8_t> bytes) {
    // Writing a 1 clears that bit: 3 becomes 2 after a write of 1. ring() sets the bits, one for
    // each block.
    if (address == sib::EVENT) {
        (*this)[address] &= static_cast<std::uint8_t>(~bytes.front());
        return;
    }
    Block* const block = block_at(address);
    if (block == nullptr) return SpmiSlave::write(address, bytes);
    unsigned offset = address % sib::page_size;
    for (const std::uint8_t byte : bytes)
        block->store(offset < sib::command_fifos ? offset++ : offset, byte);
    // Waits until the whole burst is queued. After each byte it could start a write before the
    // read that belongs to it has arrived, and parse() could no longer join them.
    block->update();
}

std::uint8_t& I2cBridge::Block::at(unsigned offset) {
    return bridge_[static_cast<std::uint16_t>(sib::first_page + sib::page_size * number_ + offset)];
}

std::uint8_t I2cBridge::Block::load(unsigned offset) {
    // A refused command is still current, but the bus is idle.
    if (offset == sib::busy) return current_ && !refused_;
    for (unsigned priority = 0; priority < lanes_.size(); ++priority) {
        auto& [commands, received] = lanes_[priority];
        if (offset == sib::command_levels + priority)
            return static_cast<std::uint8_t>(commands.size());
        if (offset == sib::read_levels + priority)
            return static_cast<std::uint8_t>(received.size());
        if (offset != sib::read_fifos + priority) continue;
        // Reading an empty FIFO gives 0 and reports an error, so a driver should go by the level
        // first.
        if (received.empty()) {
            report_error(0, sib::read_error[priority]);
            return 0;
        }
        const std::uint8_t byte = received.front();
        received.pop_front();
        return byte;
    }
    return at(offset);
}

void I2cBridge::Block::store(unsigned offset, std::uint8_t value) {
    // Below the FIFOs this wraps to a large number, which sends the write to the plain registers.
    const unsigned priority = offset - sib::command_fifos;
    if (offset == sib::fifo_control)
        control_fifos(value);
    else if (priority >= lanes_.size())
        at(offset) = value;
    else if (lanes_[priority].commands.size() == sib::command_fifo_size[priority])
        report_error(0, sib::command_error[priority]);
    else
        lanes_[priority].commands.push_back(value);
}

void I2cBridge::Block::report_error(std::uint8_t first_bits, std::uint8_t second_bits) {
    // Bits are added to those already there, so several errors can show at once.
    at(sib::first_errors) |= first_bits;
    at(sib::second_errors) |= second_bits;
    bridge_.spmi_.raise(sib::error_vectors + number_);
}

/// While the block runs, an order for a FIFO with a refused command skips only that command.
void I2cBridge::Block::control_fifos(std::uint8_t order) {
    for (unsigned priority = 0; priority < lanes_.size(); ++priority) {
        if (order & sib::read_fifo_bit[priority]) lanes_[priority].received.clear();
        if (!(order & sib::command_fifo_bit[priority])) continue;
        const bool is_current = current_ && current_->priority == priority;
        const bool skips_refused =
            is_current && refused_ && at(sib::control) == sib::run && order != sib::flush_all;
        // The bytes of the current command stay in the FIFO until it is retired, so it can be
        // parsed again here.
        const std::optional<Command> head = parse(priority);
        // The alarm has to go together with current_, because ring() reads current_ without a
        // check.
        if (is_current) {
            current_.reset();
            refused_ = false;
            at(sib::refusal_valid) = 0;
            bridge_.clock_.set_alarm(*this, Clock::never);
        }
        // For the low priority, 0x10 drops the first command and 0x18 empties its FIFOs, or skips
        // just a refused command while the block runs. Without a whole command at the front there
        // is nothing to retire, so the FIFOs are emptied instead. Retiring still raises the
        // interrupt that the command asked for.
        if (head && (skips_refused || !(order & sib::flushes)))
            retire(*head);
        else
            flush(priority);
    }
}

/// The IDs start again from 0.
void I2cBridge::Block::flush(unsigned priority) {
    // Takes the received bytes along with the commands. last_command is shared, so it goes to 0
    // for both priorities.
    lanes_[priority] = {};
    at(sib::last_notified + priority) = at(sib::last_command) = 0;
}

// --- commands -----------------------------------------------------------------------------------

std::optional<I2cBridge::Block::Command> I2cBridge::Block::parse(unsigned priority,
                                                                 std::size_t from) const {
    // A command is a header, a count and an address, then the data of a write. The result is empty
    // while bytes are still to come, so calling it early does no harm.
    const auto& fifo = lanes_[priority].commands;
    if (fifo.size() < from + sib::head_size) return std::nullopt;
    const BridgeRevision& revision = bridge_.revision_;
    // The ID sits in the top bits of the header and the wish for an interrupt in bit 0. The
    // address byte ends with the direction: 0xA1 is a read from 0x50.
    const std::uint8_t header = fifo[from], address = fifo[from + 2];
    const std::size_t count = fifo[from + 1] + revision.count_offset;
    Command command = {priority,
                       unsigned{header} >> (8 - revision.id_bits),
                       (header & 1) != 0,
                       sib::head_size,
                       {static_cast<std::uint8_t>(address >> 1)}};
    // A read carries no data, so it takes just three bytes of the FIFO however much it asks for.
    if (address & 1) {
        command.transfer.read.resize(count);
        return command;
    }

    command.size += count;
    if (fifo.size() < from + command.size) return std::nullopt;
    const auto data = fifo.begin() + static_cast<std::ptrdiff_t>(from + sib::head_size);
    command.transfer.written.assign(data, data + static_cast<std::ptrdiff_t>(count));
    // Looks ahead from the front alone, so the call nests once and at most two commands are
    // joined.
    const std::optional<Command> next = from == 0 ? parse(priority, command.size) : std::nullopt;
    // A write and a read with the same ID become one transfer, and the read decides about the
    // interrupt. The sizes add up so that retire() removes both: 5 bytes for a write of two, 3 for
    // the read.
    if (next && next->id == command.id && !next->transfer.read.empty()) {
        command.transfer.read = next->transfer.read;
        command.notifies = next->notifies;
        command.size += next->size;
    }
    return command;
}

void I2cBridge::Block::update() {
    for (unsigned priority = 0; priority < lanes_.size(); ++priority) {
        const auto warn = [&](std::size_t level, unsigned watermarks, unsigned warnings) {
            // A watermark of 0 turns the warning off. The warning registers run the other way from
            // the priorities, hence 1 - priority.
            const std::uint8_t watermark = at(watermarks + priority);
            if (watermark != 0 && level >= watermark) at(warnings + 1 - priority) = 1;
        };
        warn(lanes_[priority].commands.size(), sib::command_watermarks, sib::command_warnings);
        warn(lanes_[priority].received.size(), sib::read_watermarks, sib::read_warnings);
    }
    // current_ is set for a refused command too, so the block waits until the driver deals with
    // it.
    if (current_ || at(sib::control) != sib::run) return;
    current_ = parse(1);
    // The low priority gets its turn when the high one has no whole command, even if part of one
    // is queued.
    if (!current_) current_ = parse(0);
    if (!current_) return;
    const Transfer& transfer = current_->transfer;
    // Adds an address byte for each direction in use: two bytes out and four in make 8, or 1728
    // ticks. The extra delay applies to one command and is then used up.
    const std::size_t bytes = transfer.written.size() + transfer.read.size() +
                              !transfer.written.empty() + !transfer.read.empty();
    Clock& clock = bridge_.clock_;
    clock.set_alarm(*this, clock.now() + bytes * sib::ticks_a_byte + std::exchange(delay_, 0));
}

void I2cBridge::Block::ring() {
    // A copy, because current_ is cleared below while the command is still needed.
    Command command = *current_;
    carry(command.transfer);
    // Priority in bit 7 and the ID below it: ID 5 at high priority reads 0x85.
    const auto name = static_cast<std::uint8_t>(command.priority << 7 | command.id);
    at(sib::last_command) = name;
    if (!command.transfer.acknowledged) {
        // Returns with current_ set and the bytes still queued, which is what lets control_fifos()
        // skip exactly this command.
        refused_ = true;
        at(sib::refusal_valid) = 0x80;
        at(sib::refused_command) = name;
        bridge_[sib::EVENT] |= static_cast<std::uint8_t>(1 << number_);
        return bridge_.spmi_.raise(sib::nack_vector);
    }

    auto& received = lanes_[command.priority].received;
    // Data that does not fit whole is dropped whole, and the command still counts as done.
    if (received.size() + command.transfer.read.size() > sib::readFifoSize)
        report_error(0, sib::read_error[command.priority]);
    else
        received.insert(received.end(), command.transfer.read.begin(), command.transfer.read.end());
    // Must come before update(), which starts nothing while a command is current.
    current_.reset();
    retire(command);
    update();
}

void I2cBridge::Block::retire(const Command& command) {
    auto& fifo = lanes_[command.priority].commands;
    // The command has to be the one at the front, since its size says how many bytes go.
    fifo.erase(fifo.begin(), fifo.begin() + static_cast<std::ptrdiff_t>(command.size));
    if (fifo.empty()) at(sib::drained + command.priority) = 1;
    if (!command.notifies) return;
    at(sib::last_notified + command.priority) = static_cast<std::uint8_t>(command.id);
    // The ID is already noted above, so a driver that polls can still find a command whose
    // interrupt is withheld.
    if (lost_interrupts_ > 0)
        --lost_interrupts_;
    else
        bridge_.spmi_.raise(sib::done_vectors[command.priority] + number_);
}

} // namespace chip
