/*
 * Gives tests a processor that runs no code, with the camera's wrapper and board attached to it.
 * Register accesses go by address to the device whose window holds them, and time moves only when
 * a test or a pause advances the manual clock. Free functions carry out single transfers on a
 * chip's bus, and the fixture uses them to switch the supplies a camera needs.
 */
#pragma once
// The camera's board without firmware: a test writes the registers itself, and moves time on.

#include "chip/devices/camera/camera_board.h"
#include "chip/devices/core/test/clock.h"
#include "chip/devices/core/test/line.h"
#include "chip/windows.h"

#include <deque>
#include <gtest/gtest.h>

class BareCoprocessor final : public chip::Coprocessor {
  public:
    std::uint32_t read(std::uint64_t address) {
        const chip::Window& window = window_at(address);
        return static_cast<std::uint32_t>(window.device->read(address - window.begin, 4));
    }
    void write(std::uint64_t address, std::uint32_t value) {
        const chip::Window& window = window_at(address);
        window.device->write(address - window.begin, 4, value);
    }
    void advance(std::uint64_t ticks) { clock_.advance(ticks); }

    std::uint64_t now() override { return clock_.now(); }
    void set_alarm(chip::Alarm& alarm, std::uint64_t time) override {
        clock_.set_alarm(alarm, time);
    }
    // A window that can't be added fails the test, but lets it run on.
    void attach(std::uint64_t address, std::uint64_t size, chip::Device& device) override {
        EXPECT_TRUE(windows_.add({address, address + size, &device})) << std::hex << address;
    }
    chip::Line& irq() override { return irq_; }
    chip::Line& fiq() override { return fiq_; }
    void connect_timer(unsigned, chip::Line&) override {}

    chip::SharedMemory lend(std::size_t size) override {
        // Each block gets its own stretch of addresses: the first begins at 0x4000000, the second
        // at 0x8000000. A block larger than a stretch would run into the next one's addresses.
        const std::uint64_t address = (lent_.size() + 1) * room;
        // The deque doesn't move earlier blocks when it grows, so pointers already lent stay
        // valid.
        return {lent_.emplace_back(size).data(), address, size};
    }
    void take_back(const chip::SharedMemory&) override {}
    chip::SharedMemory share(const chip::SharedMemory& memory) override { return memory; }
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) override {
        // The reverse of lend(): 0x8000010 is block 1, offset 0x10. An address below the first
        // block wraps to a huge block number and so gets an empty span.
        const std::uint64_t block = address / room - 1, offset = address % room;
        if (block >= lent_.size() || offset + size > lent_[block].size()) return {};
        return std::span{lent_[block]}.subspan(offset, size);
    }

    void start(std::uint64_t) override {}
    bool stopped() override { return false; }
    // Time stands still otherwise, so a loop that pauses until a deadline would never end.
    void pause() override { advance(24); }

  private:
    static constexpr std::uint64_t room = 0x400'0000; ///< of addresses, for each lent block

    const chip::Window& window_at(std::uint64_t address) {
        const chip::Window* const window = windows_.find(address);
        if (window == nullptr) chip::refuse("test", address, "no device is there");
        return *window;
    }

    ManualClock clock_;
    chip::Windows windows_;
    Level irq_, fiq_;
    std::deque<std::vector<std::byte>> lent_;
};

/// What a master does to a chip with 16-bit register addresses. False or empty: nobody answered.
inline bool write_number(chip::SmbusWire& bus, std::uint8_t chip, std::uint16_t address,
                         std::uint32_t value, unsigned bytes = 1) {
    chip::SmbusWire::Transfer transfer{chip, {std::uint8_t(address >> 8), std::uint8_t(address)}};
    // The most significant byte goes first: 198 in two bytes is sent as 0x00, 0xc6.
    while (bytes-- > 0)
        transfer.written.push_back(std::uint8_t(value >> 8 * bytes));
    bus.carry(transfer);
    return transfer.acknowledged;
}
inline std::vector<std::uint8_t> read_bytes(chip::SmbusWire& bus, std::uint8_t chip,
                                            std::uint16_t address, std::size_t bytes = 1) {
    // The register's address is written and the answer read in one transfer.
    chip::SmbusWire::Transfer transfer{chip, {std::uint8_t(address >> 8), std::uint8_t(address)}};
    transfer.read.resize(bytes);
    bus.carry(transfer);
    return transfer.read;
}

struct BareBoard : testing::Test {
    static constexpr std::uint64_t pins = 0x22baa4000;
    using Bytes = std::vector<std::uint8_t>;

    void switch_output(std::uint16_t output, bool on) {
        write_number(board.bus(0), board.power_chip_address, output, on);
    }
    // Supplies come first, then the clock, and the reset last. A zero stands for something that
    // the camera doesn't need. Of the two alternative outputs only the first is switched on.
    void supply(const chip::Needs& needs) {
        for (const std::uint16_t output : needs.outputs)
            if (output != 0) switch_output(output, true);
        if (needs.either[0] != 0) switch_output(needs.either[0], true);
        if (needs.clock != 0) core.write(pins + needs.clock, 0);
        if (needs.reset != 0) core.write(pins + needs.reset, 0x41);
    }

    // The order of these members matters: the wrapper is built on the processor, and the board on
    // both.
    BareCoprocessor core;
    chip::CameraWrapper wrapper{core};
    chip::CameraBoard board{core, wrapper};
};
