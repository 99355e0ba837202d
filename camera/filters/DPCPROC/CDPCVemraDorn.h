#pragma once
// The defect filter of this chip.

#include "camera/filters/DPCPROC/CDPCVemraCresk.h"

class CDPCVemraDorn final : public CDPCVemraCresk {
  public:
    using CDPCVemraCresk::CDPCVemraCresk;
};
