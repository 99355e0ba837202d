#pragma once
// A user's networks on the neural accelerator, and the memory that it shares with them. The host
// may take the link away at any time, on another task, and the memory goes with it. So a user
// touches that memory only while it holds a Use:
//
//     if (const NeuralLink::Use use(link); use) { ... }
//
// Nobody may call the client inside one: whoever unbinds has it, and waits for the Use.

#include "camera/common/PooledMutex.h"
#include "camera/common/PooledSemaphore.h"
#include "camera/filters/DCN/CDcnProcFiske.h"

#include <atomic>
#include <initializer_list>

class NeuralLink {
  public:
    static constexpr std::size_t most_networks = 4;

    /// Networks are numbered in this order. Of the answers, and of the link's end, hears the
    /// filter, if there is one: its calls may overlap. Else they are for Run().
    NeuralLink(std::uint32_t userId, std::initializer_list<std::uint32_t> builtinProgramIds,
               CDcnProcFiske* filter = nullptr);
    ~NeuralLink();
    NeuralLink(const NeuralLink&) = delete;
    NeuralLink& operator=(const NeuralLink&) = delete;

    class Use {
      public:
        explicit Use(NeuralLink& link) : lock_(link.mutex_), is_up_(!link.isDown_) {}
        explicit operator bool() const { return is_up_; }

      private:
        CScopedLock lock_;
        bool is_up_;
    };
    /// A buffer that the networks want.
    struct Request {
        std::uint64_t* address;
        std::uint64_t size;
    };

    /// Loads the networks, and tells `progress` of each before and after. -1: there is no
    /// accelerator, or it has gone meanwhile.
    int Load(void (*progress)(std::uint32_t net, bool isLoaded) = nullptr);
    /// All buffers in one block. -1 likewise.
    int Allocate(std::span<const Request> requests);
    void Release();
    bool IsUp() const { return !isDown_; }

    enum class Answer {
        done,
        silent, ///< for a second: the network may still write
        gone,   ///< the link has, or the call came back unserved
    };
    /// Runs a network and waits for it. `buffers` are in the order of its description.
    Answer Run(std::uint32_t net, std::span<const std::uint64_t> buffers, std::uint32_t procedure,
               std::uint32_t frame);
    /// Leaves the block to the silent networks, which may still write to it. Nobody waits for the
    /// next one's answers before a late answer, or the link's end.
    void Abandon();
    const CNexoSharedMemoryHandle& Memory() const { return memory_; }

    CNexoModelInfo mInfo[most_networks] = {};
    std::uint64_t netTime = 0; ///< the last run's, in time codes

  private:
    static void NetProcDone(void* record, std::size_t size, void* link);
    static void IpcDownCb(void* link);

    const std::size_t networks_;
    CDcnProcFiske* const filter_;
    PooledMutex mutex_;
    PooledSignal done_{"detDone != (SEMA)0", "signalAvail == true"};
    std::atomic<bool> isDown_ = true;
    std::atomic<bool> isSilent_ = false;     ///< a call waits for its answer, or has waited in vain
    std::atomic<std::uint32_t> awaited_ = 0; ///< network and frame
    std::atomic<bool> isUnserved_ = false;   ///< that call
    CNexoSharedMemoryHandle memory_;
};

/// What is shared with the accelerator, as the processor's cache sees it. Before and after, it is
/// the accelerator's.
class CachedView {
  public:
    CachedView(std::uint64_t address, std::size_t size);
    ~CachedView();
    CachedView(const CachedView&) = delete;
    CachedView& operator=(const CachedView&) = delete;

    const std::uint64_t address;

  private:
    const std::size_t size_;
};
