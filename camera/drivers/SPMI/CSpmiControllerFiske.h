#pragma once

#include "camera/drivers/SPMI/CSpmiController.h"

class CSpmiControllerFiske final : public CSpmiController {
  public:
    using CSpmiController::CSpmiController;
};
