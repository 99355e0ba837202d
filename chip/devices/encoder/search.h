#pragma once

#include "chip/devices/encoder/channels.h"

#include <map>
#include <optional>

namespace chip::video {

/// The low-resolution search: scales the picture down by 4, counts its levels, and for H.265 finds
/// each macroblock in the first two references. A frame's runs add up.
class Search final : public Stage {
  public:
    using Stage::Stage;

    void start(unsigned context);
    void reset();

  private:
    using Block = std::array<std::uint8_t, 16>; ///< a scaled macroblock
    using Vector = std::pair<int, int>;
    struct Run {
        unsigned context = 0;
        std::uint32_t width = 0, height = 0, first_row = 0, end_row = 0, row = 0;
        Plane source{}, scaled{};
        std::array<std::vector<std::uint8_t>, 2> references{}; ///< in lines; empty: not searched
        Fault fault{};
    };

    void step() override;
    void load_reference(unsigned slot);
    void scale_row();
    Vector find(const Block& block, std::uint32_t column, unsigned slot) const;
    void finish();
    void report_vectors(unsigned slot);

    std::optional<Run> run_;
    std::array<std::uint32_t, 256> histogram_{};
    std::array<std::map<Vector, std::uint32_t>, 2> vectors_;
};

} // namespace chip::video
