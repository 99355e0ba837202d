#pragma once
// The back-end scalers.

#include "camera/filters/AlgoControl/CAlgoControlProcBase.h"

class CAlgoControlBESProc final : public CAlgoControlProcBase {
  public:
    using CAlgoControlProcBase::CAlgoControlProcBase;
};
