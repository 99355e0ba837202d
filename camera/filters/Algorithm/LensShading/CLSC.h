#pragma once
// What other tasks ask of a channel's lens-shading correction.

#include "camera/bases/CAFilterBase.h"

enum eCLSCOutput : std::uint32_t {
    CLSC_OUTPUT_0,
};
enum eCLSCPool : std::uint32_t {
    CLSC_POOL_0,
};

class CLSC : public CAFilterBase {
  public:
    CLSC(const char* name, CObject* parent, int priority)
        : CAFilterBase(name, parent, priority, 2, 1, 1) {}
};
