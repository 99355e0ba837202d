/*
 * Plays the host's side of the firmware's start and of its message rings. Registers stands in for
 * the doorbells, scratch words and interrupt controller and works out the level of the core's
 * interrupt line from them. Host goes through the handshake over scratch registers: offer() starts
 * the core and hands it its memory, and boot() goes on until the rings can be used, which send(),
 * take() and ask() need. Nothing here runs in the background: wait() alternates between serving
 * the firmware's requests and letting the core go on, so a firmware that needs memory gets it
 * while the host waits for something else.
 */
#pragma once
// The least of a host that the camera's firmware can live with: the registers around it, and the
// steps of a start.

#include "camera/test_commands.h"
#include "chip/coprocessor.h"
#include "pellum/link/wire.h"
#include "platform/lindu/registers.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

namespace camera::test {

/// Words that only keep what was written.
class Words : public chip::Device {
  public:
    // The size is in bytes, and the words start at zero.
    explicit Words(std::size_t size) : words_(size / 4) {}
    // Up to eight bytes, and those beyond `bytes` read as zero. Offset and length have to stay
    // within the size given at construction.
    std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
        std::uint64_t value = 0;
        std::memcpy(&value, reinterpret_cast<std::byte*>(words_.data()) + offset, bytes);
        return value;
    }
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
        std::memcpy(reinterpret_cast<std::byte*>(words_.data()) + offset, &value, bytes);
    }

  private:
    std::vector<std::uint32_t> words_;
};

/// Doorbells and scratch registers, and the interrupt controller that hears of both.
class Registers {
  public:
    explicit Registers(chip::Coprocessor& core) : core_(core) {
        core.attach(lindu::doorbells, 0x1000, wrapper_);
        core.attach(lindu::interrupt_controller, 0x5000, controller_);
        core.attach(lindu::core_power, 8, power_);
        core.attach(lindu::system_clock_mhz, 4, clock_);
        core.attach(lindu::external_inputs, 0x100, inputs_);
        clock_.write(0, 4, 24);
        core.connect_timer(0, timers_[0]);
        core.connect_timer(1, timers_[1]);
    }

    // Scratch registers are plain words from 0x100 on, so number 7 is at 0x11c.
    std::uint32_t scratch(unsigned index) {
        return static_cast<std::uint32_t>(wrapper_.read(0x100 + 4 * index, 4));
    }
    void set_scratch(unsigned index, std::uint32_t value) {
        wrapper_.write(0x100 + 4 * index, 4, value);
    }
    // Goes through the register's own write, which also updates the interrupt line: bell 1 sets
    // bit 1.
    void ring(unsigned doorbell) { wrapper_.write(0xa00, 4, 1u << doorbell); }
    /// What the firmware has rung since the last call.
    std::uint32_t take_rings() {
        const std::uint32_t rings = to_host_;
        // Counts the calls that found something, not the bells: two rings between calls count
        // once.
        rings_heard_ += rings != 0;
        to_host_ = 0;
        return rings;
    }
    unsigned rings_heard() const { return rings_heard_; }
    /// As the controller is after a reset: everything masked.
    void lose_power() {
        // Bells that have rung stay pending behind the masks, and show again once the firmware
        // opens them.
        masks_.fill(~0u);
        for (Timer& timer : timers_)
            timer.masked = true;
        update();
    }
    void end_shutdown() { controller_.write(0x48, 4, 1); }

  private:
    struct Wrapper final : Words {
        explicit Wrapper(Registers& owner) : Words(0x1000), all(owner) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
            return offset == 0xa04 ? all.to_firmware_ : Words::read(offset, bytes);
        }
        // A write to 0xa00 adds bells for the firmware, one to 0xa04 clears the bits that are set
        // in it, and one to 0xa08 rings for the host. Other offsets keep their word and return
        // before the update, as they don't change the interrupt.
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
            const auto bits = static_cast<std::uint32_t>(value);
            if (offset == 0xa00)
                all.to_firmware_ |= bits;
            else if (offset == 0xa04)
                all.to_firmware_ &= ~bits;
            else if (offset == 0xa08)
                all.to_host_ |= bits;
            else
                return Words::write(offset, bytes, value);
            all.update();
        }
        Registers& all;
    };
    struct Controller final : Words {
        explicit Controller(Registers& owner) : Words(0x5000), all(owner) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
            // Reading the event doesn't acknowledge it. It stays until its bell is cleared, or its
            // timer's line falls or is masked.
            if (offset == 0x81c) return all.event();
            // The subtraction is unsigned, so an offset below 0xa00 wraps to a huge number and one
            // comparison checks both ends.
            if (offset - 0xa00 < 16) return all.masks_[(offset - 0xa00) / 4];
            return Words::read(offset, bytes);
        }
        // Masks have one range of registers that sets bits and another that clears them, so the
        // firmware needn't read before it writes. For the timers the address alone decides, and
        // the value is ignored.
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
            const auto bits = static_cast<std::uint32_t>(value);
            if (offset - 0xa00 < 16)
                all.masks_[(offset - 0xa00) / 4] |= bits;
            else if (offset - 0xa80 < 16)
                all.masks_[(offset - 0xa80) / 4] &= ~bits;
            else if (offset - 0xc10 < 8)
                all.timers_[(offset - 0xc10) / 4].masked = true;
            else if (offset - 0xc18 < 8)
                all.timers_[(offset - 0xc18) / 4].masked = false;
            else
                return Words::write(offset, bytes, value);
            all.update();
        }
        Registers& all;
    };
    // Remembers its level even while masked, so a timer that has fired in the meantime shows as
    // soon as it is unmasked.
    struct Timer final : chip::Line {
        explicit Timer(Registers& owner) : all(owner) {}
        void set(bool to) override {
            level = to;
            all.update();
        }
        Registers& all;
        bool level = false;
        bool masked = true;
    };

    // The kind is in the upper half and the number in the lower. Timers come before bells, and
    // lower bells before higher ones; 0 means nothing is pending.
    std::uint32_t event() const {
        constexpr std::uint32_t timers[] = {7 << 16 | 1, 7 << 16 | 9};
        for (std::size_t i = 0; i < 2; ++i)
            if (timers_[i].level && !timers_[i].masked) return timers[i];
        for (std::uint32_t bell = 0; bell < 4; ++bell)
            if ((to_firmware_ >> bell & ~masks_[0] >> (4 + bell) & 1) != 0)
                return 1 << 16 | (4 + bell);
        return 0;
    }
    // Has to follow whatever changes a bell, a mask or a timer, since the line's level is worked
    // out here and nowhere else.
    void update() { core_.irq().set(event() != 0); }

    chip::Coprocessor& core_;
    std::uint32_t to_firmware_ = 0, to_host_ = 0;
    unsigned rings_heard_ = 0;
    std::array<std::uint32_t, 4> masks_ = {};
    std::array<Timer, 2> timers_{Timer(*this), Timer(*this)};
    Wrapper wrapper_{*this};
    Controller controller_{*this};
    Words power_{8}, clock_{4}, inputs_{0x100};
};

struct Offer {
    std::uint32_t extra_heap = 59 << 20;
    std::uint32_t log_buffer = 0;
    std::uint32_t log_entry = 128;
    // Zero tells the firmware the true size.
    std::uint32_t log_buffer_size = 0; ///< when the host lies about it
    std::vector<std::uint32_t> words = {};
};

/// A host that has offered its memory and serves the firmware's requests.
class Host {
  public:
    explicit Host(chip::Coprocessor& coprocessor) : core(coprocessor), registers(coprocessor) {}

    /// The whole start, until the firmware takes commands.
    void boot(const Offer& made = {}) {
        offer(made);
        // The firmware writes this word twice. offer() has left its complement here, so the first
        // one can't be taken for the second.
        wait([&] { return registers.scratch(7) == pellum_handshake_word; });
        // From here on serve() looks at the rings, which it leaves alone while the table is zero.
        table = registers.scratch(0);
        positions_ = {};
        send_position_ = 0;
        // A set lowest bit means that no message waits in a slot. The slots are marked before the
        // next handshake, so the firmware finds these rings empty.
        for (unsigned index : {1, 2, 3}) // where the host sends first
            for (std::uint32_t i = 0; i < descriptor(index).slots; ++i)
                slot(index, i) = {.address = 1, .size = 0, .argument = 0, .unused = {}};
        registers.set_scratch(3, pellum_handshake_word);
        wait([&] { return registers.scratch(3) == 0; });
    }

    /// The first half: the firmware has heard what it gets.
    void offer(const Offer& offer) {
        // Keeps serve() away from the rings of an earlier start while the new one is under way.
        table = 0;
        // Cleared before the core starts, or a handshake word left from the last start would end
        // the wait below at once.
        for (unsigned i = 0; i < 8; ++i)
            registers.set_scratch(i, 0);
        core.start();
        wait([&] { return registers.scratch(7) == pellum_handshake_word; });
        // Kept now, since scratch 0 is overwritten further down. The second word is the size of
        // the channel memory that the firmware wants.
        for (unsigned i = 0; i < 5; ++i)
            announced[i] = registers.scratch(i);

        const auto memory = [&](std::uint32_t size) {
            return size != 0 ? static_cast<std::uint32_t>(core.lend(size).address) : 0;
        };
        // The arguments have the first 64 bytes, and the additional words follow: three of them
        // make 76 bytes.
        const chip::SharedMemory block = core.lend(64 + 4 * offer.words.size());
        const std::uint32_t log_size =
            offer.log_buffer_size != 0 ? offer.log_buffer_size : offer.log_buffer;
        const sBootArgs arguments = {.physical_base = 0,
                                     .channel_memory = memory(announced[1]),
                                     .shared_base = static_cast<std::uint32_t>(block.address),
                                     .shared_size = 1 << 20,
                                     .extra_heap_base = extra_heap = memory(offer.extra_heap),
                                     .extra_heap_size = offer.extra_heap,
                                     .platform_id = 0x26,
                                     .log_buffer = log_buffer = memory(offer.log_buffer),
                                     .log_buffer_size = log_size,
                                     .log_entry_size = offer.log_entry,
                                     .channel_memory_size = announced[1],
                                     .unused = {},
                                     .additional_words =
                                         static_cast<std::uint32_t>(offer.words.size())};
        std::memcpy(block.data, &arguments, sizeof(arguments));
        std::ranges::copy(std::as_bytes(std::span(offer.words)), block.data + 64);
        registers.set_scratch(0, static_cast<std::uint32_t>(block.address));
        // Written last, as the sign that the address in scratch 0 can be used.
        registers.set_scratch(7, ~pellum_handshake_word);
    }

    // Has no time limit of its own. The last serve() picks up what came along with the condition,
    // such as log lines.
    template <typename Condition>
    void wait(Condition condition) {
        while (!condition()) {
            serve();
            core.pause();
        }
        serve();
    }

    /// Sends a command; take() has its answer.
    void send(const void* command, std::uint32_t size, std::uint32_t address) {
        std::memcpy(core.memory(address, size).data(), command, size);
        // The answer may be as long as the command, and ask() reads it from the same memory.
        post(address, size, size);
    }
    void post(std::uint32_t address, std::uint32_t size, std::uint32_t room) {
        volatile pellumIOPMessageEntry& it = slot(io, send_position_);
        it.size = size;
        it.argument = room;
        // The address goes last and with release order, so whoever sees the slot taken also sees
        // its size and argument. Its lowest bit must be clear, as a set one marks an answer.
        __atomic_store_n(const_cast<std::uint32_t*>(&it.address), address, __ATOMIC_RELEASE);
        send_position_ = (send_position_ + 1) % 8;
        registers.ring(1);
    }
    // Answers are taken in the order of sending, from a position of its own, so several commands
    // can be under way. The ring has eight places, and more than that would overwrite one still
    // waiting.
    pellumIOPMessageEntry take() {
        const std::uint32_t position = positions_[io];
        wait([&] { return (word(slot(io, position)) & 1) != 0; });
        positions_[io] = (position + 1) % 8;
        return slot(io, position);
    }
    TestCommand ask(TestOpcode opcode, std::uint32_t value = 0) {
        // One buffer is lent at the first call and used again by later ones. Answers to earlier
        // sends have to be taken before, or take() would return one of those instead.
        if (buffer_ == 0) buffer_ = static_cast<std::uint32_t>(core.lend(64).address);
        const TestCommand command{opcode, value};
        send(&command, sizeof(command), buffer_);
        take();
        TestCommand answer;
        std::memcpy(&answer, core.memory(buffer_, sizeof(answer)).data(), sizeof(answer));
        return answer;
    }

    /// Takes log lines, lends memory, answers the firmware's commands.
    void serve() {
        // The bells are counted and dropped, because the slots themselves tell what has come.
        registers.take_rings();
        if (table == 0) return;
        // A clear lowest bit is a message from the firmware. With takes_lines off, lines stay in
        // their ring unanswered.
        while (takes_lines && (word(next(terminal)) & 1) == 0) {
            pellumIOPMessageEntry& it = next(terminal);
            const auto text = core.memory(it.address & ~3u, it.size);
            log.append(reinterpret_cast<const char*>(text.data()), it.size);
            __atomic_store_n(&it.address, 1u, __ATOMIC_RELEASE);
            step(terminal);
        }
        while ((word(next(malloc)) & 1) == 0) {
            pellumIOPMessageEntry& it = next(malloc);
            // Copied before the answer overwrites the address, so tests can see what was asked
            // for.
            requests.push_back(it);
            // Memory is lent for a request without an address and of at most 16 MiB. Anything else
            // gets address 0, which goes out as 1 with the answer bit.
            const std::uint32_t address =
                (it.address & ~3u) != 0 || it.size > largest
                    ? 0
                    : static_cast<std::uint32_t>(core.lend(it.size).address);
            it.argument = 77;
            __atomic_store_n(&it.address, address | 1, __ATOMIC_RELEASE);
            step(malloc);
            registers.ring(3);
        }
        while ((word(next(io_t2h)) & 1) == 0) {
            pellumIOPMessageEntry& it = next(io_t2h);
            auto* const value =
                reinterpret_cast<std::uint32_t*>(core.memory(it.address & ~3u, 4).data());
            *value += 1;
            __atomic_store_n(&it.address, it.address | 1, __ATOMIC_RELEASE);
            step(io_t2h);
            registers.ring(3);
        }
    }

    // Descriptors lie 256 bytes apart, so that of channel 5 is 1280 bytes into the table. The
    // table must be known by then.
    pellumIOPChannelDescriptor descriptor(unsigned index) {
        pellumIOPChannelDescriptor copy;
        std::memcpy(&copy, core.memory(table + 256 * index, 256).data(), 256);
        return copy;
    }

    static constexpr unsigned terminal = 0, io = 1, malloc = 5, io_t2h = 6;
    static constexpr std::uint32_t largest = 1 << 24;

    chip::Coprocessor& core;
    Registers registers;
    std::array<std::uint32_t, 5> announced = {};
    std::uint32_t table = 0;
    std::uint32_t log_buffer = 0;
    std::uint32_t extra_heap = 0;
    bool takes_lines = true;
    std::string log;
    std::vector<pellumIOPMessageEntry> requests;

  private:
    static std::uint32_t word(const pellumIOPMessageEntry& slot) {
        // Pairs with the release store of the other side: once the bit has changed, the rest of
        // the slot can be read.
        return __atomic_load_n(&slot.address, __ATOMIC_ACQUIRE);
    }
    pellumIOPMessageEntry& slot(unsigned index, std::uint32_t position) {
        const std::uint32_t ring = descriptor(index).ring;
        return reinterpret_cast<pellumIOPMessageEntry*>(
            core.memory(ring, 64 * descriptor(index).slots).data())[position];
    }
    pellumIOPMessageEntry& next(unsigned index) { return slot(index, positions_[index]); }
    void step(unsigned index) {
        positions_[index] = (positions_[index] + 1) % descriptor(index).slots;
    }
    std::array<std::uint32_t, 7> positions_ = {};
    // Runs ahead of positions_[io] by the number of commands whose answers haven't been taken.
    std::uint32_t send_position_ = 0;
    std::uint32_t buffer_ = 0;
};

} // namespace camera::test
