#pragma once
// The drivers of a DMA shim and of its channels. Thread context, but for the level and transfers.

#include "alwayson/board.h"
#include "alwayson/kernel/device.h"
#include "alwayson/kernel/shim_registers.h"
#include "kernel/interrupts/handlers.h"

#include <span>

/// The general operations, as peripherals' drivers call them.
inline constexpr std::uint32_t KOR_DEV_INIT = KOR_DEV_START, KOR_DEV_RESET = KOR_DEV_RESTART;
inline constexpr std::uint32_t KOR_DEV_IDLE = KOR_DEV_HIBERNATE, KOR_DEV_WAKE = KOR_DEV_RESUME;

/// A channel's own. Its KOR_DEV_INIT takes the controller as the argument.
enum kor_shim_operation : std::uint32_t {
    /// Argument: a kor_interrupt_handler; out: its argument. It is called when the threshold is
    /// reached, and then not again before the next transfer.
    KOR_SHIM_ENABLE = 20,
    KOR_SHIM_DISABLE = 21,
    KOR_SHIM_ENABLE_SECOND = 22, ///< likewise, but called once
    KOR_SHIM_DISABLE_SECOND = 23,
    KOR_SHIM_SET_THRESHOLD = 24,  ///< argument: bytes
    KOR_SHIM_GET_FIFO_LEVEL = 25, ///< stores the bytes, in 32 bits
};

enum kor_transfer_direction : std::uint32_t { KOR_XFER_MEM_TO_DEV, KOR_XFER_DEV_TO_MEM };

inline kor_status KOR_dev_control(kor_device* device, std::uint32_t operation,
                                  std::uint64_t argument, void* out) {
    return KOR_DEV_CALL("device", kor_dispatch, device, operation, argument, out);
}

class dev_shim_channel;

class dev_shim : public kor_hub_device<dev_shim> {
  public:
    constexpr explicit dev_shim(const zeph::board::ShimBlock& block)
        : kor_hub_device(block.address, shim_registers::controller_size), block_(block) {}

    kor_status dispatch(std::uint32_t operation, std::uint64_t argument, void* out);

  private:
    friend class dev_shim_channel;
    using Direction = shim_registers::Direction;
    using Group = shim_registers::Group;

    kor_status start();
    void set_running(bool runs);
    std::uint32_t interrupts(Group group, Direction direction) const {
        return shim_registers::interrupts(block_.index, group, direction);
    }
    dev_shim_channel*& channel(Direction direction, std::uint32_t number) {
        return channels_[static_cast<std::size_t>(direction)][number];
    }
    void serve(Group group);
    void stop_for_unavailable() const;
    std::size_t dump(std::span<std::byte> room) const;

    const zeph::board::ShimBlock& block_;
    dev_shim_channel* channels_[2][zeph::board::shim_channels] = {};
    std::uint32_t pool_used_ = 0; ///< bytes
};

class dev_shim_channel : public kor_hub_device<dev_shim_channel> {
  public:
    constexpr explicit dev_shim_channel(const zeph::board::ShimChannel& place)
        : kor_hub_device(place.address, shim_registers::channel_size), place_(place),
          direction_(static_cast<Direction>(place.transmits)), threshold_(place.threshold) {}

    kor_status dispatch(std::uint32_t operation, std::uint64_t argument, void* out);
    /// Moves as much as the FIFO holds, or has room for.
    kor_status transfer(kor_transfer_direction direction, std::span<std::byte> buffer,
                        std::size_t* moved);

  private:
    friend class dev_shim;
    using Direction = shim_registers::Direction;
    using Group = shim_registers::Group;

    struct Listener {
        kor_interrupt_handler callback = nullptr;
        void* argument = nullptr;
        bool is_enabled = false;
    };

    kor_status start(dev_shim* owner);
    kor_status stop();
    kor_status listen(Group group, std::uint64_t callback, void* argument);
    kor_status set_threshold(std::uint64_t bytes);
    void set_enabled(Group group, bool enabled);
    void arm(Group group, bool armed) const;
    void restore();
    std::uint32_t at(std::uint32_t offset) const {
        return shim_registers::block(direction_) + offset;
    }
    Listener& listener(Group group) { return listeners_[static_cast<std::size_t>(group)]; }

    const zeph::board::ShimChannel& place_;
    const Direction direction_;
    dev_shim* owner_ = nullptr;
    std::uint32_t threshold_;       ///< bytes
    std::uint32_t fifo_offset_ = 0; ///< words
    Listener listeners_[2];
};

inline kor_status KOR_dev_transfer(dev_shim_channel* channel, kor_transfer_direction direction,
                                   std::span<std::byte> buffer, std::size_t* moved) {
    return channel->transfer(direction, buffer, moved);
}
