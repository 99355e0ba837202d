#pragma once
// The stabiliser's controllers that are the same for every module: matrices for one axis, and no
// more. The first state integrates the error.

#include "camera/numerics/state_space.h"

class COisControllerPositionStabilization {
  public:
    struct Row {
        const char* label;
        const StateSpace* matrices;
    };
    static constexpr unsigned versions = 9;
    /// The row of one axis, 0 or 1. A version that isn't a row stands for the first.
    static const Row& Find(unsigned version, unsigned axis);

    explicit COisControllerPositionStabilization(const Row& row) : row_(&row) {}

    /// The drive, from where the lens should be and where it is.
    float run(float target, float measured) {
        const float inputs[] = {target, measured};
        return memory_.Step(*row_->matrices, inputs);
    }
    void reset() { memory_ = {}; }
    const char* getLabel() const { return row_->label; }

  private:
    const Row* row_;
    StateSpaceMemory memory_;
};
