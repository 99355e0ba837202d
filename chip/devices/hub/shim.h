#pragma once
// A DMA shim of the hub. A peripheral's model pushes bytes into its channel, or takes them out.

#include "alwayson/board.h"
#include "alwayson/kernel/shim_registers.h"
#include "chip/devices/core/wrapper.h"

#include <deque>
#include <functional>
#include <optional>

namespace chip::hub {

class Shim final : public Device {
  public:
    class Channel final : public Device {
      public:
        Channel(Shim& shim, const zeph::board::ShimChannel& place) : shim_(shim), place_(place) {}

        /// All or nothing: false when there is no room.
        bool push(std::span<const std::uint8_t> bytes);
        std::optional<std::uint8_t> take();
        /// No more bytes come for now: those that wait count as if they had reached the threshold.
        void end_burst() { burst_has_ended_ = true, report(); }
        /// An event of the second group.
        void signal() { shim_.raise(shim_registers::Group::second, place_, true); }
        /// Called before the firmware learns the level, for a peripheral that works lazily.
        std::function<void()> catch_up = [] {};
        /// Called when the firmware has written data.
        std::function<void()> written = [] {};

        std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
        Word128 read128(std::uint64_t offset) override {
            return {read(offset, 8), read(offset, 8)};
        }
        void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

      private:
        std::uint64_t register_at(std::uint64_t offset) const;
        void report();

        Shim& shim_;
        const zeph::board::ShimChannel& place_;
        std::deque<std::uint8_t> fifo_;
        std::size_t size_ = 0, threshold_ = 0; ///< bytes
        bool burst_has_ended_ = false;
    };

    Shim(Coprocessor& coprocessor, Wrapper& wrapper, const zeph::board::ShimBlock& block);
    Channel& add(const zeph::board::ShimChannel& place);

    std::uint64_t read(std::uint64_t offset, unsigned bytes) override;
    void write(std::uint64_t offset, unsigned bytes, std::uint64_t value) override;

  private:
    struct Interrupts {
        std::uint32_t raised = 0, enabled = 0;
    };
    /// Its registers' offsets go into `within`.
    Interrupts& interrupts_at(std::uint64_t offset, std::uint64_t& within);
    void raise(shim_registers::Group group, const zeph::board::ShimChannel& place, bool level);
    void report();

    Coprocessor& coprocessor_;
    Wrapper& wrapper_;
    const zeph::board::ShimBlock& block_;
    std::deque<Channel> channels_;
    Interrupts interrupts_[std::size(shim_registers::groups)][2];
};

} // namespace chip::hub
