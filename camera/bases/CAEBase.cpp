/*
 * Gives the base class one channel count twice and keeps it.
 */
#include "camera/bases/CAEBase.h"

CAEBase::CAEBase(const char* name, CObject* parent, int priority, std::size_t channels)
    : CAMFBase(name, parent, priority, channels, channels, 1, 1, 4, 1, 1), channelCount_(channels) {
}
