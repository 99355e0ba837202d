#pragma once
// The filter's networks on the neural accelerator, and the memory that it shares with them. The
// host may take the link away at any time, on another task, and the memory goes with it. So a frame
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

enum eAcV1Net : std::uint32_t {
    AC_V1_NET_UID_DET,
    AC_V1_NET_UID_TRK_EXEMPLAR,
    AC_V1_NET_UID_TRK_XCORR,
    AC_V1_NET_UID_ATTR,
    AC_V1_NET_UID_TOT,
};

class NeuralLink {
  public:
    NeuralLink() = default;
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

    /// Loads the networks. -1: there is no accelerator, or it has gone meanwhile.
    int Load();
    /// All buffers in one block. -1 likewise.
    int Allocate(std::span<const Request> requests);
    void Release();
    bool IsUp() const { return !isDown_; }

    /// Runs a network and waits for it. `buffers` are in the order of its description. False: the
    /// link has gone. A bound accelerator that stays silent stops the firmware.
    bool Run(eAcV1Net net, std::initializer_list<std::uint64_t> buffers, std::uint32_t procedure,
             std::uint32_t frame, bool errorNotify);

    CNexoModelInfo mInfo[AC_V1_NET_UID_TOT] = {};
    std::uint64_t netTime = 0; ///< the last run's, in time codes

  private:
    static void NetProcDone(void* record, std::size_t size, void* link);
    static void IpcDownCb(void* link);

    PooledMutex mutex_;
    PooledSignal done_{"detDone != (SEMA)0", "signalAvail == true"};
    std::atomic<bool> isDown_ = true;
    std::atomic<std::uint32_t> awaited_ = 0; ///< network and frame
    CNexoSharedMemoryHandle memory_;
};
