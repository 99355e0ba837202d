#include "pellum/containers/CIndexPool.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

namespace {
// In the queue an index stands one higher, as null can't be stored.
const void* stored(std::size_t index) { return reinterpret_cast<const void*>(index + 1); }
std::size_t index_of(const void* value) { return reinterpret_cast<std::size_t>(value) - 1; }
} // namespace

CIndexPool::CIndexPool(std::size_t entries) : CFifo(entries), entries_(entries) {
    debugLevel_ = 10;
    Fill();
}

CIndexPool::~CIndexPool() {
    PELLUM_CHECK(PRE, outstanding_ == 0, (void)0);
    Flush();
}

void CIndexPool::Fill() {
    for (std::size_t index = 0; index < entries_; ++index)
        Put(stored(index));
}

std::size_t CIndexPool::Get() {
    const void* const value = CFifo::Get();
    if (value == nullptr) return invalidIndex;
    ++outstanding_;
    return index_of(value);
}

int CIndexPool::Return(std::size_t index) {
    if (index == invalidIndex) {
        PELLUM_ERROR(debugLevel_, "Invalid Index");
        return -1;
    }
    if (index >= entries_) {
        PELLUM_ERROR(debugLevel_, "index exceed the entries range : %zu %zu", index, entries_);
        return -1;
    }
    if (Put(stored(index)) != 0) return -1;
    --outstanding_;
    return 0;
}

void CIndexPool::Reset() {
    Flush();
    Fill();
    outstanding_ = 0;
}
