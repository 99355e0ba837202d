#pragma once
// A zero-filled array from the heap that goes with its owner.

#include "pellum/check.h"
#include "pellum/make.h"

#include <new>
#include <utility>

template <typename T>
class HeapArray {
  public:
    HeapArray() = default;
    /// Is null when there is no room.
    HeapArray(std::size_t count, std::nothrow_t) : data_(new (std::nothrow) T[count]()) {}
    /// `check` is what the firmware stops with when there is no room.
    HeapArray(std::size_t count, pellum::Need check)
        : data_(pellum::create_array<T>(check, count)) {}
    ~HeapArray() { delete[] data_; }
    HeapArray(HeapArray&& other) : data_(std::exchange(other.data_, nullptr)) {}
    HeapArray& operator=(HeapArray&& other) {
        std::swap(data_, other.data_);
        return *this;
    }

    explicit operator bool() const { return data_ != nullptr; }
    T* get() const { return data_; }
    T& operator[](std::size_t index) const { return data_[index]; }

  private:
    T* data_ = nullptr;
};
