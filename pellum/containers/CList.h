#pragma once
// A queue that gives up any of its entries.

#include "pellum/containers/CFifo.h"

class CList final : public CFifo {
  public:
    using CFifo::CFifo;
    /// 0 is the oldest; null when there is none.
    void* RemoveByIndex(std::size_t n) { return Remove(n); }
};
