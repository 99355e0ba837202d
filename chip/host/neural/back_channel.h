#pragma once
// Serves the neural firmware's channel "IO_T2H": events of calls, notifications, traces and files.
// Whatever has come is kept here for the host to look at. Files live in memory, so that no name
// that a firmware gives reaches a real one.

#include "chip/host/pellum/pellum_host.h"
#include "neural/wire.h"

#include <deque>

namespace chip {

class BackChannel {
  public:
    explicit BackChannel(PellumHost& host);
    ~BackChannel() { channel_.receive(nullptr); }
    BackChannel(const BackChannel&) = delete;
    BackChannel& operator=(const BackChannel&) = delete;

    /// A busy host: while it is stalled, messages wait unread.
    void stall(bool stalled);
    /// Unread messages, the oldest first.
    std::deque<RingMessage>& waiting() { return waiting_; }

    std::vector<sCQelCmdProgramEvent> events;
    std::vector<sCQelCmdDbgEvent> debug_events;
    std::vector<sCQelCmdResetNotification> resets;
    std::vector<sCQelCmdErrorNotification> errors;
    std::optional<bool> power;
    std::vector<std::vector<sCQelCmdSignpost>> traces; ///< group by group
    std::map<std::string, std::vector<std::byte>, std::less<>> files;

  private:
    void answer(const RingMessage& message);
    bool take(std::uint16_t id, const RingMessage& message);
    bool serve_file(const sCQelCmdBackChannelRpc& call);
    template <typename Record>
    std::optional<Record> read(std::uint64_t address, std::size_t size = sizeof(Record));
    template <typename Record>
    bool keep(std::vector<Record>& records, const RingMessage& message);

    Coprocessor& coprocessor_;
    Channel& channel_;
    bool stalled_ = false;
    std::deque<RingMessage> waiting_;
};

} // namespace chip
