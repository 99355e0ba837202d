#pragma once
// Without a host the firmware answers its own requests for shared memory, from a heap over memory
// that stands for the host's.

#include "pellum/link/CChannelManager.h"
#include "pellum/memory/heap.h"

/// Makes that heap. Null without memory.
sGeneralHeap* sm_init(void* base, std::size_t size);
void* sm_malloc(std::size_t size);
void sm_free(void* pointer);

/// Answers on the host's side of "SHAREDMALLOC".
class CSharedMemoryHost final : public CObject {
  public:
    CSharedMemoryHost(const char* name, CObject* parent, int priority, CChannelManager* chMan,
                      std::size_t index);
    ~CSharedMemoryHost() override;

  private:
    void Run();
    void Answer();

    CChannelManager* const chMan_;
    ServiceTask task_;
    sIOPChannel* ch_;
};
