/*
 * Links clients and subscribers into a channel's lists and tells the subscribers when a client's
 * state is set. The lists and states change under the channel's lock, which countActive takes too.
 */
#include "alwayson/motion/core/channels.h"

#include <utility>

constinit VQChannels VQ_channels;

std::size_t VQChannelBase::countActive() const {
    const kor_lock_guard guard(fLock);
    std::size_t count = 0;
    for (const VQClientBase* client = fClients; client; client = client->next())
        count += client->isActive();
    return count;
}

void VQEventSubscriber::join(VQChannelBase& channel, RunLoop* loop) {
    loop->addEventSource(&fSource);
    const kor_lock_guard guard(channel.fLock);
    fNext = std::exchange(channel.fSubscribers, this);
    fSource.signal(); // for the clients that were there before
}

void VQClientBase::attach() {
    const kor_lock_guard guard(lock());
    fNext = std::exchange(fChannel.fClients, this);
}

void VQClientBase::enter(State state) {
    const kor_lock_guard guard(lock());
    fState = state;
    // Signals even when the state is the same as before; a subscriber has to count the active
    // clients anew.
    for (VQEventSubscriber* each = fChannel.fSubscribers; each; each = each->fNext)
        each->fSource.signal();
}
