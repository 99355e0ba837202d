#pragma once
// Notes of interrupts on their way to a work task: the framework's ring, with a work task's
// entries.

#include "neural/ssi/src/common/CWorkTask.h"
#include "pellum/containers/CInterruptBuffer.h"

class CEispInterruptBuffer {
  public:
    explicit CEispInterruptBuffer(std::size_t notes) : ring_("intBuf", nullptr, notes) {}

    bool Put(const _sIntInfo& note) { return ring_.Put({note.source, 0, note.data, 0}); }
    bool Get(_sIntInfo* note) {
        sInterruptBufferNode node;
        if (!ring_.Get(&node)) return false;
        *note = {node.data, node.source};
        return true;
    }

  private:
    CInterruptBuffer ring_;
};
