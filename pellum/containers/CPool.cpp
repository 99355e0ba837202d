#include "pellum/containers/CPool.h"

#include "arch/round_up.h"
#include "pellum/check.h"
#include "pellum/make.h"

CPool::CPool(int count, std::size_t size, std::size_t alignment)
    : CFifo(static_cast<std::size_t>(count)) {
    const std::size_t stride = arch::round_up(size, alignment);
    const std::size_t bytes = static_cast<std::size_t>(count) * (stride + alignment - 1);
    pool_ = pellum::create_array<std::byte>("pool_ != 0", bytes);
    std::byte* entry =
        pool_ + (alignment - reinterpret_cast<std::uintptr_t>(pool_) % alignment) % alignment;
    for (int i = 0; i < count; ++i, entry += stride)
        Put(entry);
}

CPool::~CPool() {
    PELLUM_CHECK(PRE, outstanding_ == 0, (void)0);
    Flush();
    delete[] pool_;
}

void* CPool::Get() {
    void* const entry = CFifo::Get();
    if (entry != nullptr) ++outstanding_;
    return entry;
}

int CPool::Return(const void* entry) {
    const int rc = Put(entry);
    if (rc == 0) --outstanding_;
    return rc;
}
