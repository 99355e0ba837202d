#pragma once
// What everything in the framework has: a debug level that gates its logging, and a hook for things
// that only one class knows. Containers and buffers are no more than this; named objects of the
// tree are a CObject.

#include <cstdint>

class CObjectBase {
  public:
    explicit CObjectBase(int level = 0) : debugLevel_(level) {}
    virtual ~CObjectBase() = default;
    CObjectBase(const CObjectBase&) = delete;
    CObjectBase& operator=(const CObjectBase&) = delete;

    /// Returns the previous level.
    virtual int DbgLevelSet(int level) {
        const int previous = debugLevel_;
        debugLevel_ = level;
        return previous;
    }
    virtual std::uint64_t SpecialFn(std::uint64_t, std::uint64_t, std::uint64_t, std::uint64_t) {
        return 0;
    }

  protected:
    int debugLevel_;
};
