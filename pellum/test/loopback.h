#pragma once
// A firmware's surroundings for the body of run(): environment, managers, shared memory, and the
// channels with the test on the host's side. Whatever a slot wakes has run when send() comes back,
// because the body is the least urgent of all.

#include "pellum/link/CEnvironment.h"
#include "pellum/link/CFakeChannel.h"
#include "pellum/test/firmware.h"

#include <optional>
#include <ostream>

struct sGeneralHeap;

namespace pellum::test {

struct Slot {
    std::uint32_t address = 0, size = 0, argument = 0;
    bool operator==(const Slot&) const = default;
};
void PrintTo(const Slot& slot, std::ostream* stream);

class Loopback final : public CEnvironment {
  public:
    explicit Loopback(bool pageWiring = false);
    ~Loopback() override;
    using CEnvironment::unitTests_;

    /// A part of the host's memory, which ends where the window does. At its own address.
    static std::span<std::byte> host_memory();
    static std::uint32_t host_address(std::size_t offset);
    /// In the window, too, but the firmware's.
    static std::uint32_t kept_address();
    /// Whether somebody has wired memory from this address on.
    static bool is_wired(std::uint32_t address);

  private:
    void Idle() override {}
    void Shutdown() override {}
    void Suspend() override {}
    std::uint32_t RestartCounter() const override { return 1; }
    void LocalInfo(PellumPrinter print) const override { print("  no host\n"); }

    sGeneralHeap* heap_;
};

/// The host's end of a channel.
class HostEnd {
  public:
    explicit HostEnd(const char* channel);
    ~HostEnd() { manager_->Unregister(ring_); }
    HostEnd(const HostEnd&) = delete;
    HostEnd& operator=(const HostEnd&) = delete;

    bool send(const Slot& slot);
    std::optional<Slot> receive();
    /// The answer, if it comes at once.
    std::optional<Slot> ask(const Slot& slot) { return send(slot) ? receive() : std::nullopt; }

  private:
    CChannelManager* manager_;
    sIOPChannel* ring_;
};

/// What a function prints through the printer that it gets.
std::string printed(const std::function<void(PellumPrinter)>& function);

} // namespace pellum::test
