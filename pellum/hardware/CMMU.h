#pragma once
// The one manager of the firmware's address space. Whoever takes memory shared with the host into
// use wires it, and unwires it when he lets go. With page wiring only wired memory can be reached;
// without it the requests are just logged.
//
// A strict image stops at requests that contradict each other. In the others the host chooses the
// ranges, so they may overlap in any way, and a request that can't be served is refused.

#include "pellum/hardware/CMMULogger.h"
#include "pellum/hardware/memory_map.h"
#include "pellum/objects/CObject.h"

class CMMU final : public CObject {
  public:
    CMMU(const char* name, CObject* parent, bool pageWiring, bool mmuLogger);
    ~CMMU() override;
    void InitLogger(); ///< before the first request

    // 0, or 99 for a null address. `line` tells reports who asks.
    int Wire(std::uint64_t virtualAddr, std::uint64_t physicalAddr, std::size_t length,
             ARM_MEMORY_REGION_ATTRIBUTES attributes, std::size_t kind, std::size_t line);
    int Unwire(std::uint64_t virtualAddr, std::size_t length, std::size_t kind, std::size_t line);
    /// Both views of shared memory: at its own address, and cached. After a failure the range
    /// isn't wired. `force` maps it also without page wiring.
    int WireShared(const void* address, std::size_t length, std::size_t kind, std::size_t line,
                   bool force = false);
    int UnwireShared(const void* address, std::size_t length, std::size_t kind, std::size_t line);
    std::size_t BaseRegionLength(const void* address) const;

    /// Ranges that are wired now; 0 without the logger's tracking.
    std::size_t WiredRanges() const { return pMMULogger_->Ranges(); }

    // The platform defines these.
    /// On Korvo only: gives the whole pages of a physical range to the kernel's heap.
    void WireHeap(std::uint64_t address, std::size_t length);
    /// The address at which the registers can be reached; 0 when there is none.
    static std::uintptr_t MapDevice(std::uint64_t address, std::size_t length);

    bool PageWiring() const { return pageWiring_; }
    bool MMULoggerOn() const { return mmuLoggerOn_; }

    void Log(PellumPrinter printer) const { MmuLog(true, printer); }
    void MmuLog(bool all, PellumPrinter printer) const;
    using CObject::Info;
    int Info() const override;

    static std::size_t WiringPageSize() { return wiringPageSize; }
    static std::size_t CacheLineSize() { return cacheLineSize; }
    static CMMU* Instance() { return instance; }
    static CMMU* instance;
    static std::size_t wiringPageSize;
    static std::size_t cacheLineSize;

  private:
    static constexpr int null_address = 99;
    PELLUMMUTEX Lock();
    // For images that aren't strict: one entry stands for both views.
    int WireRange(std::uint64_t address, std::size_t length, std::size_t kind, std::size_t line,
                  bool force);
    int UnwireRange(std::uint64_t address, std::size_t length, std::size_t kind, std::size_t line);

    CMMULogger* pMMULogger_ = nullptr;
    const bool pageWiring_;
    const bool mmuLoggerOn_;
    PELLUMMUTEX lock_ = 0;
};
