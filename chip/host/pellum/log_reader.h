#pragma once
// A firmware's log lines. They come as messages of its channel "TERMINAL"; or, when the host has
// lent a buffer for them, they wait there until the host looks.

#include "chip/coprocessor.h"
#include "chip/host/pellum/channel.h"

#include <string_view>

namespace chip {

class LogReader {
  public:
    using Listener = std::function<void(LogKind, std::string_view line)>;

    LogReader(Coprocessor& coprocessor, Channel& terminal);

    /// Until somebody listens the lines are dropped.
    void listen(Listener listener) { listener_ = std::move(listener); }
    /// A host that doesn't read leaves the lines where they are.
    void read_terminal(bool reads);

    /// The buffer has entries of equal size, the first of which says where the lines are. The
    /// firmware never waits: it drops the oldest ones.
    void watch(const SharedMemory& buffer, std::uint32_t entry_size);
    /// Reads what is in the buffer.
    void poll();

  private:
    void take(const RingMessage& message);

    Coprocessor& coprocessor_;
    Channel& terminal_;
    Listener listener_ = [](LogKind, std::string_view) {};
    SharedMemory buffer_;
    std::uint32_t entry_size_ = 0;
};

} // namespace chip
