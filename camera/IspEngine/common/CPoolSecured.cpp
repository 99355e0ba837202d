/*
 * Cuts one heap block into equal, aligned slots and keeps the addresses of the free ones in the
 * base FIFO. Get() and Return() move slots out and back and keep the count that the destructor
 * checks.
 */
#include "camera/IspEngine/common/CPoolSecured.h"

#include "arch/round_up.h"

CPoolSecured::CPoolSecured(int count, std::size_t size, std::size_t alignment)
    : CFifo(count), objectMallocSize(arch::round_up(size, alignment)), nbrOfObject(count),
      memory_(nbrOfObject * objectMallocSize + alignment - 1, "pool != 0") {
    // The spare alignment - 1 bytes leave room to move the start up: with alignment 64, a block at
    // 0x1010 has its first slot at 0x1040, 48 bytes in.
    const auto start = reinterpret_cast<std::uintptr_t>(memory_.get());
    pool = memory_.get() + (arch::round_up(start, alignment) - start);
    // Put() rather than Return(), so that the count of outstanding slots stays 0.
    for (std::uint32_t id = 0; id < nbrOfObject; ++id)
        Put(SlotOf(id));
}

CPoolSecured::~CPoolSecured() {
    PELLUM_CHECK(ASSERT, outstanding == 0);
    Flush();
}

void* CPoolSecured::Get() {
    void* const slot = CFifo::Get();
    if (slot != nullptr) ++outstanding;
    return slot;
}

int CPoolSecured::Return(const void* slot) {
    const int rc = Put(slot);
    if (rc == 0) --outstanding;
    return rc;
}

std::uint32_t CPoolSecured::IndexOf(const void* pLocalEntry) const {
    const std::size_t distance = static_cast<const std::byte*>(pLocalEntry) - pool;
    // Only the exact start of a slot passes.
    PELLUM_CHECK_TEXT(ASSERT, "0 ==((char*)pLocalEntry - (char*)pool)%objectMallocSize",
                      distance % objectMallocSize == 0);
    return static_cast<std::uint32_t>(distance / objectMallocSize);
}

void* CPoolSecured::SlotOf(std::uint32_t id) const {
    PELLUM_CHECK(ASSERT, id < nbrOfObject);
    return pool + objectMallocSize * id;
}
