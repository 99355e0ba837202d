#pragma once
// Calculators that turn tuning values into register values. They keep no state, and any task may
// call them. The system configurator builds and deletes the one object.

#include <cstddef>
#include <cstdint>
#include <span>

class AlgoMisc {
  public:
    static void CreateInstance();
    virtual ~AlgoMisc() { mpInstance = nullptr; }

    // --- scalers: 9 taps, tap by tap, for input over output with 16 fraction bits ---
    const std::int16_t* GetBESCoeffs(std::uint32_t scale,
                                     std::uint8_t& tableIndex) const; ///< 8 phases
    const std::int16_t* GetBESCoeffs4Taps(std::uint32_t scale, std::uint8_t& tableIndex) const;
    const std::int16_t* GetFSCLCoeffs(std::uint32_t scale,
                                      std::uint8_t& tableIndex) const; ///< 16 phases

    // --- multi-band noise reduction; a strength of 128 is usual ---
    /// Gaussians whose centre is 64. Without `full`, luma's has only the inner 3 x 3. `packed`: the
    /// nine of one quadrant, from the centre outward, in place of all 25.
    void Calc5x5Coeff(float sigmaLuma, float sigmaChroma, bool full, std::int8_t* luma,
                      std::int8_t* chroma, bool packed) const;
    /// Level 0 follows the gain, which has 8 fraction bits, and the scaler's factor.
    void CalcMBNRNFCoeff(std::uint16_t gainTotal, std::uint8_t knobLuma, std::uint8_t knobChroma,
                         float scale, std::uint32_t level, std::int8_t* luma,
                         std::int8_t* chroma) const;
    static constexpr std::size_t invStdCount = 65; ///< deviations at the levels 0 to 65536
    /// For luma, behind the white-balance gains (by eColorChannel) and the matrix.
    void CalcMBNRinvStdMemValue(const float* deviations, std::uint32_t* out, std::uint8_t strength,
                                const std::uint16_t* wbgG, const std::int16_t* csc) const;
    /// From a curve of deviations over the level.
    void CalcMBNRinvStdMemValue(std::span<const std::int32_t> levels,
                                std::span<const std::int32_t> deviations, std::uint32_t* out,
                                std::uint8_t strength) const;
    void CalcMsMBNRinvStdMemValue(const std::uint32_t* deviations, std::uint32_t* out,
                                  std::uint8_t strength) const;
    struct InvStdScales {
        std::uint32_t first[3], second[2];
    };
    InvStdScales GetMBNRInvStdScale() const;

    // --- matrices with 12 fraction bits; one that has no inverse gives zeros ---
    /// The offsets and the matrix that undo a conversion.
    void CalcSBMwMixCSCOffset(const std::int32_t* clrProcCSCOffsetIn,
                              const std::int32_t* clrProcCSCOffsetOut,
                              std::int32_t* SBMWMixCSCOffsetIn,
                              std::int32_t* SBMWMixCSCOffsetOut) const;
    void CalcSBMwMixCSCCoeffs(const std::int16_t* csc, std::int16_t* out) const;
    void CalcMBNRCSC1Coeffs(const std::int16_t* csc, std::int16_t* out) const {
        CalcSBMwMixCSCCoeffs(csc, out);
    }
    /// Undoes the white-balance gains (by eColorChannel) as well.
    void CalcMBNRCSC2Coeffs(const std::int16_t* CFFCoeff, const std::uint16_t* wbgG,
                            std::int16_t* out) const;

    // --- the merge of a side-by-side picture; curves have 257 points unless they are a cell's ---
    static constexpr std::size_t cellPoints = 33;
    /// Tone mapping's mixing weights, over the level behind `curve` and the two tables, which may
    /// be null.
    void CalcSBMwMixLut(const std::uint32_t* lutA, const std::uint32_t* lutB,
                        const std::uint16_t* curve, const std::uint16_t* pClrProcLTMwMixLut,
                        std::uint16_t* out) const;
    struct sCalcHPPGridLutConfig {
        std::uint8_t gridWidth, gridHeight;
        const std::uint16_t* ltmCells;
        std::uint32_t ltmStride;              ///< bytes
        const std::uint32_t *curveA, *curveB; ///< before and behind tone mapping; null: straight
        std::uint32_t strength;               ///< a gain between them, with 12 fraction bits
    };
    /// For each cell, the slope of all curves together over the level that they give; 1024 is 1.
    /// Less of it with more `gain`. `stride` is in bytes.
    void CalcHPPGridLut(const sCalcHPPGridLutConfig& config, std::uint32_t stride,
                        std::uint16_t* out, float gain, bool useLTM) const;

    // --- the correction of distortion ---
    struct sGdcCfg {
        double pixelSize;        ///< micrometres
        double offsetX, offsetY; ///< of the optical centre, in millimetres
        double a[8], b[8];       ///< per cent, over the square of the radius
        double blend;            ///< how much of `b` counts
    };
    /// How many lines of the input the correction needs at a time.
    std::uint32_t CalcMaxInputTileLines(std::uint32_t width, std::uint32_t height,
                                        const sGdcCfg& cfg) const;

    static inline AlgoMisc* mpInstance = nullptr;

  protected:
    int debugLevel_ = 10;
};
