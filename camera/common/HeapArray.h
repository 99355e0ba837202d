#pragma once
// A zero-filled array from the heap that goes with its owner.

#include "pellum/check.h"

#include <new>
#include <utility>

template <typename T>
class HeapArray {
  public:
    HeapArray() = default;
    /// `check` is what the firmware stops with when there is no room.
    HeapArray(std::size_t count, const char* check) : data_(new (std::nothrow) T[count]()) {
        PELLUM_CHECK_TEXT(ASSERT, check, data_ != nullptr);
    }
    ~HeapArray() { delete[] data_; }
    HeapArray(HeapArray&& other) : data_(std::exchange(other.data_, nullptr)) {}
    HeapArray& operator=(HeapArray&& other) {
        std::swap(data_, other.data_);
        return *this;
    }

    T* get() const { return data_; }
    T& operator[](std::size_t index) const { return data_[index]; }

  private:
    T* data_ = nullptr;
};
