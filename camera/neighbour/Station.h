#pragma once
// A user of the media bus that does what its host says. The same on both processors.
//
// Whoever sends a borrowed buffer back adds one to its first word, so that everybody sees who has
// had it.

#include "camera/neighbour/orders.h"
#include "pellum/link/CController.h"
#include "pellum/mediabus/CDMediaBusManager.h"

namespace neighbour {

class Station final : public CController {
  public:
    /// In what the processors differ.
    struct Site {
        bool initialises_rings;
        unsigned interrupt;
        std::uintptr_t acknowledge_register;
    };
    Station(CObject* parent, const Site& site, CChannelManager* io, std::size_t ioIndex);

  private:
    struct Arrival {
        sCDMediaBusManagerRecvBufMsg message;
        unsigned size;
        std::byte subPacket[pellum::mediabus::longest_sub_packet]; // both lie as in a message
    };
    static constexpr std::uint32_t room = 128; ///< for arrivals; more than the peer has tickets

    int CmdProcessor(void* message, std::uint32_t insize, std::uint32_t* outsize) override;
    int SignalProcessor(SEMA) override;
    int Run(Order& order);
    int Bind(const Rings& rings);
    int Send(const Load& load);
    int Return(const Arrival& arrival);
    void Serve();
    void Answer(Order& order, int result);
    static void Unbind();
    static int Receive(sCDMediaBusManagerRecvBufMsg* message, unsigned, void* subPacket,
                       unsigned subPacketSize, void* station);

    const Site site_;
    CDMediaBusManager bus_;
    const SEMA arrival_;
    bool holds_ = false;
    Arrival arrivals_[room] = {};
    std::uint32_t arrived_ = 0; ///< counted by the manager's task
    std::uint32_t served_ = 0;

    unsigned blockIndex_ = 0;
    void* block_ = nullptr;
    std::byte subPacket_[pellum::mediabus::longest_sub_packet];

    Order* unbinding_ = nullptr;
    Order* exchange_ = nullptr;
    std::uint32_t toSend_ = 0, toComeBack_ = 0;
};

} // namespace neighbour
