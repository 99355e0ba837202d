#include "pellum/buffers/CBufferProxy.h"

#include "pellum/check.h"

void CBufferProxy::SetRef(CBuffer* ref) {
    PELLUM_CHECK(ASSERT, ref);
    refBuf_ = ref;
    refBuf_->Retain();
}

void CBufferProxy::Retain(bool a, bool b) {
    PELLUM_CHECK(ASSERT, refBuf_);
    refBuf_->Retain(a, b);
    CBuffer::Retain(a, b);
}

void CBufferProxy::Release(bool a, bool b) {
    PELLUM_CHECK(ASSERT, refBuf_);
    // Once the count is down the proxy may show another buffer, and once the shown buffer is
    // released its memory is no longer ours to write back to.
    CBuffer* const shown = refBuf_;
    const Dropped dropped = Drop();
    const bool ok = dropped.held;
    PELLUM_CHECK(ASSERT, ok == true, return void());
    shown->Release(a, b);
    Finish(dropped);
}
