#pragma once
// A curve for the black level that the host loads in place of a sensor's own: the number of points,
// then index and weight of each in turn, then the switch. It is read back the same way. While it is
// switched on it can't be changed.
//
// Commands write it and frames read it, on different tasks.

#include "camera/common/HeapArray.h"
#include "camera/common/PooledMutex.h"
#include "camera/records/tuning.h"

class BlackLevelOverride {
  public:
    enum Property : unsigned int { ENABLE = 0xC00, COUNT = 0xC01, ELEMENT = 0xC02 };

    void Write(unsigned int property, unsigned int value);
    /// Leaves `value` alone where there is no answer.
    void Read(unsigned int property, unsigned int* value);

    /// Linear between the points, level beyond them; of `own` while the override is off.
    short At(std::uint32_t x, const sBLCTuningCurvePoint* own) const;

  private:
    void CountSet(unsigned int count);

    PooledMutex mutex_;
    HeapArray<std::uint16_t> indices_;
    HeapArray<std::int16_t> weights_;
    std::uint32_t numElements_ = 0;
    std::uint32_t writeCursor_ = 0, readCursor_ = 0; ///< two steps for a point
    bool overrideEnabled_ = false;
};
