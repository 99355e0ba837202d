/*
 * Lets the host replace a sensor's black level curve and works out levels from whichever curve is
 * in force. CountSet() makes room and rewinds the write cursor, Write() fills in the points one
 * value at a time, and the switch then makes At() use them. The mutex guards the arrays, the
 * count, both cursors and the switch.
 */
#include "camera/devices/BlackLevelOverride.h"

namespace {

constexpr unsigned int most_points = 0xFFFF;

// Finds the first point at or above x. The point before it is then below x, so the divisor is at
// least 1, even with repeated indices. Between 100 with weight 10 and 200 with weight 30, x = 150
// gives (10 * 50 + 30 * 50) / 100 = 20.
short interpolate(std::uint32_t x, std::size_t numElements, const std::uint16_t* indices,
                  const std::int16_t* weights) {
    PELLUM_CHECK(ASSERT, (numElements > 0) && indices && weights);
    const std::size_t last = numElements - 1;
    if (x <= indices[0]) return weights[0];
    if (x >= indices[last]) return weights[last];
    std::size_t i = 1;
    while (x > indices[i])
        ++i;
    const std::int64_t below = x - indices[i - 1], above = indices[i] - x;
    return static_cast<short>((weights[i - 1] * above + weights[i] * below) / (below + above));
}

} // namespace

short BlackLevelOverride::At(std::uint32_t x, const sBLCTuningCurvePoint* own) const {
    const CScopedLock lock(mutex_);
    if (overrideEnabled_) return interpolate(x, numElements_, indices_.get(), weights_.get());
    // With neither curve there are no points, and the check in interpolate() fails.
    if (own == nullptr) return interpolate(x, 0, nullptr, nullptr);
    return interpolate(x, own->count, own->indices, own->weights);
}

void BlackLevelOverride::Write(unsigned int property, unsigned int value) {
    // Leaves before the lock is taken, for CountSet() takes it itself.
    if (property == COUNT) return CountSet(value);
    const CScopedLock lock(mutex_);
    // Without points the switch stays off, so At() never meets an empty override.
    if (property == ENABLE) overrideEnabled_ = value != 0 && numElements_ != 0;
    if (property != ELEMENT || overrideEnabled_ || writeCursor_ >= 2 * numElements_) return;
    // Even steps are indices, odd ones weights: step 5 is the weight of point 2.
    if (writeCursor_ % 2 == 0)
        indices_[writeCursor_ / 2] = static_cast<std::uint16_t>(value);
    else
        weights_[writeCursor_ / 2] = static_cast<std::int16_t>(value);
    ++writeCursor_;
}

void BlackLevelOverride::CountSet(unsigned int count) {
    // The heap is asked, and gets the old arrays back, outside the lock: a frame may wait for it.
    // The new ones are zeroed, for the host may switch on before it has written all points.
    HeapArray<std::uint16_t> indices;
    HeapArray<std::int16_t> weights;
    if (count <= most_points) {
        indices = {count, std::nothrow};
        weights = {count, std::nothrow};
    }
    const CScopedLock lock(mutex_);
    if (overrideEnabled_) return;
    if (count > numElements_) {
        std::swap(indices_, indices);
        std::swap(weights_, weights);
    }
    // After a failed allocation or a count above 0xFFFF, empty arrays have been swapped in, and
    // the override has no points.
    numElements_ = indices_ && weights_ ? count : 0;
    writeCursor_ = 0;
}

void BlackLevelOverride::Read(unsigned int property, unsigned int* value) {
    const CScopedLock lock(mutex_);
    if (property == ENABLE) {
        *value = overrideEnabled_;
    } else if (property == COUNT) {
        *value = numElements_;
        // Asking for the count starts the reading of points anew.
        readCursor_ = 0;
    } else if (property == ELEMENT && readCursor_ < 2 * numElements_) {
        const std::size_t point = readCursor_ / 2;
        *value = readCursor_++ % 2 == 0 ? int{indices_[point]} : int{weights_[point]};
    }
}
