#pragma once
// A complete user of the engine, for the demonstration, the benchmark and the tests.

#include "arch/tag.h"
#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/common/services/CPowerControlServiceFiske.h"
#include "pellum/link/CSharedMemory.h"

#include <atomic>

/// Raw pixels in memory that the hardware can reach, with a stride that leaves some room.
class RawPicture {
  public:
    RawPicture(std::uint16_t widthIn, std::uint16_t heightIn)
        : width(widthIn), height(heightIn), stride((2 * width / 64 + 1) * 64),
          bytes(static_cast<std::uint8_t*>(CSharedMemory::Malloc(size(), arch::tag("PICT")))) {
        PELLUM_CHECK(ASSERT, bytes != nullptr);
    }
    ~RawPicture() { CSharedMemory::Free(bytes); }
    RawPicture(const RawPicture&) = delete;

    std::uint32_t size() const { return std::uint32_t{stride} * height; }
    /// Into memory that is still zero there.
    void PutPacked10(unsigned int x, unsigned int y, unsigned int value) const {
        std::uint8_t* const at = &bytes[y * stride + x * 10 / 8];
        at[0] |= value << x * 10 % 8;
        at[1] |= value << x * 10 % 8 >> 8;
    }
    unsigned int Get16(unsigned int x, unsigned int y) const {
        return bytes[y * stride + 2 * x] | bytes[y * stride + 2 * x + 1] << 8;
    }

    /// Has a channel move all of it.
    CISPLogicalDMAFiske& On(CISPLogicalDMAFiske* channel, eDMAPixelFormat format) const {
        channel->addr = reinterpret_cast<std::uintptr_t>(bytes);
        channel->width = width;
        channel->height = height;
        channel->stride = stride;
        channel->size = size();
        channel->pixelFormat = format;
        channel->Enable(true);
        return *channel;
    }

    const std::uint16_t width, height, stride;
    std::uint8_t* const bytes;
};

class EngineUser {
  public:
    struct Job {
        eDataSource source;
        unsigned int reqId, dmaId;
        CIspHWRegConfigFiske* image;
        CISPLogicalDMAManagerFiske* dma;
    };
    struct Completion {
        unsigned int status, reqId, tag;
        bool operator==(const Completion&) const = default;
    };

    EngineUser(const char* name, unsigned int requests) : client(name, nullptr, requests, false) {
        client.Unmask(INTERRUPT_SRC_SOURCE_DONE);
        client.InterruptRegister(INTERRUPT_SRC_SOURCE_DONE, OnDone, this);
    }

    /// A request with this route, and all of its channels off.
    Job Take(unsigned int source, std::initializer_list<unsigned int> destinations) {
        Job job = {eDataSource{source}, 0, 0, nullptr, nullptr};
        job.reqId = client.ReqGet(&job.image);
        job.dmaId = client.DmaManagerGet(&job.dma);
        client.DataDestinationConfig(job.source, DATA_DST_NONE, job.reqId);
        job.dma->DisableAllDMABySource(job.source);
        for (const unsigned int destination : destinations)
            Add(job, destination);
        return job;
    }
    void Add(const Job& job, unsigned int destination) {
        client.DataDestinationConfig(job.source, eDataDestination{destination}, job.reqId);
        job.dma->DisableAllDMAByDestination(eDataDestination{destination});
    }
    void Return(const Job& job) {
        client.DmaManagerReturn(job.dmaId, false);
        client.ReqReturn(job.reqId);
    }

    void Go(const Job& job, unsigned int tag, unsigned int priority = 0, unsigned int queue = 0) {
        client.SourceGo(job.source, job.reqId, job.dmaId, tag, priority, queue, false);
    }
    bool HasCompletion() const { return taken_ != reported_; }
    /// The oldest that hasn't been taken.
    Completion Await() {
        while (!HasCompletion())
            pellum::port::wait(done_, PELLUM_FOR_EVER);
        return completions_[taken_++ % completions_.size()];
    }
    Completion Run(const Job& job, unsigned int tag = 0) {
        Go(job, tag);
        return Await();
    }

    CIspEngineClientFiske client;
    /// Called first in the callback.
    void (*onCallback)() = [] {};

  private:
    static int OnDone(void* user, unsigned int status, eQispInterruptSource, unsigned int reqId,
                      unsigned int tag) {
        auto& self = *static_cast<EngineUser*>(user);
        self.onCallback();
        self.completions_[self.reported_ % self.completions_.size()] = {status, reqId, tag};
        ++self.reported_;
        pellum::port::signal(self.done_);
        return 0;
    }

    PooledSemaphore done_;
    std::array<Completion, 16> completions_ = {};
    std::atomic<std::size_t> reported_ = 0;
    std::size_t taken_ = 0;
};

/// The service through which the engine switches the back end's power. The host sets it up once the
/// tunables are loaded: that turns the depth engine off.
struct BackEndSwitch {
    void SetUp(std::uintptr_t powerManager) {
        service.SetPMUBaseAddress(reinterpret_cast<void*>(powerManager));
        service.PowerServiceEnable(true);
    }
    CPowerControlServiceFiske service{"PowerControl", nullptr};
};
