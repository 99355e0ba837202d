#pragma once

#include "encoder/records/hevc_reference_sets.h"

#include <cstdint>

/// Pictures that a short-term set names, by their picture order counts.
class NamedPictures {
  public:
    struct Picture {
        std::int32_t poc;
        bool used; ///< by the current picture; otherwise kept for later ones
    };
    static constexpr std::uint32_t kCapacity = 16;

    void Add(std::int32_t poc, bool used) {
        if (m_count < kCapacity) m_pictures[m_count++] = {poc, used};
    }
    std::uint32_t size() const { return m_count; }
    const Picture* begin() const { return m_pictures; }
    const Picture* end() const { return m_pictures + m_count; }

  private:
    Picture m_pictures[kCapacity];
    std::uint32_t m_count = 0;
};

/// The set that names these pictures for the one at `poc`.
HEVC_SHORT_TERM_RPS ShortTermSet(std::int32_t poc, const NamedPictures& pictures);

/// The set of the picture at `poc` without those that long-term references stand for: one each
/// `period`, the newest at `longTermPoc`.
HEVC_SHORT_TERM_RPS WithoutLongTermPictures(const HEVC_SHORT_TERM_RPS& set, std::int32_t poc,
                                            std::uint32_t period, std::int32_t longTermPoc);

/// Derives what a decoder derives from each of a stream's sets. False when one holds more than the
/// standard allows: nothing of it may be used then.
bool DeriveShortTermSets(HEVC_SPS_SHORT_TERM_RPS& sets);
