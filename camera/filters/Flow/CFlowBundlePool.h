#pragma once
// The pool of the bundles that flows send to algorithm control. A bundle that comes back releases
// the buffers in it, whoever was the last to hold it.

#include "camera/records/flow_info.h"
#include "pellum/buffers/CBufferPoolStatic.h"

class CFlowBundlePool final : public CBufferPoolStatic {
  public:
    CFlowBundlePool(const char* name, CObject* parent, std::size_t buffers)
        : CBufferPoolStatic(name, parent, buffers, sizeof(sFlowBundle)) {}

    /// Whoever takes a bundle fills all of its slots.
    void Return(CBuffer* bundle) override {
        for (CBuffer* const buffer : sFlowBundle::of(bundle).slot)
            if (buffer != nullptr) buffer->Release();
        CBufferPoolStatic::Return(bundle);
    }
};
