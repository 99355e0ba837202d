#include "camera/bases/CICBase.h"

#include "camera/common/trace.h"
#include "pellum/objects/CLogger.h"

CICBase::CICBase(const char* name, CObject* parent, int priority, std::size_t channelBaseNumber,
                 std::size_t channels, int rawBuffPools)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 12, 13,
                   static_cast<std::size_t>(rawBuffPools) + 1),
      channelBaseNumber_(channelBaseNumber) {
    PELLUM_CHECK(PRE, rawBuffPools > 0, (void)0);
}

std::size_t CICBase::Own(std::size_t channel) const {
    PELLUM_CHECK(PRE, channel >= channelBaseNumber_, return SIZE_MAX);
    return channel - channelBaseNumber_;
}

int CICBase::BindInput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) {
    return CMultiFilter::BindInput(Own(channel), port, pin, pipe);
}
int CICBase::BindOutput(std::size_t channel, std::size_t port, std::size_t pin, CPipe* pipe) {
    return CMultiFilter::BindOutput(Own(channel), port, pin, pipe);
}
int CICBase::BindBufferPool(std::size_t channel, std::size_t port, std::size_t pin,
                            CBufferPool* pool) {
    return CMultiFilter::BindBufferPool(Own(channel), port, pin, pool);
}
int CICBase::ChannelStart(std::size_t channel) { return CMultiFilter::ChannelStart(Own(channel)); }
int CICBase::ChannelStop(std::size_t channel, int timeout) {
    return CMultiFilter::ChannelStop(Own(channel), timeout);
}

int CICBase::Start() {
    int rc = CMultiFilter::Start();
    PELLUM_CHECK(ASSERT, rc == 0);
    for (std::size_t i = 0; i < in_.channels; ++i) {
        rc = ChannelStart(channelBaseNumber_ + i);
        PELLUM_CHECK(ASSERT, rc == 0);
    }
    return 0;
}

int CICBase::Stop() {
    for (std::size_t i = 0; i < in_.channels; ++i)
        ChannelStop(channelBaseNumber_ + i);
    return CMultiFilter::Stop();
}

int CICBase::StreamingStart(std::size_t channel) {
    TracePoint(KTRACE_EVENT_CICBase_StreamingStart);
    return ic_command::StreamingStart.send(*this, {channel, true});
}

int CICBase::PostStreamingStart(std::size_t channel) {
    sCIOObjectCmd cmd = ic_command::PostStreamingStart.build(*this, {channel, true});
    return Cmd(&cmd, 0);
}

int CICBase::CaptureStop(std::size_t channel, int timeout) {
    sCIOObjectCmd cmd = ic_command::CaptureStop.build(*this, {channel, true});
    const int rc = Cmd(&cmd, timeout);
    if (rc != 0)
        PELLUM_ERROR(debugLevel_, "%s [%p]: Stop timed out!", NameGet(), static_cast<void*>(this));
    return rc;
}
