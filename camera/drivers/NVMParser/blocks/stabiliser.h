#pragma once
// The stabiliser's (Galdrin's) calibration block, as far as all revisions share it. It keeps its
// values by Hall sensor (H0, H1) and by coil (B1, B2); the record wants them by axis.

#include "arch/saturate.h"
#include "camera/drivers/NVMParser/blocks/build_info.h"
#include "camera/drivers/NVMParser/layout/fields.h"

#include <array>

namespace nvm::galdrin {

/// One value for each axis, sensor or coil.
using Pair = std::array<float, 2>;

inline std::int32_t whole(double value) { return arch::saturate<std::int32_t>(value); }

/// What is calibrated of a sensor or a coil. The quadratic terms are the extended block's.
struct Element {
    float gain;
    float angle; ///< degrees from the X axis
    Pair quad;   ///< first and second order, by the position across its own direction
};

class Block {
  public:
    static constexpr std::size_t plain_length = 86, extension_length = 48;
    static constexpr std::size_t length = plain_length + extension_length;

    explicit Block(Bytes bytes) : bytes_(bytes) {}

    bool is_extended() const { return (bytes_[0] & 0x80) != 0; }
    Bytes extension() const { return bytes_.from(plain_length); }

    float fudge_factor() const { return single(f16, bytes_, 6); }
    Element coil(unsigned b) const {
        return {single(f16, bytes_, 8 + 2 * b), single(f32, bytes_, 12 + 4 * b), {}};
    }
    Element hall(unsigned h) const {
        return {single(f16, bytes_, 28 + 2 * h), single(f32, bytes_, 36 + 4 * h), {}};
    }
    float centre(unsigned h) const { return single(f16, bytes_, 24 + 2 * h); }
    /// The share of a sensor's reading that is the lens's movement, and not the coil's field.
    float coupling(unsigned h, unsigned b) const { return single(f16, bytes_, 48 + 4 * h + 2 * b); }
    /// The focus coil's field in a sensor, driven in the negative or positive direction.
    float focus_coupling(unsigned h, bool positive) const {
        return single(f16, bytes_, 78 + 4 * h + 2 * positive);
    }
    Bytes stop_readings() const { return bytes_.from(60); }

  private:
    Bytes bytes_;
};

// The extended block measures the same more finely.
inline Element extended_element(Bytes from, unsigned number) {
    const std::size_t quad = number == 0 ? 18 : 12;
    return {single(f24, from, 6 * number + 3),
            single(f24, from, 6 * number),
            {single(f24, from, quad), single(f24, from, quad + 3)}};
}
inline Element extended_coil(Bytes extension, unsigned b) { return extended_element(extension, b); }
inline Element extended_hall(Bytes extension, unsigned h) {
    return extended_element(extension.from(24), h);
}

/// In a table with two signed words for each of the four stops.
inline int at_stop(Bytes table, unsigned stop, unsigned which) {
    return static_cast<std::int16_t>(table.word(4 * stop + 2 * which));
}

inline constexpr Row trims[] = {{4, u8, OIS(hallOffsetTrim)}};
inline constexpr Row resonance[] = {{32, f16, OIS(oisResQ)}, {56, f16, OIS(oisResFreq)}};

/// No stop is taken to lie nearer to the centre than 90 µm.
inline constexpr int nearest_stop = 90 * 256;
inline constexpr float full_drive = 1023;

/// The position of a stop, no nearer to the centre than `least`; that, too, for what is no number.
template <typename Real>
Real outward(Real position, unsigned stop, int least = nearest_stop) {
    const auto bound = static_cast<Real>(least);
    if (stop == OIS_STOP_PX || stop == OIS_STOP_PY) return position > bound ? position : bound;
    return position < -bound ? position : -bound;
}

/// A correction of a sensor's gain, kept to 10 % of it at the X stops and to 2 % at the Y stops.
inline float limited(float correction, float gain, unsigned stop) {
    const float limit = stop < OIS_STOP_PY ? 0.1f : 0.02f, share = correction / gain;
    return share > limit ? gain * limit : share < -limit ? gain * -limit : correction;
}

/// The block of a later station, which may correct the fudge factor and the centres.
class ReCalBlock {
  public:
    static constexpr std::size_t length = 8;

    explicit ReCalBlock(Bytes bytes) : bytes_(bytes) {}
    explicit operator bool() const { return static_cast<bool>(bytes_); }

    bool has_centres() const { return (bytes_[0] & 2) != 0; }
    bool has_fudge_factor() const { return (bytes_[0] & 4) != 0; }
    float fudge_factor() const { return single(f16, bytes_, 2); }
    float centre(unsigned h) const { return single(f16, bytes_, 4 + 2 * h); }
    Bytes extension() const { return bytes_.from(12); }

  private:
    Bytes bytes_;
};

/// The first two builds of the tele module have one usable coupling of the focus coil.
inline void drop_unusable_couplings(const Module& module, sOisCalData& record) {
    if (module.build != 0x31 && module.build != 0x20) return;
    record.gld_BzH_emCoupling_n[0] = record.gld_BzH_emCoupling_n[1] = 0;
    record.gld_BzH_emCoupling_p[1] = 0;
}

inline void set_flag(sOisCalData& record, std::uint8_t flag, bool on) {
    record.flags = static_cast<std::uint8_t>(on ? record.flags | flag : record.flags & ~flag);
}

} // namespace nvm::galdrin
