#pragma once
// Calculators that turn tuning values into register values. They keep no state, and any task may
// call them. The system configurator builds and deletes the one object.

#include <cstddef>
#include <cstdint>

class AlgoMisc {
  public:
    static void CreateInstance();
    virtual ~AlgoMisc() { mpInstance = nullptr; }

    // --- scalers: 9 taps, tap by tap, for input over output with 16 fraction bits ---
    const std::int16_t* GetBESCoeffs(std::uint32_t scale, std::uint8_t& tableIndex) const; ///< 8 phases
    const std::int16_t* GetBESCoeffs4Taps(std::uint32_t scale, std::uint8_t& tableIndex) const;
    const std::int16_t* GetFSCLCoeffs(std::uint32_t scale, std::uint8_t& tableIndex) const; ///< 16 phases

    // --- multi-band noise reduction; a strength of 128 is usual ---
    /// Gaussians whose centre is 64. Without `full`, luma's has only the inner 3 x 3. `packed`: the
    /// nine of one quadrant, from the centre outward, in place of all 25.
    void Calc5x5Coeff(float sigmaLuma, float sigmaChroma, bool full, std::int8_t* luma, std::int8_t* chroma, bool packed) const;
    static constexpr std::size_t invStdCount = 65; ///< deviations at the levels 0 to 65536
    /// Of luma, behind the white-balance gains (by eColorChannel) and the matrix.
    void CalcMBNRinvStdMemValue(const float* deviations, std::uint32_t* out, std::uint8_t strength, const std::uint16_t* wbgG, const std::int16_t* csc) const;
    void CalcMsMBNRinvStdMemValue(const std::uint32_t* deviations, std::uint32_t* out, std::uint8_t strength) const;
    struct InvStdScales {
        std::uint32_t first[3], second[2];
    };
    InvStdScales GetMBNRInvStdScale() const;

    static inline AlgoMisc* mpInstance = nullptr;

  protected:
    int debugLevel_ = 10;
};
