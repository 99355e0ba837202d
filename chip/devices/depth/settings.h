#pragma once
// What the depth engine's registers say about pictures and places. Pixels count from a picture's
// corner: the first one's middle is (0.5, 0.5).

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace chip::depth {

class RegisterWords {
  public:
    explicit RegisterWords(std::span<const std::uint32_t> words) : words_(words) {}

    std::uint32_t word(std::uint32_t offset) const { return words_[offset / 4]; }
    /// Bits of a word: an unsigned number.
    std::uint32_t bits(std::uint32_t offset, unsigned first, unsigned count) const {
        return word(offset) >> first & (~0u >> (32 - count));
    }
    /// A signed number with so many bits, of which the last ones are behind the point.
    double number(std::uint32_t offset, unsigned count, int fraction = 0, unsigned first = 0) const;

  private:
    std::span<const std::uint32_t> words_;
};

struct Place {
    double x = 0, y = 0;
};

/// The least way to a match that the engine can report, from the primary picture's place.
Place first_match(const RegisterWords& registers);

/// Takes a lens's distortion out of a picture's places, or puts it in.
class RadialTable {
  public:
    struct Form {
        unsigned entries, coarse_bits, fine_bits, segment_bits;
        unsigned entry_bits, entry_fraction;
        unsigned scale_bits, scale_fraction;
    };
    RadialTable(const RegisterWords& registers, const Form& form, Place centre, std::uint32_t scale,
                std::uint32_t table);
    Place operator()(Place at) const;

  private:
    Form form_;
    Place centre_;
    double scale_;
    std::vector<float> shares_; ///< empty: the lens is ideal
};

/// Nine numbers that take one picture's places to another's.
struct Projection {
    std::array<double, 9> rows = {};
    struct Point {
        double x, y, w;
    };
    Point homogeneous(Place at) const {
        const auto along = [&](int i) { return rows[i] * at.x + rows[i + 1] * at.y + rows[i + 2]; };
        return {along(0), along(3), along(6)};
    }
    Place operator()(Place at) const {
        const Point it = homogeneous(at);
        return {it.x / it.w, it.y / it.w};
    }
};

/// Where the secondary picture may show what the primary one shows at a place: near a line
/// between two points. Without a prediction for each place, the same way from all of them.
class Prediction {
  public:
    explicit Prediction(const RegisterWords& registers);
    struct Line {
        Place from, to;
    };
    Line operator()(Place primary) const;
    int rows; ///< so many to each side of the line

  private:
    Place shift_;
    RadialTable straight_, bent_;
    std::array<Projection, 2> ends_; ///< for the nearest and the farthest distance
    std::optional<Line> window_;     ///< from each place, instead
};

/// Makes normalised disparities of matches, and distances of those.
class Disparities {
  public:
    explicit Disparities(const RegisterWords& registers);
    double operator()(Place primary, Place secondary) const;
    /// One over the distance in millimetres.
    double per_millimetre(double disparity) const { return offset_ - slope_ * disparity; }

  private:
    RadialTable primary_lens_, secondary_lens_;
    Place primary_corner_, secondary_corner_, shift_;
    Projection primary_, secondary_;
    double most_, factor_;
    std::array<double, 3> gain_;
    double offset_, slope_;
};

/// Carries disparities from one picture's places to another's.
class Carrier {
  public:
    Carrier(const RegisterWords& registers, std::uint32_t bank);
    Place operator()(Place at, double disparity) const;
    bool is_on;

  private:
    RadialTable straight_, bent_;
    Projection map_;
    std::array<double, 3> by_disparity_;
    std::array<double, 2> parallax_;
    std::array<std::array<double, 3>, 2> forward_; ///< what a step between the cameras adds
};

} // namespace chip::depth
