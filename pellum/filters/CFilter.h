#pragma once
// An IO object whose pins are simply counted. Its operations are called by other tasks and wait
// until the filter's own has done them.

#include "pellum/filters/CIOObject.h"

class CFilter : public CIOObject {
  public:
    using CIOObject::CIOObject;

    // Null unbinds. Answer 0.
    int BindInput(std::size_t pin, CPipe* pipe);
    int BindOutput(std::size_t pin, CPipe* pipe);
    int BindBufferPool(std::size_t pin, CBufferPool* pool);
};
