#include "pellum/tasks/CRTOSObjectPool.h"

#include "pellum/check.h"
#include "pellum/make.h"

#include <algorithm>

void CRTOSObjectPool::Start(long first, std::size_t count) {
    PELLUM_CHECK(PRE, queue_ != 0);
    tot_ = count;
    watermark_ = 0;
    array_ = pellum::create_array<long>("array_ != 0", count);
    for (std::size_t i = 0; i < count; ++i)
        array_[i] = first + static_cast<long>(i);
    pellum::queue(queue_).define(sizeof(long), count, array_, count);
}

void CRTOSObjectPool::Stop() {
    PELLUM_CHECK(PRE, queue_ != 0);
    PELLUM_CHECK(PRE, pellumQueueCount(queue_) == tot_, (void)0); // all are back
    delete[] array_;
    array_ = nullptr;
    tot_ = 0;
}

CRTOSObjectPool::~CRTOSObjectPool() { PELLUM_CHECK(PRE, tot_ == 0, (void)0); }

long CRTOSObjectPool::ObjectAcquire() {
    PELLUM_CHECK(PRE, queue_ != 0);
    long number = 0;
    if (!pellum::queue(queue_).take(&number)) return 0;
    watermark_ = std::max(watermark_, static_cast<std::uint32_t>(tot_ - Available()));
    return number;
}

int CRTOSObjectPool::ObjectReturn(long number) {
    PELLUM_CHECK(PRE, queue_ != 0);
    return pellum::queue(queue_).put(&number) ? 0 : -1;
}

std::size_t CRTOSObjectPool::Available() const { return pellumQueueCount(queue_); }

int CRTOSObjectPool::Info() const {
    const PellumPrinter print = Outputter();
    const std::size_t free = Available();
    CObject::Info();
    print("  pool = %d\n", static_cast<int>(tot_));
    print("  in-use = %zu, watermark = %zu\n", tot_ - free, std::size_t{watermark_});
    return print("  free = %zu\n", free);
}
