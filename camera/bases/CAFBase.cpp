/*
 * Manages the single output buffer in which a focus result is built. RequestOutputBuffer takes it
 * from the channel's pool and points pSetting_ into it. ReleaseOutputBuffer lets it go and clears
 * both pointers, also when the filter stops.
 */
#include "camera/bases/CAFBase.h"

#include "pellum/buffers/CBufferPool.h"
#include "pellum/objects/CLogger.h"

namespace {
constexpr std::size_t setting_size = 1144; // what capture and lens control expect of a result
}

CAFBase::CAFBase(const char* name, CObject* parent, int priority, std::size_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 4, 2, 1) {}

void CAFBase::DataProcessor(std::size_t, std::size_t size, void* data) {
    commands_.Data(size, data);
}

void CAFBase::Stopped() {
    ReleaseOutputBuffer();
    CMultiFilter::Stopped();
}

bool CAFBase::RequestOutputBuffer(std::size_t channel) {
    if (CBufferPool* const pool = buffPool_[pools_.index(channel, 0, 0)]) {
        // Let go first, or the pointer to the old buffer would be overwritten and its hold never
        // released.
        ReleaseOutputBuffer();
        outBuffer_ = pool->Get(0);
    }
    // Without a pool, a buffer still held is used again.
    if (outBuffer_ == nullptr) {
        PELLUM_MESSAGE(debugLevel_, "%s: Output buffer unavailalbe.", NameGet());
        return false;
    }
    outBuffer_->PayloadSet(setting_size);
    pSetting_ = static_cast<sAFMetaData*>(outBuffer_->DataPointer());
    PELLUM_CHECK(ASSERT, pSetting_ != 0);
    return true;
}

void CAFBase::ReleaseOutputBuffer() {
    if (outBuffer_ == nullptr) return;
    outBuffer_->Release(false, false);
    outBuffer_ = nullptr;
    pSetting_ = nullptr;
}
