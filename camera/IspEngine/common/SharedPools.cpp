/*
 * Hands out one shared block from front to back, through its cached address. The owner adds up
 * SizeOf() for the pools it plans, creates the block with that total, and then calls Take() and
 * Pool(). CheckAllUsed() at the end proves that plan and use agree.
 */
#include "camera/IspEngine/common/SharedPools.h"

#include "arch/cache.h"
#include "arch/processor.h"
#include "camera/IspEngine/common/shared_memory.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/make.h"
#include "platform/lindu/memory.h"

std::size_t SharedPools::SizeOf(std::size_t bufferSize, std::size_t depth) {
    return CBufferPoolStatic::PoolSizeGet(depth, 1, &bufferSize, &alignment);
}

SharedPools::SharedPools(std::size_t size, std::uint32_t tag)
    : shareMemorySize(size), pSharedMemory(isp::shared_memory(size, tag)),
      cached_(reinterpret_cast<std::byte*>(
          BSP_SHARED_CACHED_VIRTUAL_VP(reinterpret_cast<std::uintptr_t>(pSharedMemory)))) {
    PELLUM_CHECK(ASSERT, NULL != pSharedMemory);
}

SharedPools::~SharedPools() {
    // No dirty line may reach the memory once it is the host's again.
    arch::data_cache_range(arch::CacheOperation::clean_invalidate,
                           reinterpret_cast<std::uintptr_t>(cached_), shareMemorySize);
    // The cache operation has to be complete before the block is given back.
    arch::barrier();
    CSharedMemory::Free(pSharedMemory);
}

std::byte* SharedPools::Take(std::size_t size) {
    // Adds no padding. With 128 bytes used, Take(64) raises the count to 192 and answers offset
    // 128.
    usedMemorySize += size;
    return cached_ + usedMemorySize - size;
}

std::unique_ptr<CBufferPoolStatic> SharedPools::Pool(const char* check, const char* name,
                                                     std::size_t bufferSize, std::size_t depth) {
    // The same sum as in the owner's plan, so the pool takes exactly its share.
    const std::size_t size = SizeOf(bufferSize, depth);
    return pellum::make<CBufferPoolStatic>(check, name, nullptr, static_cast<void*>(Take(size)),
                                           size, depth, std::size_t{1}, &bufferSize, &alignment);
}

// Equality catches both an overrun and a remainder.
void SharedPools::CheckAllUsed() const { PELLUM_CHECK(ASSERT, usedMemorySize == shareMemorySize); }
