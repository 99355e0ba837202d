#pragma once

#include <array>
#include <atomic>
#include <cstdint>

namespace dmaio {

/// A queue of pointers with room for one less than it has slots. One side may be an interrupt
/// handler.
template <typename T, std::uint32_t slots>
class Ring {
    static_assert((slots & (slots - 1)) == 0);

  public:
    static constexpr std::uint32_t capacity = slots - 1;

    std::uint32_t size() const {
        return written_.load(std::memory_order_acquire) - read_.load(std::memory_order_acquire);
    }
    bool empty() const { return size() == 0; }
    bool full() const { return size() == capacity; }

    /// False when it is full.
    bool push(T* item) {
        if (full()) return false;
        const std::uint32_t at = written_.load(std::memory_order_relaxed);
        items_[at % slots] = item;
        written_.store(at + 1, std::memory_order_release);
        return true;
    }
    /// The oldest; null when it is empty.
    T* pop() {
        if (empty()) return nullptr;
        const std::uint32_t at = read_.load(std::memory_order_relaxed);
        T* const item = items_[at % slots];
        read_.store(at + 1, std::memory_order_release);
        return item;
    }
    /// Counts from the oldest.
    T* operator[](std::uint32_t index) const {
        return items_[(read_.load(std::memory_order_relaxed) + index) % slots];
    }

  private:
    std::array<T*, slots> items_{};
    std::atomic<std::uint32_t> written_ = 0;
    std::atomic<std::uint32_t> read_ = 0;
};

/// The latest items of many.
template <typename T, std::uint32_t slots>
class Recent {
  public:
    void add(const T& item) { items_[added_++ % slots] = item; }
    /// All places; those that were never used are zero.
    template <typename Function>
    void for_each_oldest_first(Function function) const {
        for (std::uint32_t i = 0; i < slots; ++i)
            function(items_[(added_ + i) % slots]);
    }

  private:
    static_assert((slots & (slots - 1)) == 0);
    std::array<T, slots> items_{};
    std::uint32_t added_ = 0;
};

} // namespace dmaio
