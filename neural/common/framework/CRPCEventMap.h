#pragma once
// The messages that the host hasn't handed back yet, and who waits for each. Not thread-safe: the
// back channel's task uses it.

#include "neural/common/misc/resources.h"
#include "pellum/containers/CFifo.h"

class CRPCEventMap {
  public:
    /// What happens at the host's answer.
    struct Waiter {
        SEMA semaphore = 0;
        std::uint32_t* length = nullptr; ///< gets a file's
        bool* succeeded = nullptr;
    };
    struct Element {
        std::uint16_t id = 0;
        bool dirty = false; ///< in use
        std::uint32_t tag = 0;
        std::uint64_t timeCode = 0;
        Waiter waiter;
    };

    explicit CRPCEventMap(std::size_t size);
    ~CRPCEventMap();

    /// With a new tag; null when all are in use.
    Element* Take(std::uint16_t id, const Waiter& waiter);
    void Return(Element* element);

  private:
    const std::size_t size_;
    const std::unique_ptr<Element[]> elements_;
    CFifo free_;
    std::uint16_t sequence_ = 0;
};
