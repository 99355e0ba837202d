#pragma once
// A bounded queue of pointers. Not thread-safe: a container is used by one task, or under its
// owner's lock. Null can't be stored, it stands for "empty".

#include "pellum/objects/CObjectBase.h"

#include <cstddef>

class CFifo : public CObjectBase {
  public:
    explicit CFifo(std::size_t entries);
    ~CFifo() override; ///< empty again

    int Put(const void* value); ///< -1: full
    void* Get();                ///< the oldest
    /// Leaves it there; 0 is the oldest, null comes from behind the newest.
    void* PeekByIndex(std::size_t n) const;
    void Flush();
    std::size_t Size() const { return count_; }

  protected:
    /// Takes one out of the middle.
    void* Remove(std::size_t n);

  private:
    std::size_t Place(std::size_t n) const; ///< where the n-th oldest stands

    const void** values_;
    std::size_t entries_;
    std::size_t first_ = 0;
    std::size_t count_ = 0;
};
