#include "pellum/containers/CFifo.h"

#include "pellum/check.h"
#include "pellum/make.h"

CFifo::CFifo(std::size_t entries) : entries_(entries) {
    PELLUM_CHECK(PRE, entries != 0, (void)0);
    values_ = pellum::create_array<const void*>("memory != 0", entries);
}

CFifo::~CFifo() {
    PELLUM_CHECK_TEXT(PRE, "head == 0", count_ == 0, (void)0);
    delete[] values_;
}

std::size_t CFifo::Place(std::size_t n) const {
    const std::size_t place = first_ + n;
    return place < entries_ ? place : place - entries_;
}

int CFifo::Put(const void* value) {
    if (count_ == entries_) return -1;
    values_[Place(count_++)] = value;
    return 0;
}

void* CFifo::Get() {
    void* const value = PeekByIndex(0);
    if (count_ == 0) return nullptr;
    first_ = Place(1);
    --count_;
    return value;
}

void* CFifo::PeekByIndex(std::size_t n) const {
    return n < count_ ? const_cast<void*>(values_[Place(n)]) : nullptr;
}

void* CFifo::Remove(std::size_t n) {
    if (n >= count_) return nullptr;
    void* const value = PeekByIndex(n);
    for (; n + 1 < count_; ++n)
        values_[Place(n)] = values_[Place(n + 1)];
    --count_;
    return value;
}

void CFifo::Flush() { count_ = 0; }
