#pragma once
// The tunables of the Fiske generation.

#include "camera/system/tunables/triplet.h"

#include <array>

inline constexpr std::size_t FISKERTDMA_ID_TOT = 46;
inline constexpr std::size_t MAX_TUNABLES_COUNT_FISKE = 510;

/// A DMA engine that has to keep up with a sensor.
struct sRTDmaConfig {
    std::uint32_t channel = 0;
    bool enabled = false;
    bool reads = false;
    std::uint32_t bwr = 0; ///< MB/s
};
static_assert(sizeof(sRTDmaConfig) == 12);
using RTDmaTable = std::array<sRTDmaConfig, FISKERTDMA_ID_TOT>; ///< the sensor interfaces' first

namespace fiske {

/// The two sets of the ISP's registers.
inline constexpr std::array<std::uintptr_t, 2> isp_banks = {0x22B800000, 0x22B900000};
/// The bits of a DMA engine's configuration that are tuned. Its bit 0 says that it runs.
inline constexpr std::uint32_t dma_config_mask = 0x0F0000F0;

struct ModeTables {
    std::uint32_t mode;
    TunableTable tunables;
    const RTDmaTable* realTimeDma;
};
/// Null for a mode that has none.
const ModeTables* tables_of(std::uint32_t mode);

/// A table that is the same in all modes, and the blocks that it is for.
struct StaticTable {
    std::span<const std::uintptr_t> blocks;
    TunableTable tunables;
    std::span<const TunableTriplet64> wideTunables = {};
};
const StaticTable& isp_table(std::uint32_t chipRevision);
const StaticTable& tarsa_table();
/// The blocks around the ISP's pipeline, in the order of their loading.
std::span<const StaticTable> surrounding_tables();

} // namespace fiske
