#pragma once

#include "chip/devices/encoder/coding/bit_writer.h"

namespace chip::video {

/// The binary arithmetic coder that H.264 and H.265 share.
class ArithmeticCoder {
  public:
    /// Twice the probability state, plus the more probable value.
    using Context = std::uint8_t;
    static Context initial(int slope, int intercept, int qp);

    explicit ArithmeticCoder(BitWriter& out) : out_(out) {}

    void put(Context& context, bool bin);
    void bypass(std::uint32_t value, unsigned count = 1);
    /// An Exp-Golomb code of the given order, in bypass bins.
    void bypass_golomb(std::uint32_t value, unsigned order);
    /// True ends the code with a one and aligns it. The next bin begins a new code.
    void terminate(bool bin);

    std::uint32_t bins() const { return bins_; }

  private:
    void renormalise();
    void emit(bool bit);

    BitWriter& out_;
    std::uint32_t low_ = 0, range_ = 510, outstanding_ = 0, bins_ = 0;
    bool is_first_bit_ = true;
};

} // namespace chip::video
