#pragma once

#include "pellum/filters/CFilter.h"

#include <cstdint>

/// An object of the encoder that has a task.
class CMIRELFilterBase : public CFilter {
  public:
    CMIRELFilterBase(const char* name, CObject* parent, int priority, std::size_t inputs,
                     std::size_t outputs)
        : CFilter(name, parent, priority, inputs, outputs, 0) {}

  protected:
    /// A data message of a kind and its payload. Doesn't wait: -1 when the pipe is full.
    int SendNotification(std::size_t pipeIndex, std::uint32_t kind, const void* payload,
                         std::uint8_t length);
};
