#include "camera/bases/CAMFBase.h"

#include "pellum/check.h"

CAMFBase::CAMFBase(const char* name, CObject* parent, int priority, std::size_t inchannels,
                   std::size_t outchannels, std::size_t inports, std::size_t outports,
                   std::size_t portInputs, std::size_t portOutputs, std::size_t portBuffPools)
    : CMultiFilter(name, parent, priority, inchannels, outchannels, inports, outports, portInputs,
                   portOutputs, portBuffPools) {}

camera::ChannelHead CAMFBase::At(std::size_t ch, bool now) const {
    PELLUM_CHECK(ASSERT, ChannelInMF(ch));
    return {ch, now};
}

MultiCamSession CAMFBase::Session(std::size_t channels, const std::uint8_t* groups) {
    MultiCamSession session;
    session.fill(255);
    if (groups != nullptr) std::copy_n(groups, channels, session.begin());
    return session;
}

int CAMFBase::PropertyWrite(std::size_t ch, std::uint32_t property, std::uint32_t value,
                            int timeout) {
    sCIOObjectCmd cmd = Commands::PropertyWrite.build(*this, At(ch, true), property, value);
    return Cmd(&cmd, timeout);
}

int CAMFBase::PropertyRead(std::size_t ch, std::uint32_t property, std::uint32_t* value) {
    const camera::ChannelHead head = At(ch, true);
    PELLUM_CHECK(PRE, value != 0, return -1);
    return Commands::PropertyRead.send(*this, head, property, value);
}

void CAMFBase::DataProcessor(std::size_t, std::size_t size, void* data) {
    commands_.Data(size, data);
}
