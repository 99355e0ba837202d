/*
 * Puts a Counted in front of each device attached through it and hands everything else straight to
 * the wrapped core. An access goes from the core to the Counted, whose call to look() reads the
 * counter and tells the listener, and then on to the device. Between accesses the stored count
 * stands still, however far the firmware has run.
 */
#pragma once
// A core that knows how many instructions its firmware has executed. Only the firmware's own
// processor can tell, so it is asked whenever the firmware reaches a device.

#include "chip/monitor/core.h"
#include "chip/monitor/instructions.h"

#include <deque>
#include <functional>

namespace chip::monitor {

/// Devices have to be attached here, not to the core itself.
class CountedCore final : public Coprocessor {
  public:
    explicit CountedCore(Core& core) : core_(core) {}

    /// Up to the latest access.
    std::uint64_t instructions() const { return latest_; }
    /// Hears of every access before its device does.
    std::function<void(const Device& device, std::uint64_t offset, bool writes)> listener =
        [](const Device&, std::uint64_t, bool) {};

    void attach(std::uint64_t address, std::uint64_t size, Device& device) override {
        // The core is given the wrapper, not the device, so the wrapper must keep its address. A
        // deque leaves its elements in place when it grows at the end; a vector could move them.
        core_.attach(address, size, devices_.emplace_back(*this, device));
    }
    Line& irq() override { return core_.irq(); }
    Line& fiq() override { return core_.fiq(); }
    void connect_timer(unsigned timer, Line& line) override { core_.connect_timer(timer, line); }
    SharedMemory lend(std::size_t size) override { return core_.lend(size); }
    void take_back(const SharedMemory& memory) override { core_.take_back(memory); }
    SharedMemory share(const SharedMemory& memory) override { return core_.share(memory); }
    std::span<std::byte> memory(std::uint64_t address, std::size_t size) override {
        return core_.memory(address, size);
    }
    void start(std::uint64_t argument = 0) override { core_.start(argument); }
    bool stopped() override { return core_.stopped(); }
    std::uint64_t now() override { return core_.now(); }
    void set_alarm(Alarm& alarm, std::uint64_t time) override { core_.set_alarm(alarm, time); }
    void hold() override { core_.hold(); }
    void release() override { core_.release(); }
    void pause() override { core_.pause(); }

  private:
    class Counted final : public Device {
      public:
        Counted(CountedCore& core, Device& device) : core_(core), device_(device) {}
        std::uint64_t read(std::uint64_t offset, unsigned bytes) override {
            core_.look(device_, offset, false);
            return device_.read(offset, bytes);
        }
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override {
            core_.look(device_, offset, true);
            device_.write(offset, bytes, value);
        }
        // A 128-bit access is one look, so the listener hears of it once, not once for each half.
        Word128 read128(std::uint64_t offset) override {
            core_.look(device_, offset, false);
            return device_.read128(offset);
        }
        void write128(std::uint64_t offset, Word128 value) override {
            core_.look(device_, offset, true);
            device_.write128(offset, value);
        }

      private:
        CountedCore& core_;
        Device& device_;
    };

    void look(const Device& device, std::uint64_t offset, bool writes) {
        // Each processor has its own counter, so it is started at the first access, on the
        // processor that makes it, and not in the constructor, which may run elsewhere. Starting
        // doesn't clear the register, so use the difference between two values.
        if (!counts_) count_instructions();
        counts_ = true;
        latest_ = monitor::instructions();
        // latest_ is already new here, so a listener may call instructions(). The default listener
        // does nothing, which spares a check for an empty function.
        listener(device, offset, writes);
    }

    Core& core_;
    std::deque<Counted> devices_;
    bool counts_ = false;
    std::uint64_t latest_ = 0;
};

} // namespace chip::monitor
