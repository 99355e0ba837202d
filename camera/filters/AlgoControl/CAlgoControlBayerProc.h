#pragma once
// The blocks that work on raw pixels.

#include "camera/filters/AlgoControl/CAlgoControlProcBase.h"

class CAlgoControlBayerProc final : public CAlgoControlProcBase {
  public:
    using CAlgoControlProcBase::CAlgoControlProcBase;
};
