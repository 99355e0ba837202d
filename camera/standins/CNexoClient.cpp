// Stands in for the client until there is a link: buffers come straight from the host, which names
// them.

#include "camera/filters/nexo/CNexoClient.h"

#include "pellum/check.h"
#include "pellum/link/CSharedMemory.h"

CNexoClient::CNexoClient(const char* name, CObject* parent, int priority)
    : CFilter(name, parent, priority, 1, 1, 1) {
    instance = this;
}

CNexoClient::~CNexoClient() { instance = nullptr; }

void* CNexoClient::GetIpcSharedBuffer(std::uint64_t size, std::uint32_t& index) {
    constexpr std::uint32_t tag = 0x4E45584F; // "NEXO"
    void* const buffer = CSharedMemory::Malloc(size, tag, &index);
    PELLUM_CHECK_TEXT(ASSERT, "0", buffer != nullptr);
    return buffer;
}

int CNexoClient::ReturnIpcSharedBuffer(void* address, std::uint32_t) {
    CSharedMemory::Free(address);
    return 0;
}
