#pragma once
// Memory that the host lends on request, over the channel "SHAREDMALLOC". One request at a time;
// the host answers in the same slot. Sizes are whole pages.

#include "pellum/link/CChannelManager.h"

/// How a block's tag goes to the host, and with it what the host does about caches.
enum eCacheMode : std::uint32_t { CACHE_MODE_LEGACY = 0, CACHE_MODE_PACKED = 1 };

class CSharedMemory final : public CObject {
  public:
    CSharedMemory(const char* name, CObject* parent, CChannelManager* chMan, std::size_t index);
    ~CSharedMemory() override;

    /// Null when the host refuses. `tag` is up to four characters, the first in the top byte;
    /// `pHandler` gets the host's name for the block.
    static void* Malloc(std::size_t size, std::uint32_t tag, std::uint32_t* pHandler = nullptr,
                        eCacheMode mode = CACHE_MODE_LEGACY);
    static void Free(void* pointer);
    /// The same where interrupts are still masked: they poll.
    static void* MallocSynchronous(std::size_t size, std::uint32_t tag);
    static void FreeSynchronous(void* pointer);
    /// A block that the host has already, by its name.
    static void* Remap(std::uint32_t handle, std::size_t* pSize);
    static void UnRemap(void* pointer);

    // 0, or -1 and the tag as it is.
    static int EncodeLegacy(std::uint32_t tag, std::uint32_t* word, eCacheMode mode);
    static int Encode5bPacking(std::uint32_t tag, std::uint32_t* word, eCacheMode mode);

    using CObject::Info;
    int Info() const override;

    static CSharedMemory* Instance() { return instance; }
    static CSharedMemory* instance;

  private:
    enum class Wait : std::uint8_t { asleep, polling };
    struct Message {
        std::uint32_t address;
        std::uint32_t size;
        std::uint32_t argument;
    };
    Message Ask(const Message& request, Wait wait);
    void* Take(const Message& answer, std::size_t size, Wait wait);
    static void* Allocate(std::size_t size, std::uint32_t word, std::uint32_t* pHandler, Wait wait);
    static void Release(void* pointer, Wait wait);

    CChannelManager* const chMan_;
    sIOPChannel* ch_ = nullptr;
    SEMA signal_;
    PELLUMMUTEX mutex_;
    std::size_t successful_ = 0;
    std::size_t outstanding_ = 0;
};
