#pragma once
// The host's driver for a firmware that stands on the pellum framework: the road from the reset to
// its channels, and what it needs of its host from then on. Calls that wait let the firmware run,
// serve it meanwhile, and give up after some seconds of its time.

#include "chip/coprocessor.h"
#include "chip/devices/core/registers.h"
#include "chip/host/pellum/channel_table.h"
#include "chip/host/pellum/log_reader.h"
#include "chip/host/pellum/memory_server.h"
#include "pellum/version_record.h"

#include <map>

namespace chip {

class PellumHost {
  public:
    /// Registers that both sides see.
    struct Link {
        Registers& scratch;
        Doorbells& doorbells;
    };
    /// `image` is what the firmware says about itself.
    PellumHost(Coprocessor& coprocessor, const Link& link, const sVersionRecord& image);
    ~PellumHost() { take_back_all(); }
    PellumHost(const PellumHost&) = delete;
    PellumHost& operator=(const PellumHost&) = delete;

    // --- a cold start, in its steps or as a whole ---

    /// Starts the firmware with nothing left from an earlier life, and hears its wishes().
    bool greet();
    struct Wishes {
        std::uint32_t channels = 0;
        std::uint32_t table_size = 0;
        std::uint32_t descriptor_size = 0;
        std::uint32_t extra_heap = 0; ///< bytes at least
        std::uint32_t published = 0;  ///< a flag
    };
    const Wishes& wishes() const { return wishes_; }

    struct Offer {
        std::uint32_t extra_heap = 0; ///< 0: what the firmware wants at least
        std::uint32_t platform = 0;
        std::uint32_t log_entries = 0; ///< of a buffer for log lines; 0: they come as messages
        std::uint32_t log_entry_size = 128;
        std::vector<std::uint32_t> words = {}; ///< additional ones, for the application
    };
    /// Memory for the firmware, as the block describes it that lend() gives.
    sBootArgs prepare(const Offer& offer);
    /// Hears where the channels are.
    bool lend(const sBootArgs& block, std::span<const std::uint32_t> words = {});
    std::span<const ChannelDescription> table() const { return table_; }
    /// Opens the channels and waits until the firmware takes commands.
    bool open();

    bool start(const Offer& offer);
    bool start() { return start(Offer{}); }

    // For a firmware with a handshake of its own, in place of greet() and lend().
    /// Nothing is left from an earlier life.
    void take_back_all();
    bool read_table(std::uint32_t address, std::uint32_t channels, std::uint32_t descriptor_size);

    // --- sleep ---

    /// After a command that sends the firmware to sleep or switches it off.
    bool wait_for_sleep();
    /// Starts a sleeping firmware where it was.
    bool resume();

    // --- life ---

    /// The channel of that name, before the firmware has told of it, too.
    Channel& channel(std::string_view name);
    /// Answers the firmware's messages on a channel where it speaks first.
    using Server = std::function<RingMessage(const RingMessage&)>;
    void serve(std::string_view name, Server server);

    LogReader& log() { return log_; }
    MemoryServer& memory() { return memory_; }
    Coprocessor& coprocessor() { return coprocessor_; }

    /// Takes what the firmware has sent.
    void poll();
    /// Lets the firmware run until `condition` holds. False when its time is over, or it has
    /// stopped.
    template <typename Condition>
    bool wait(Condition condition) {
        return coprocessor_.run_until(patience, [&] {
            poll();
            return condition();
        });
    }

    std::uint64_t patience = 5 * 24'000'000; ///< of wait(), in counter ticks

  private:
    std::uint64_t& scratch(unsigned number) { return link_.scratch[4 * number]; }
    bool wait_for_handshake();
    SharedMemory lend_for_good(std::size_t size);

    Coprocessor& coprocessor_;
    const Link link_;
    const sVersionRecord image_;
    Wishes wishes_;
    std::map<std::string, Channel, std::less<>> channels_;
    std::vector<ChannelDescription> table_;
    std::vector<SharedMemory> lent_; ///< from the start on
    MemoryServer memory_;
    LogReader log_;
};

/// Looks for it in an image in the coprocessor's memory; nothing when there is no memory.
std::optional<sVersionRecord> read_version_record(Coprocessor& coprocessor, std::uint64_t image);

} // namespace chip
