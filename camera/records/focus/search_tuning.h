#pragma once
// What a sensor's focus statistics (sAFStatsConfig) say about a search, in words that the hardware
// has no use for.

#include "camera/records/tuning.h"

#include <algorithm>
#include <array>
#include <bit>

/// For the gains of one set of band-pass filters.
struct sAFSearchSteps {
    static constexpr std::size_t first_word = 7, words = 5; ///< among the set's coefficients

    std::uint16_t size[3], unused; ///< fine, medium and coarse; µm of the lens's travel
    std::uint32_t knee;            ///< the position up to which the slope holds
    float slope;
    float factor; ///< a preset search steps by this many fine steps

    static constexpr sAFSearchSteps of(const sAFStatsConfig& config, std::size_t set) {
        std::array<std::uint32_t, words> it;
        std::copy_n(config.bandPassA[set].coefficients + first_word, words, it.begin());
        return std::bit_cast<sAFSearchSteps>(it);
    }
    constexpr void store(sAFStatsConfig& config, std::size_t set) const {
        std::ranges::copy(std::bit_cast<std::array<std::uint32_t, words>>(*this),
                          config.bandPassA[set].coefficients + first_word);
    }
};

struct sAFSearchLimits {
    float qualityFloor;
    std::uint16_t jitterGateLevel; ///< lux
    std::uint16_t defaultPosition;

    static constexpr sAFSearchLimits of(const sAFStatsConfig& config) {
        return std::bit_cast<sAFSearchLimits>(config.reserved);
    }
    constexpr void store(sAFStatsConfig& config) const {
        std::ranges::copy(std::bit_cast<std::array<std::uint32_t, 2>>(*this), config.reserved);
    }
};
