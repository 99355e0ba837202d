#pragma once
// One direction of a peripheral's channel in DMA-I/O: the registers of its shim, the FIFO, and the
// peripheral at the far end, which takes or gives its bytes at its own speed.

#include "chip/device.h"
#include "dmaio/board.h"

#include <span>
#include <vector>

namespace chip {

enum class DmaDirection : std::uint8_t { from_device, to_device };

class DmaChannel final : private Alarm {
  public:
    /// `service` is the shim's wish for service.
    DmaChannel(DmaDirection direction, Clock& clock, Line& service);
    ~DmaChannel() override;
    DmaChannel(const DmaChannel&) = delete;
    DmaChannel& operator=(const DmaChannel&) = delete;

    // --- the peripheral's side ---
    /// Time for a byte, in counter ticks. With `halted` it waits.
    void set_pace(std::uint32_t ticks_per_byte);
    static constexpr std::uint32_t halted = 0;
    /// Moves so many bytes at once, whatever the pace, if there are as many.
    void hurry(std::size_t bytes);
    /// What the firmware sent since the last call and has left the FIFO.
    std::vector<std::byte> take();
    /// What the peripheral sends as soon as the FIFO has room.
    void give(std::span<const std::byte> bytes);
    /// Bytes that the peripheral still has to send.
    std::size_t waiting() const { return bytes_.size() - first_ - held_; }

    // --- the firmware's side ---
    std::uint32_t read(std::uint32_t offset);
    void write(std::uint32_t offset, std::uint32_t value);
    std::uint64_t read_data(unsigned bytes);
    void write_data(unsigned bytes, std::uint64_t value);
    /// As after power was lost; the peripheral keeps what it has.
    void reset();

    std::uint64_t target() const { return target_; }
    /// Its part of the block's FIFO memory while it runs, in bytes.
    std::uint32_t fifo_begin() const { return (fifo_ & 0xffff) * 4; }
    std::uint32_t fifo_size() const { return runs_ ? (fifo_ >> 16) * 4 : 0; }

  private:
    void ring() override;
    bool gives() const { return direction_ == DmaDirection::from_device; }
    std::size_t room() const { return fifo_size() - held_; }
    /// What could be moved if the peripheral were fast enough.
    std::size_t movable() const;
    void move(std::size_t count);
    void move();
    void empty_fifo();
    std::uint32_t level() const;
    std::uint64_t next_service() const;
    /// Brings the FIFO to the present time, then reports.
    void update();
    void report();

    const DmaDirection direction_;
    Clock& clock_;
    Line& service_;

    std::uint64_t target_ = 0;
    std::uint32_t fifo_ = 0, threshold_ = 0;
    bool runs_ = false, asks_ = false;

    // Bytes stay where they are while they move. Of those on their way to the device the last ones
    // are in the FIFO, of those from it the first ones.
    std::vector<std::byte> bytes_;
    std::size_t first_ = 0;              ///< those before have been read
    std::size_t held_ = 0;               ///< in the FIFO
    std::uint32_t pace_ = 24;            ///< a microsecond
    std::uint64_t moved_at_ = 0;         ///< until then the peripheral has done its work
    std::uint64_t alarm_ = Clock::never; ///< it may ring early, that does no harm and is cheaper
};

} // namespace chip
