#pragma once
// Auto-exposure for the infrared camera.

#include "camera/filters/Algorithm/3A/CAEVemra.h"

class CAEVemraIR final : public CAEVemra {
  public:
    CAEVemraIR(const char* name, CObject* parent, int priority, std::size_t channel,
               eAEMultiChUseCase useCase);
};
