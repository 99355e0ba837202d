#pragma once
// Lens-shading correction that also sees the statistics' thumbnails, to choose a profile by.

#include "camera/filters/Algorithm/LensShading/CLSC.h"

class CLSC2 final : public CLSC {
  public:
    CLSC2(const char* name, CObject* parent, int priority);

    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
};
