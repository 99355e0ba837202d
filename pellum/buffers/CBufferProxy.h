#pragma once
// A buffer whose planes are windows into another buffer's. Whoever holds it holds the other one,
// too.

#include "pellum/buffers/CBuffer.h"

class CBufferProxy final : public CBuffer {
  public:
    using CBuffer::CBuffer;

    /// The buffer that it shows on this trip; takes a reference on it.
    void SetRef(CBuffer* ref);
    void Retain(bool a = false, bool b = false) override;
    void Release(bool a = false, bool b = false) override;

  private:
    CBuffer* refBuf_ = nullptr;
};
