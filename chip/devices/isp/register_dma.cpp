/*
 * Models an engine that carries out queued commands: lists of packets that write or read back
 * registers, and plain memory copies. A write to the command register with the start bit latches
 * the addresses and queues the command. begin() walks the front command once to set the alarm by
 * its number of words, and ring() walks it again to move the data, raises the interrupt if asked
 * and begins the next. for_each_transfer() parses for both walks, and execute() does the moving.
 */
#include "chip/devices/isp/register_dma.h"

#include "camera/drivers/PIODMA/piodma_registers.h"
#include "chip/devices/core/refuse.h"

#include <cstring>
#include <utility>

namespace chip::isp {

namespace register_dma {

using namespace piodma_registers;

constexpr std::uint32_t completed = 1; ///< in the interrupt registers
// The status register has no stored value of its own; read() composes it from these two fields.
constexpr Field<> free_slots = {0, 0, 6}, completions = {0, 16, 6};

// The order is the encoding. The field has room for larger values, which for_each_transfer()
// refuses.
enum class Operation : std::uint32_t { update, read_back, copy };
constexpr Flag starts = {0, 0}, announces = {0, 4};
constexpr Field<Operation> operation = {0, 1, 3};
constexpr Field<> length = {0, 8, 22}; ///< words of a list; bytes of a copy

// A classic packet's header.
constexpr Flag consecutive = {0, 0};
// The register is counted in words and the count is stored less one, so an index of 3 stands for
// four registers.
constexpr Field<> register_word = {0, 2, 16}, last_index = {0, 18, 12}, bank_bit = {0, 30, 1};

// The first word of a generic one.
constexpr Field<> kind = {0, 0, 4}, source_space = {0, 18, 3}, destination_space = {0, 21, 3};
constexpr Flag registers_advance = {0, 15};
constexpr std::uint32_t generic = 0b0111, memory = 4;

constexpr std::uint64_t words_per_tick = 8;

[[noreturn]] void fail(std::uint64_t where, const char* what) {
    refuse("register DMA", where, what);
}

} // namespace register_dma

/// Words from one place to another.
struct RegisterDma::Transfer {
    // The space is either memory or the number of a register window; the address counts bytes in
    // both.
    struct End {
        std::uint32_t space;
        std::uint64_t address;
    };
    End from, to;
    std::uint64_t words;
    // If false, each word goes to or comes from the same register, while the memory side still
    // moves on.
    bool registers_advance = true;
};

RegisterDma::RegisterDma(Coprocessor& coprocessor, std::span<Bank> banks, Line& interrupt)
    : coprocessor_(coprocessor), banks_(banks), interrupt_(interrupt) {}

std::uint64_t RegisterDma::read(std::uint64_t offset, unsigned bytes) {
    using namespace register_dma;
    if (bytes != 4 || offset % 4 != 0) fail(offset, "its registers have 32 bits");
    if (offset != status) return at(offset);
    return free_slots(slots - static_cast<std::uint32_t>(queue_.size())).bits |
           completions(announced_).bits;
}

void RegisterDma::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    using namespace register_dma;
    if (bytes != 4 || offset % 4 != 0) fail(offset, "its registers have 32 bits");
    const auto word = static_cast<std::uint32_t>(value);
    // Ones written to the interrupt status clear those bits; the other registers take the word as
    // it is.
    at(offset) = offset == interrupt_status ? at(offset) & ~word : word;
    // The address registers are read at this moment, so they have to be written before the
    // command.
    if (offset == command && starts.of(word)) queue(word);
    update_line();
}

void RegisterDma::reset() {
    registers_ = {};
    queue_.clear();
    announced_ = 0;
    // The queue is empty now, and ring() would take its front, so the alarm has to go with it.
    coprocessor_.set_alarm(*this, Clock::never);
    update_line();
}

void RegisterDma::update_line() {
    interrupt_.set((at(register_dma::interrupt_status) & at(register_dma::interrupt_enable)) != 0);
}

void RegisterDma::queue(std::uint32_t word) {
    using namespace register_dma;
    if (queue_.size() == slots) fail(command, "no slot is free");
    const auto address = [&](std::uint64_t low) {
        return at(low) | std::uint64_t{at(low + 4)} << 32;
    };
    // The addresses are copied, which leaves the registers free for the next command while this
    // one waits.
    queue_.push_back({word, address(source), address(destination)});
    most_queued_ = std::max(most_queued_, queue_.size());
    // Only a command that finds the queue empty begins here; ring() begins the ones that had to
    // wait.
    if (queue_.size() == 1) begin();
}

void RegisterDma::begin() {
    std::uint64_t words = 0;
    // Parsing the list already now means that a malformed one is refused at its start and not when
    // it ends. The division rounds down, so 80 words add 10 ticks to the latency and 7 words add
    // none.
    for_each_transfer(queue_.front(), [&](const Transfer& it) { words += it.words; });
    coprocessor_.set_alarm(*this,
                           coprocessor_.now() + latency + words / register_dma::words_per_tick);
}

void RegisterDma::ring() {
    using namespace register_dma;
    const HeldTime held(coprocessor_);
    // A copy, because its word is still needed after the pop. The command keeps its slot until its
    // transfers are done.
    const Command done = queue_.front();
    for_each_transfer(done, [this](const Transfer& it) { execute(it); });
    queue_.pop_front();
    ++done_;
    if (announces.of(done.word)) {
        ++announced_;
        at(interrupt_status) |= completed;
        update_line();
    }
    if (!queue_.empty()) begin();
}

/// A read-back answers each packet with its first word, and a classic one with the values, too. A
/// generic one names its own memory, and there the registers are read whichever end they are.
template <typename Visitor>
void RegisterDma::for_each_transfer(const Command& it, Visitor visit) {
    using namespace register_dma;
    const Operation what = operation.of(it.word);
    if (what > Operation::copy) fail(command, "no such operation");
    if (what == Operation::copy)
        return visit({{memory, it.source}, {memory, it.destination}, length.of(it.word) / 4});

    const bool reads = what == Operation::read_back;
    const std::uint64_t end = it.source + 4 * length.of(it.word);
    std::uint64_t next = it.source, answer = it.destination;
    const auto take = [&](std::uint64_t words) {
        // Checked before the position moves: a generic packet takes four words, so one that starts
        // three words before the end is refused.
        if (next + 4 * words > end) fail(next, "a packet runs past the end of its list");
        return std::exchange(next, next + 4 * words);
    };
    const auto give = [&](std::uint64_t words) {
        return std::exchange(answer, answer + 4 * words);
    };
    while (next < end) {
        const std::uint32_t head = word_at(next);
        // The answer gets the header first, so whoever reads it can tell which packet the
        // following values belong to.
        if (reads) visit({{memory, next}, {memory, give(1)}, 1});
        if (kind.of(head) == generic) {
            const std::uint64_t packet = take(4);
            const std::uint64_t second = word_at(packet + 4), third = word_at(packet + 8);
            // Each address has 36 bits spread over two words. With 0x34 in the top byte of the
            // first word, a second word of 0x50000012 and a third of 0x67, the source is 0x1234
            // and the destination is 0x675.
            Transfer transfer = {{source_space.of(head), head >> 24 | (second & 0xFFFFFFF) << 8},
                                 {destination_space.of(head), second >> 28 | third << 4},
                                 word_at(packet + 12) / 4,
                                 registers_advance.of(head)};
            // The values go to the memory that the packet names, so they take no room in the
            // answer.
            if (reads && transfer.from.space == memory) std::swap(transfer.from, transfer.to);
            visit(transfer);
            continue;
        }
        take(1);
        const std::uint64_t count = last_index.of(head) + 1;
        const Transfer::End registers = {bank_bit.of(head), 4 * register_word.of(head)};
        // A read-back list has headers only, so nothing more is taken from it. For four registers
        // the answer grows by five words, while an update takes five words from its list.
        if (reads)
            visit({registers, {memory, give(count)}, count, consecutive.of(head)});
        else
            visit({{memory, take(count)}, registers, count, consecutive.of(head)});
    }
}

void RegisterDma::execute(const Transfer& it) {
    const auto memory_of = [&](Transfer::End end) {
        return end.space == register_dma::memory ? reach(end.address, 4 * it.words).data()
                                                 : nullptr;
    };
    // Must come before the lookups, since reach() takes an empty span for missing memory.
    if (it.words == 0) return;
    const std::byte* const from = memory_of(it.from);
    std::byte* const to = memory_of(it.to);
    // memmove() because the two ranges of a copy may overlap.
    if (from != nullptr && to != nullptr) return void(std::memmove(to, from, 4 * it.words));

    Bank* const source = from == nullptr ? &bank_of(it.from.space) : nullptr;
    Bank* const destination = to == nullptr ? &bank_of(it.to.space) : nullptr;
    // Registers are accessed one word at a time and in order, so with a fixed address every word
    // reaches the same register in turn.
    for (std::uint64_t at = 0; at < 4 * it.words; at += 4) {
        const std::uint64_t advance = it.registers_advance ? at : 0;
        std::uint32_t word;
        if (from != nullptr)
            std::memcpy(&word, from + at, 4);
        else
            word = source->load(static_cast<std::uint32_t>(it.from.address + advance));
        if (to != nullptr)
            std::memcpy(to + at, &word, 4);
        else
            destination->store(static_cast<std::uint32_t>(it.to.address + advance), word);
    }
}

std::span<std::byte> RegisterDma::reach(std::uint64_t address, std::uint64_t bytes) {
    const std::span<std::byte> memory = coprocessor_.memory(address, bytes);
    if (memory.empty()) register_dma::fail(address, "no memory is there");
    return memory;
}

std::uint32_t RegisterDma::word_at(std::uint64_t address) {
    std::uint32_t word;
    std::memcpy(&word, reach(address, 4).data(), 4);
    return word;
}

/// A space is the number of a window; only the two that lead to the banks are modelled.
Bank& RegisterDma::bank_of(std::uint32_t space) {
    using namespace register_dma;
    // The window must hold the base address of that very bank, shifted right by 4. Testing the
    // number first keeps the index within the banks.
    if (space >= banks_.size() || at(windows + 4 * space) != QISP_BASE_ADDR(space) >> 4)
        fail(windows + 4 * space, "the window leads to no bank");
    return banks_[space];
}

} // namespace chip::isp
