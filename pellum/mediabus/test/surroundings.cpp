#include "pellum/mediabus/test/surroundings.h"

#include "arch/round_up.h"
#include "pellum/link/CSharedMemory.h"
#include "pellum/profile.h"

#include <gmock/gmock.h>
#include <sys/mman.h>

using namespace pellum::test;

void* CSharedMemory::Malloc(std::size_t size, std::uint32_t tag, std::uint32_t* pHandler,
                            eCacheMode) {
    static std::uint32_t next = host::first_handle;
    EXPECT_EQ(tag, 0x4550534du);
    if (size > host::block_size) return nullptr;
    *pHandler = next++;
    ++host::blocks;
    return std::malloc(size);
}
void CSharedMemory::Free(void* pointer) {
    --host::blocks;
    std::free(pointer);
}
void* CSharedMemory::Remap(std::uint32_t handle, std::size_t* pSize) {
    if (handle == host::unknown_handle) return nullptr;
    ++host::blocks;
    return std::malloc(*pSize = host::block_size);
}
void CSharedMemory::UnRemap(void* pointer) { Free(pointer); }

namespace pellum::test {

Bytes pattern(std::size_t size, unsigned seed) {
    Bytes bytes(size);
    for (std::size_t i = 0; i < size; ++i)
        bytes[i] = static_cast<std::byte>(i * 7 + seed);
    return bytes;
}

std::uint32_t& far_register() {
    static std::uint32_t* const word = [] {
        constexpr std::uintptr_t span = 1ull << 32, page = 4096;
        void* const space =
            mmap(nullptr, 2 * span, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
        const auto start = arch::round_up(reinterpret_cast<std::uintptr_t>(space), span);
        auto* const place = reinterpret_cast<std::uint32_t*>(start | 0xf1400000);
        EXPECT_EQ(mprotect(place, page, PROT_READ | PROT_WRITE), 0);
        return place;
    }();
    return *word;
}

void expect_fault(const std::string& text, const std::function<void()>& body, const char* instead) {
    SCOPED_TRACE(text);
    if (profile.strict) {
        EXPECT_THAT(stop_of(body), testing::HasSubstr(text));
    } else {
        run(body);
        EXPECT_THAT(log(), testing::HasSubstr(instead != nullptr ? instead : text));
    }
}

} // namespace pellum::test
