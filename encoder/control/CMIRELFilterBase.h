#pragma once

#include <cstdint>

#include "pellum/filters/CFilter.h"

// An object of the encoder that has a task.
class CMIRELFilterBase : public CFilter {
  public:
    CMIRELFilterBase(const char* name, CObject* parent, int priority, size_t inputs, size_t outputs)
        : CFilter(name, parent, priority, inputs, outputs, 0) {}

  protected:
    // A data message of a kind and its payload. Doesn't wait: -1 when the pipe is full.
    int SendNotification(size_t pipeIndex, uint32_t kind, const void* payload, uint8_t length);
};
