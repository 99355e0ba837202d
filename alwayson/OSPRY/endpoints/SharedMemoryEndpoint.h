#pragma once
// A named connection to another processor: a ring of commands from it, a ring of reports to it, and
// the decision what becomes of a report while it sleeps.

#include "alwayson/OSPRY/endpoints/EndpointAdapter.h"
#include "alwayson/OSPRY/endpoints/OSPRYRing.h"

class EndpointStore;
struct OSPRYReport;

class SharedMemoryEndpoint {
  public:
    enum class State : std::uint32_t { constructed, stopped, running, starting, stopping };

    enum Flags : std::uint32_t {
        has_store = 1 << 0,      ///< keeps the reports that wake the host
        has_store_ring = 1 << 1, ///< and those flagged "keep", in the host's memory
        always_direct = 1 << 2,
        always_wakes = 1 << 8,
        interrupt_driven = 1 << 9,
        start_without_waiting = 1 << 10,
        narrow_rings = 1 << 16,
        old_ring_entries = 1 << 17,
        transient_memory = 1 << 18,
        host_speaks_first = 1 << 24,
        extra_handshake_step = 1 << 25,
        drains_in_turn = 1 << 26, ///< with the other endpoints that have this flag
    };

    /// Endpoints live in static storage. The latest one made comes first.
    static inline SharedMemoryEndpoint* first = nullptr;

    SharedMemoryEndpoint(const SharedMemoryEndpoint&) = delete;
    SharedMemoryEndpoint& operator=(const SharedMemoryEndpoint&) = delete;

    virtual void prepare() { enter(State::running); }
    virtual void start(RunLoop* loop) = 0;
    /// Runs the loop until the rings are there.
    void startAndWait(RunLoop* loop);

    /// One ring entry, with a report's flags. False when it is lost. On any thread.
    virtual bool send(std::uint32_t channel, OSPRYPieces pieces, std::uint32_t reportFlags,
                      std::uint32_t wakeReason) {
        return enqueueReport(channel, pieces, reportFlags, wakeReason);
    }
    virtual void ringDoorbell(std::uint32_t value) = 0;
    /// Asks a host that has stopped the endpoint to start it.
    virtual void wakeHost(std::uint32_t /*reason*/) {}
    void setDoorbellBatching(std::uint32_t reports);
    void flushDoorbell() { report_ring_.flush(); }
    /// Serves the oldest command in the ring; true when more wait. Each takes a turn of the
    /// endpoint's run loop: a host may send many at once, and some of them take long.
    bool serveCommand();

    State state() const { return state_; }
    bool isInterruptEndpoint() const { return flags & interrupt_driven; }

    const char* const name;
    const std::uint8_t unit;
    std::uint32_t flags;
    EndpointAdapter adapter;
    EndpointStore* const store;
    SharedMemoryEndpoint* const next;

  protected:
    SharedMemoryEndpoint(const char* title, std::uint8_t mailbox, std::uint32_t options,
                         std::span<EndpointAdapter::Channel> channels, EndpointStore* keeper);
    ~SharedMemoryEndpoint() = default;

    /// `tells` the services.
    void enter(State state, bool tells = true);
    bool initReportRing(std::span<std::byte> memory);
    bool enqueueReport(std::uint32_t channel, OSPRYPieces pieces, std::uint32_t reportFlags,
                       std::uint32_t wakeReason);

    OSPRYRing report_ring_{*this}, command_ring_{*this};
    volatile bool ready_ = false;

  private:
    bool writeReport(std::uint32_t channel, OSPRYPieces pieces, std::uint32_t reportFlags);

    volatile State state_ = State::constructed;
    bool serving_ = false;
};

/// The data callback through which a service's reports reach its endpoint.
void OSPRY_endpoint_forward_report(void* endpoint, const OSPRYReport& report);
