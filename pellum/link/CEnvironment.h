#pragma once
// The object that knows what the rest of the firmware asks for: channels by name, what the host has
// passed at the start, timers. The platform's subclass brings the firmware up.

#include "pellum/objects/CObject.h"

#include <atomic>
#include <optional>
#include <span>

class CChannelManager;
class CTimerManager;

class CEnvironment : public CObject {
  public:
    CEnvironment(const char* name, std::size_t bootArguments);
    ~CEnvironment() override;

    virtual void Idle() = 0;     ///< where the start-up context stays
    virtual void Shutdown() = 0; ///< stops the firmware for good
    virtual void Suspend() = 0;  ///< comes back when the host has started the firmware again

    /// Null for an unknown name.
    static CChannelManager* ChannelManagerGet(const char* name);
    static std::size_t ChannelIndexGet(const char* name);

    /// The host's additional words at the start. -1 when there are fewer.
    int BootArg(std::size_t n, std::uint32_t* value) const;
    /// The board, as the host has named it at the start.
    std::uint32_t PlatformIdGet() const { return platformId_; }
    /// Null when there is no such timer.
    CTimerManager* GpTimer(std::size_t n) const { return n == 0 ? gpTimer_ : nullptr; }
    /// Leaves a code in a scratch register, where the host can read it at any time.
    static void LogToGPR(std::uint32_t value, std::size_t index);
    /// Cold starts since the image was loaded.
    virtual std::uint32_t RestartCounter() const = 0;
    /// How far an image that tests itself has come; all zero in others.
    void UnitTestStatusGet(bool* complete, std::uint32_t* passes, std::uint32_t* fails,
                           std::uint32_t* milliseconds) const;

    // --- about the image: a text that doesn't fit stays empty. The length comes back. ---
    static int LinkTime(char* buffer, std::size_t size);
    static int ToolChainName(char* buffer, std::size_t size);
    static int ToolChainVersion(char* buffer, std::size_t size);
    static int Release(char* buffer, std::size_t size);
    static int RepositoryInfo(char* buffer, std::size_t size); ///< cut to its size

    /// Prints all there is to know about the firmware and where it runs.
    void Configuration(PellumPrinter printer, bool delimit) const;
    using CObject::Info;
    int Info() const override;

    /// Called with phase 0 before the firmware is suspended and with 1 when it goes on. An
    /// application puts its own here.
    void (*suspendHook)(void* argument, int phase) = nullptr;
    void* suspendArgument = nullptr;

    // --- what the host says about time ---
    /// The same moment on two clocks. One task adds; any may read, and never gets half of a pair.
    class ClockPairs {
      public:
        struct Pair {
            std::uint64_t first, second;
        };
        void Add(const Pair& pair) {
            const int next = latest_ == 0;
            pairs_[next] = pair;
            std::atomic_signal_fence(std::memory_order_release);
            latest_ = next;
        }
        std::optional<Pair> Latest() const {
            const int latest = latest_;
            return latest >= 0 ? std::optional(pairs_[latest]) : std::nullopt;
        }

      private:
        Pair pairs_[2] = {};
        int latest_ = -1; ///< nobody has said yet
    };
    ClockPairs clockPairs;
    std::uint64_t hostClock = 0;
    bool reprocessMode = false; ///< the host has pictures of its own processed again

    static CEnvironment* instance;

  protected:
    using ManagerLookup = CChannelManager* (*)(const char* name);
    using IndexLookup = std::size_t (*)(const char* name);
    void ChannelMatching(ManagerLookup manager, IndexLookup index) {
        managerLookup_ = manager;
        indexLookup_ = index;
    }
    virtual void LocalInfo(PellumPrinter print) const = 0;

    std::span<std::uint32_t> bootArgs_; ///< room for them, then those that came
    CTimerManager* gpTimer_ = nullptr;
    std::uint32_t platformId_ = 0;
    struct UnitTestStatus {
        bool complete;
        std::uint32_t passes, fails, milliseconds;
    };
    UnitTestStatus unitTests_ = {};

  private:
    ManagerLookup managerLookup_ = nullptr;
    IndexLookup indexLookup_ = nullptr;
};
