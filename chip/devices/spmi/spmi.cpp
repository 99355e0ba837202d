/*
 * Turns words written to the request FIFO into transfers on a bus that carries one at a time.
 * push() gathers a header and its payload into the last entry of queue_, update() starts the front
 * one once it is whole and sets an alarm for its end, and ring() hands it to run(), which calls
 * the slave and queues a response or a fault. Vectors raised on the way set status bits, from
 * which update() derives the interrupt line. A change to queues, vectors or enables has to be
 * followed by update(), or a waiting request or the line goes stale.
 */
#include "chip/devices/spmi/spmi.h"

#include "camera/drivers/SPMI/spmi_registers.h"

#include <utility>

namespace chip {

namespace {

namespace spmi {

using namespace spmi_registers;

// The longest response is a header and four words for 16 bytes, hence 5.
constexpr std::size_t most_requests = 64, most_response_words = 127, longest_response = 5;
constexpr std::uint32_t wants_interrupt = 1 << 15;
constexpr std::uint32_t unanswered_fault = 1u << 30 | 1 << 24;

/// The bus runs at the counter's 24 MHz.
constexpr std::uint64_t bits_a_command = 32, bits_a_byte = 9;

/// What a request's header asks for.
struct Command {
    enum class Kind { plain, read, write } kind = Kind::plain;
    std::size_t count = 0;
    std::uint16_t address = 0;
    bool has_payload = false; ///< else a write's byte is in the header
    bool to_master = false;
    std::uint8_t reply = 0; ///< the response's command byte
};

// The lowest byte is the command, and each range test relies on the ones before it. Short forms
// keep their operand in the reply too: 0x99050340 has code 0x40, writes 0x99 to register 5 and is
// answered with 0x45.
Command decode(std::uint32_t header) {
    using enum Command::Kind;
    const auto code = static_cast<std::uint8_t>(header);
    const auto address = [header](std::uint32_t bits) {
        return std::uint16_t(header >> 16 & bits);
    };
    const auto with = [code](std::uint32_t bits) { return static_cast<std::uint8_t>(code | bits); };
    // Register 0 gets the header's top byte, whose low seven bits complete the reply: 0x45000380
    // writes 0x45 and is answered with 0xc5.
    if (code >= 0x80) return {write, 1, 0, false, false, with(header >> 24 & 0x7f)};
    if (code >= 0x40)
        return {code < 0x60 ? write : read, 1, address(0x1f), false, false, with(address(0x1f))};
    if (code >= 0x30)
        return {
            code < 0x38 ? write : read, (code & 7u) + 1, address(0xffff), code < 0x38, false, code};
    if (code >= 0x20) return {read, (code & 15u) + 1, address(0xff), false, false, code};
    if (code < 0x10) return {write, code + 1u, address(0xff), true, false, code};
    if (code == 0x15 || code == 0x16)
        return {code == 0x15 ? read : write, 1, address(0xff), false, true, code};
    return {.reply = code};
}

// Equality is enough, as push() stops adding bytes once the count is reached.
bool is_whole(const Spmi::Request& request) {
    const Command command = decode(request.header);
    return !command.has_payload || request.payload.size() == command.count;
}

} // namespace spmi

} // namespace

// A register that nobody has written reads as 0, because the map creates it on first access. The
// address wraps from 0xffff to 0.
void SpmiSlave::read(std::uint16_t address, std::span<std::uint8_t> bytes) {
    for (std::uint8_t& byte : bytes)
        byte = values_[address++];
}

void SpmiSlave::write(std::uint16_t address, std::span<const std::uint8_t> bytes) {
    for (const std::uint8_t byte : bytes)
        values_[address++] = byte;
}

Spmi::Spmi(Coprocessor& coprocessor, Line& interrupt, std::uint64_t configuration,
           std::uint64_t base)
    : clock_(coprocessor), interrupt_(interrupt) {
    coprocessor.attach(configuration, 0x100, configuration_);
    coprocessor.attach(base, 0x1000, *this);
}

// --- registers ----------------------------------------------------------------------------------

std::uint64_t Spmi::read(std::uint64_t offset, unsigned bytes) {
    std::uint32_t word = 0;
    switch (offset) {
    case spmi::queue_status:
        return queue_status();
    case spmi::fault_status:
        return fault_status();
    case spmi::response_fifo:
        if (responses_.empty()) return 0;
        word = responses_.front();
        responses_.pop_front();
        // The word just taken may have made the room that a waiting request needs.
        update();
        return word;
    case spmi::fault_fifo:
        if (faults_.empty()) return 0;
        // The back holds the fault word first and then its extension.
        word = faults_.front().back();
        faults_.front().pop_back();
        if (faults_.front().empty()) faults_.pop_front();
        return word;
    default:
        return registers_.read(offset, bytes);
    }
}

void Spmi::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (offset == spmi::request_fifo) push(static_cast<std::uint32_t>(value));
    if (offset == spmi::queue_reset && (value & 1)) clear_queues();
    // Writing ones clears status bits. Below the block the unsigned difference wraps to a huge
    // number, so one comparison checks both ends.
    if (offset - spmi::vector_status < 4 * spmi::vector_words)
        value = registers_.read(offset, bytes) & ~value;
    registers_.write(offset, bytes, value);
    update();
}

std::uint32_t Spmi::queue_status() const {
    const bool full = queue_stays_full || queue_.size() >= spmi::most_requests;
    const auto entries =
        static_cast<std::uint32_t>(std::min(responses_.size(), spmi::most_response_words));
    return (full ? spmi::request_queue_full : 0) | (entries == 0 ? spmi::is_empty : entries << 16);
}

/// A fault with an extension takes three entries.
std::uint32_t Spmi::fault_status() const {
    std::uint32_t entries = 0;
    // Once its first word has been read, such a fault has one word left and counts as 1.
    for (const auto& fault : faults_)
        entries += fault.size() == 1 ? 1 : 3;
    return entries == 0 ? spmi::is_empty : std::min(entries, 7u) << 16;
}

// A word is payload while the last request lacks bytes, else a header. Bytes come from the low end
// and those past the count are dropped: of five bytes, 0x44332211 gives four and 0x55 the fifth.
// Only headers are checked against a full queue, so a request already accepted can still be
// completed.
void Spmi::push(std::uint32_t word) {
    if (queue_.empty() || spmi::is_whole(queue_.back())) {
        if (queue_status() & spmi::request_queue_full)
            refuse("SPMI", spmi::request_fifo, "the queue is full");
        queue_.push_back({word});
        return;
    }
    for (unsigned shift = 0; shift < 32 && !spmi::is_whole(queue_.back()); shift += 8)
        queue_.back().payload.push_back(static_cast<std::uint8_t>(word >> shift));
}

void Spmi::clear_queues() {
    queue_.clear();
    responses_.clear();
    busy_ = false;
    // The alarm has to go with the queue, since ring() takes the front without checking that there
    // is one.
    clock_.set_alarm(*this, Clock::never);
}

// Vector 196 is bit 4 of the seventh status word, as 196 / 32 is 6 and the remainder is 4.
void Spmi::raise(unsigned vector) {
    const std::uint64_t offset = spmi::vector_status + vector / 32 * 4;
    registers_.write(offset, 4, registers_.read(offset, 4) | 1u << vector % 32);
    update();
}

/// The bus rests while there is no room for a response.
void Spmi::update() {
    std::uint64_t pending = 0;
    for (std::uint64_t at = 0; at < 4 * spmi::vector_words; at += 4)
        pending |= registers_.read(spmi::vector_status + at, 4) &
                   registers_.read(spmi::vector_enables + at, 4);
    interrupt_.set(pending != 0 && (configuration_.read(spmi::interrupt_routes, 4) & 1));

    if (busy_ || queue_.empty() || !spmi::is_whole(queue_.front()) ||
        responses_.size() + spmi::longest_response > spmi::most_response_words)
        return;
    // Five bytes take 32 + 9 * 5 = 77 ticks, in either direction.
    const std::uint64_t bits =
        spmi::bits_a_command + spmi::bits_a_byte * spmi::decode(queue_.front().header).count;
    busy_ = true;
    clock_.set_alarm(*this, clock_.now() + bits + std::exchange(delay_, 0));
}

// --- the bus ------------------------------------------------------------------------------------

void Spmi::ring() {
    // The request leaves the queue at once, but busy_ stays set until run() is done. raise() calls
    // update() in between, which would otherwise start the next request too early.
    const Request request = std::move(queue_.front());
    queue_.pop_front();
    ++requests_;
    if (listener_) listener_(request);
    run(request);
    busy_ = false;
    update();
}

void Spmi::run(const Request& request) {
    using Kind = spmi::Command::Kind;
    const std::uint32_t header = request.header;
    const spmi::Command command = spmi::decode(header);
    // Masters are numbered by bits 12 and 13 of the header, slaves by bits 8 to 11.
    SpmiSlave* const slave =
        command.to_master ? &masters_[header >> 12 & 3] : slaves_[header >> 8 & 15];
    // The mask drops the interrupt flag and the top byte: 0x00128560 becomes 0x41120560.
    if (slave == nullptr) return report_fault(spmi::unanswered_fault | (header & 0xff0fff));

    std::vector<std::uint8_t> data(command.kind == Kind::read ? command.count : 0);
    const std::uint8_t only_byte[] = {static_cast<std::uint8_t>(header >> 24)};
    if (command.kind == Kind::read) slave->read(command.address, data);
    if (command.kind == Kind::write)
        slave->write(command.address, command.has_payload
                                          ? std::span{request.payload}
                                          : std::span<const std::uint8_t>{only_byte});
    // Without a response there is no interrupt either, though the slave has seen the request.
    if (lost_responses_ > 0)
        --lost_responses_;
    else
        respond((header & 0xbf00) | command.reply, data);
}

void Spmi::respond(std::uint32_t header, std::span<const std::uint8_t> data) {
    responses_.push_back(header);
    // The low byte goes first and a last word that is not full keeps zeros on top: six bytes make
    // two words.
    for (std::size_t index = 0; index < data.size(); ++index) {
        if (index % 4 == 0) responses_.push_back(0);
        responses_.back() |= std::uint32_t{data[index]} << index % 4 * 8;
    }
    if (header & spmi::wants_interrupt) raise(response_vector);
}

void Spmi::report_fault(std::uint32_t word, std::uint32_t extension) {
    // The type is in the top two bits. The extension is stored in front because reads take from
    // the back.
    faults_.push_back(word >> 30 == 0 ? std::vector{extension, word} : std::vector{word});
    raise(fault_vector);
}

} // namespace chip
