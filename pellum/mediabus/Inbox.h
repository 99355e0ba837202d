#pragma once
// Carries an access point's messages from the manager's task to that of their user, in order.
//
// The manager's task must never wait for a user, who may be waiting for it to send, and the peer
// may send any number of messages. So where all letters are in use, the heap gives one more, which
// is then kept: steady traffic allocates nothing.

#include "pellum/mediabus/messages.h"

#include <span>

namespace pellum::mediabus {

class Inbox {
  public:
    struct Letter {
        sCDMediaBusManagerRecvBufMsg message;
        unsigned size; ///< of the sub-packet
        std::byte subPacket[longest_sub_packet];
        Letter* next;
    };

    explicit Inbox(std::size_t letters);
    ~Inbox();
    Inbox(const Inbox&) = delete;
    Inbox& operator=(const Inbox&) = delete;

    /// For the manager's task. False when the heap is used up.
    bool Put(const sCDMediaBusManagerRecvBufMsg& message, const void* subPacket, unsigned size);

    // For one other task. A letter stays where it is until it is dropped.
    const Letter* Oldest() const; ///< null: there is none
    void DropOldest();

  private:
    void Spare(Letter* letter);

    Letter* oldest_ = nullptr;
    Letter* newest_ = nullptr;
    Letter* spare_ = nullptr;
};

} // namespace pellum::mediabus
