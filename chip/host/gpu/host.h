#pragma once
// The host's link with the GPU's firmware: its start, the queues that lead there and the rings that
// lead back. GpuDriver builds work on this.

#include "chip/host/gpu/init_data.h"
#include "chip/host/korvo/korvo_host.h"

#include <string>

namespace chip {

struct GpuLogLine {
    graphics::wire::Context context;
    std::uint32_t serial; ///< a gap tells of lines that found no room
    std::uint64_t time;
    std::string text;
};

class GpuHost {
  public:
    using Message = graphics::wire::HostMessage::Type;

    GpuHost(Coprocessor& coprocessor, KorvoHost& link);

    /// After the coprocessor's start: hands everything over and waits until the firmware is ready.
    bool boot();
    /// A part of that: the address of the records.
    graphics::wire::InitMessage prepare_init_message();
    /// Switches the coprocessor off. It can be reset, started and booted again, without its work.
    bool shut_down();

    // --- to the firmware. These never wait, and are false when their ring is full. ---
    void post(Message type, std::uint64_t content = 0);
    bool submit(const graphics::wire::WorkEntry& entry);
    /// Sets the entry's type.
    bool control(graphics::wire::Control type, graphics::wire::ControlEntry entry = {});
    bool request_mapping(const graphics::wire::MemoryDescriptor& request);
    /// Whether the firmware has taken all that.
    bool is_all_taken() const;

    // --- failures ---
    /// Asks the firmware to give up on the GPU.
    void stop_gpu() { post(Message::stop, shared.map_requests->token); }
    /// A firmware that has given up waits for this before it puts itself in order.
    bool acknowledge_reset();

    // --- from the firmware ---
    /// Called whenever the firmware says that there is something to read. A ring without a listener
    /// isn't read.
    struct Listeners {
        std::function<void(const GpuLogLine&)> log;
        std::function<void(const graphics::wire::EventRecord&)> event;
        std::function<void(const graphics::wire::TraceRecord&)> trace = [](const auto&) {};
        std::function<void(const graphics::wire::StatisticsRecord&)> statistics = [](const auto&) {
        };
    } listeners;
    /// The same without being told.
    void read_rings();
    /// Lines since the last call, the oldest first.
    std::vector<GpuLogLine> read_log();
    unsigned notifications() const { return notifications_; }

    Coprocessor& coprocessor;
    KorvoHost& link;
    GpuSharedMemory memory;
    const GpuInitData shared;

  private:
    template <typename Record>
    bool put(const graphics::wire::Ring<Record>& ring, const Record& record);
    template <typename Record, typename Listener>
    void drain(const graphics::wire::Ring<Record>& ring, std::size_t number, Listener listener);

    bool has_booted_ = false;
    unsigned notifications_ = 0;
};

} // namespace chip
