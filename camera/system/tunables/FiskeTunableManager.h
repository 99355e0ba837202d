#pragma once
// Loads the Fiske generation's tunables, and keeps account of its real-time DMA.

#include "camera/system/tunables/TunableManager.h"
#include "camera/system/tunables/fiske_tables.h"

#include <optional>

class FiskeTunableManager : public TunableManager {
  public:
    /// Loads all tables, for the default mode.
    FiskeTunableManager(const char* name, CObject* parent, std::uint32_t sets);

    void LoadTunables(std::uint32_t bankId, std::uint32_t mode) override;
    void ReLoadAllTunables() override;
    void ReLoadStaticTunables(eStaticTunables which) override;
    /// To the default mode, rather than to what the chip's reset has left.
    void RestoreTunables(std::uint32_t bankId) override;
    const TunableTriplet* GetTunableTable(std::uint32_t& count, std::uint32_t mode) const override;

    std::uint32_t GetRTBWR(unsigned long ch, std::uint32_t& read,
                           std::uint32_t& write) const override;
    std::uint32_t GetRTBWR(std::uint32_t& read, std::uint32_t& write) const override;
    std::uint32_t GetRTBWR() const override;
    void ConfigRTDma(unsigned long ch, bool enable, std::uint32_t rtDmaId,
                     std::uint32_t bwr) override;
    void InitRTDmaConfig(unsigned long ch, bool disable) override;
    void DumpRTDmaConfig(unsigned long ch) const override;
    void DumpDmaInfo(bool all) override;

  private:
    const fiske::ModeTables& TablesOf(std::uint32_t mode) const;
    void Load(const fiske::StaticTable& table) const;
    void UnsupportedMode(std::uint32_t mode) const;
    /// Sums up one channel's engines, or all.
    std::uint32_t Sum(std::optional<unsigned long> ch, std::uint32_t& read,
                      std::uint32_t& write) const;

    const RTDmaTable* expectedDma_ = nullptr; ///< in the current mode
    RTDmaTable liveDma_;
    std::array<bool, fiske::isp_banks.size()> hasMode_ = {}; ///< the current one
};
