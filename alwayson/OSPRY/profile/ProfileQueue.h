#pragma once
// A ring of trace records that keeps the newest. Not thread-safe: the caller masks interrupts.

#include "alwayson/profile_wire.h"

#include <span>

class ProfileQueue {
  public:
    ProfileQueue() = default;
    /// One of the slots always stays free.
    explicit ProfileQueue(std::span<OSPRYProfileRecord> slots) : slots_(slots) {}

    std::size_t slots() const { return slots_.size(); }
    std::size_t count() const { return write_ - read_ + (write_ < read_ ? slots() : 0); }
    /// The oldest records, as far as they lie in one piece.
    std::span<const OSPRYProfileRecord> front() const {
        return slots_.subspan(read_, (write_ < read_ ? slots() : write_) - read_);
    }

    void push(const OSPRYProfileRecord& record) {
        if (slots_.empty()) return;
        slots_[write_] = record;
        write_ = (write_ + 1) % slots();
        if (write_ == read_) drop(1);
    }
    void drop(std::size_t records) { read_ = (read_ + records) % slots(); }

  private:
    std::span<OSPRYProfileRecord> slots_{};
    std::size_t write_ = 0, read_ = 0;
};
