#include "camera/bases/CAWBBase.h"

#include "pellum/filters/CPipe.h"

CAWBBase::CAWBBase(const char* name, CObject* parent, int priority, std::size_t channels)
    : CAMFBase(name, parent, priority, channels, channels, 1, 1, 2, 2, 2), channelCount_(channels) {
}

int CAWBBase::OutputData(std::size_t ch, eCAWBOutput output) {
    PELLUM_CHECK(ASSERT, ChannelInMF(ch));
    CPipe* const pipe = outputPipe_[out_.index(ch, 0, output)];
    return pipe != nullptr ? pipe->Post(&outMsg_, 0) : -1;
}
