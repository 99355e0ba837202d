/*
 * Takes a free buffer from a channel's pool and points pSetting into it, so a derived filter must
 * request one before it writes a setting.
 */
#include "camera/filters/Algorithm/Keypoint/CKeypoint.h"

#include "pellum/check.h"
#include "pellum/objects/CLogger.h"

CKeypoint::CKeypoint(const char* name, CObject* parent, int priority, std::size_t channels)
    : CMultiFilter(name, parent, priority, channels, channels, 1, 1, 1, 1, 1) {
    PELLUM_CHECK(ASSERT, channels <= CKEYPOINT_CHANNEL_TOT);
}

bool CKeypoint::RequestOutputBuffer(std::size_t channel) {
    output_ = HeldBuffer::From(buffPool_[pools_.index(channel, 0, CKEYPOINT_POOL_0)]);
    if (!output_) {
        PELLUM_MESSAGE(debugLevel_, "%s: Output buffer unavailable.", NameGet());
        return false;
    }
    output_->PayloadSet(sizeof(*pSetting));
    // pSetting is good only as long as output_ holds the buffer.
    pSetting = output_.as<sKeypointSetting>();
    PELLUM_CHECK(ASSERT, pSetting != 0);
    return true;
}
