#pragma once
// Register settings that the ISP needs besides those of each frame: priorities, arbitration, clock
// gating. A generation's subclass has the tables; this class writes them, keeps what the registers
// held before, and runs the performance monitor.
//
// Tables are loaded by the controller's task while nothing streams.

#include "camera/system/tunables/triplet.h"
#include "pellum/objects/CObject.h"

enum eStaticTunables : std::uint32_t { STATIC_TUNABLES_ISP, STATIC_TUNABLES_TARSA };

class TunableManager : public CObject {
  public:
    /// The one manager; the first call builds that of the chip's generation.
    static TunableManager* Create(std::uint32_t chipId, std::uint32_t sets, CObject* parent);
    static TunableManager* GetInstance();
    static inline TunableManager* mpInstance = nullptr;

    ~TunableManager() override;
    using CObject::Info;
    int Info() const override;

    // --- tables; each set of tunables belongs to one bank of the ISP's registers ---
    virtual void LoadTunables(std::uint32_t bankId, std::uint32_t mode) = 0;
    virtual void StaticTunablesCheck() {}
    virtual void ReLoadAllTunables() {} ///< after the loss of power
    virtual void ReLoadStaticTunables(eStaticTunables) {}
    /// Writes back what the set's first load has found.
    virtual void RestoreTunables(std::uint32_t bankId);
    /// `count` is in words, three to a triplet.
    virtual const TunableTriplet* GetTunableTable(std::uint32_t& /*count*/,
                                                  std::uint32_t /*mode*/) const {
        return nullptr;
    }
    /// Keeps nothing of what was there.
    void LoadStaticTunables(std::uintptr_t base, TunableTable table) const;
    void LoadStaticTunables(std::uintptr_t base, std::span<const TunableTriplet64> table) const;

    // --- what real-time DMA takes of the memory's bandwidth, in MB/s; the sum comes back ---
    virtual std::uint32_t GetRTBWR(unsigned long /*ch*/, std::uint32_t& /*read*/,
                                   std::uint32_t& /*write*/) const {
        return 2408;
    }
    virtual std::uint32_t GetRTBWR(std::uint32_t& /*read*/, std::uint32_t& /*write*/) const {
        return 0;
    }
    virtual std::uint32_t GetRTBWR() const { return 0; }
    /// A `bwr` of 0 leaves the engine's as it is.
    virtual void ConfigRTDma(unsigned long /*ch*/, bool /*enable*/, std::uint32_t /*rtDmaId*/,
                             std::uint32_t /*bwr*/) {}
    /// The channel's engines, as the current mode expects them; or none of them any more.
    virtual void InitRTDmaConfig(unsigned long /*ch*/, bool /*disable*/) {}
    virtual void DumpRTDmaConfig(unsigned long /*ch*/) const {}
    virtual void DumpDmaInfo(bool /*all*/) { NotHere(); }

    // --- the performance monitor: a task that reads counters ---
    /// Bits 0 to 7 select the counters, bits 16 to 31 are the period in ticks.
    void Spawn(std::uint32_t argument);
    void Abort();
    virtual void EnablePerfMonitorCounters(std::uint8_t /*selector*/) { NotHere(); }
    virtual void DisablePerfMonitorCounters(std::uint8_t /*selector*/) { NotHere(); }
    virtual void ReadSifQStat(std::uint8_t /*selector*/) { NotHere(); }
    virtual void SelectDma(std::uint32_t /*dma*/) { NotHere(); }
    virtual void ReadDmaStallCnt() { NotHere(); }

  protected:
    TunableManager(const char* name, CObject* parent, std::uint32_t sets,
                   std::uint32_t entriesPerSet);

    /// Keeps the value for RestoreTunables(), until the set is complete.
    std::uint32_t TunableRegisterRead(std::uint32_t bankId, std::uintptr_t base,
                                      std::uint32_t offset);
    void CompleteLoading(std::uint32_t bankId) { mpOriginalHwTunables[bankId].complete = true; }
    /// Comes back when the task has ended. For the destructor of a subclass that has counters.
    void PerfMonitorEnd();

    const std::uint32_t mBankTot;
    std::uint32_t tunableMode_ = TUNABLE_MODE_DEFAULT;

  private:
    struct Original {
        std::uint64_t address;
        std::uint32_t value;
    };
    struct Originals {
        bool complete = false;
        std::uint32_t count = 0;
        Original* entries = nullptr;
    };

    void PerfMonitor();
    void NotHere() const;

    const std::uint32_t mMaxTunableCnt;
    Originals* const mpOriginalHwTunables;

    TASK monitorTask_ = 0;
    const SEMA abort_;
    std::uint8_t selector_ = 0;
    std::uint32_t period_ = 0;
};
