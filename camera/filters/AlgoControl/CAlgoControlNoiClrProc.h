#pragma once
// The blocks for noise and colour.

#include "camera/filters/AlgoControl/CAlgoControlProcBase.h"

class CAlgoControlNoiClrProc final : public CAlgoControlProcBase {
  public:
    using CAlgoControlProcBase::CAlgoControlProcBase;

    int HITHBufferSizeGet(std::size_t ch, std::uint32_t* size) {
        return Forward(&CAlgoControl::HITHBufferSizeGet, ch, size);
    }
};
