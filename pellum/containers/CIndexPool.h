#pragma once
// The numbers from 0 to `entries` - 1, each out once. The one that has been free longest goes out
// next. Not thread-safe.

#include "pellum/containers/CFifo.h"

class CIndexPool final : public CFifo {
  public:
    static constexpr std::size_t invalidIndex = SIZE_MAX;

    explicit CIndexPool(std::size_t entries);
    ~CIndexPool() override; ///< all are back

    std::size_t Get(); ///< invalidIndex: none left
    int Return(std::size_t index);
    void Reset(); ///< all are free again, whoever has them
    std::size_t Outstanding() const { return outstanding_; }

  private:
    using CFifo::Put;
    void Fill();

    std::size_t entries_;
    std::size_t outstanding_ = 0;
};
