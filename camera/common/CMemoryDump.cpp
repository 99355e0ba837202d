#include "camera/common/CMemoryDump.h"

#include "arch/cache.h"
#include "arch/round_up.h"
#include "arch/tag.h"
#include "pellum/check.h"
#include "pellum/link/CSharedMemory.h"

#include <algorithm>

CMemoryDump::CMemoryDump(const char* name, CObject* parent, std::uint64_t memSize)
    : CObject(name, parent) {
    constexpr std::uint32_t tag = arch::tag("MEMD");
    PELLUM_CHECK(PRE, memSize > 0);
    const std::size_t size = arch::round_up(memSize, arch::data_cache_line());
    auto* const buffer = static_cast<std::uint32_t*>(CSharedMemory::Malloc(size, tag));
    if (buffer != nullptr) words_ = {buffer, size / sizeof(*buffer)};
    std::ranges::fill(words_, 0);
    instance = buffer != nullptr ? this : nullptr;
}

CMemoryDump::~CMemoryDump() {
    if (instance == this) instance = nullptr; // first: freeing waits for the host
    if (!words_.empty()) CSharedMemory::Free(words_.data());
}

int CMemoryDump::Info() const {
    int result = 0;
    for (std::size_t i = 0; i < words_.size(); i += 4)
        result = Outputter()("  %08x : %08x %08x %08x %08x\n",
                             static_cast<unsigned>(i * sizeof(words_[0])), words_[i], words_[i + 1],
                             words_[i + 2], words_[i + 3]);
    return result;
}
