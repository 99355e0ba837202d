#pragma once
// Computes the depth engine's registers from a module's calibration and a configuration. One
// producer makes each block, in a fixed order: the later ones use what the earlier ones have found.

#include "camera/drivers/PDE/geometry.h"
#include "camera/drivers/PDE/tarsa_registers.h"
#include "camera/records/depth/PCEDepthConfig.h"
#include "camera/records/depth/calibration.h"

/// The presets by their numbers.
inline constexpr unsigned depth_preset_count = 18;
extern const std::array<PCEDepthConfig, depth_preset_count> depthPresets;

/// Why a build fails. Its registers must not be used.
enum RegsUpdateError : int {
    REGS_INPUT_BITS = -1,
    REGS_OUTPUT_SCALE = -100, ///< more than twice as large
    REGS_WINDOW_SIZE = -101,  ///< odd
    REGS_CALIBRATION = -102,  ///< larger than the buffers that hold the pictures
    REGS_OUTPUT_SIZE = -103,  ///< none, or wider or higher than 1024 pixels
};

/// Whether buffers can hold the pictures of such a module.
bool calibration_fits(const sCIspCmdChTarsaCalibration& calibration);

/// Both arguments of a build are read only during the call.
class RegsUpdate {
  public:
    RegsUpdate() { tarsaResetValues(&regs_); }

    /// Everything. 0, or what is wrong.
    int CreateRegistersList(const sCIspCmdChTarsaCalibration& calibration,
                            const PCEDepthConfig& config);
    /// Only what another size or crop of the output changes, after a whole build.
    int UpdateRegistersForTargetCamera(const sCIspCmdChTarsaCalibration& calibration,
                                       const PCEDepthConfig& config);
    /// For the rear pair's tone maps. What comes back isn't in the image: it follows after that.
    std::span<const TarsaWord> CreateToneRegisters(bool refines);
    void CopyToRegs(tarsaRegs_t* window, bool cropOnly) const {
        tarsaRegs_memcpy(window, &regs_, cropOnly);
    }
    const tarsaRegs_t& registers() const { return regs_; }

    /// How the next build's input lies in memory. `variant` is the other packing of as many bits.
    void SetPackMode(std::int32_t bits, bool packed, bool variant, std::int32_t stride) {
        inputBits_ = bits;
        packedInput_ = packed;
        packVariant_ = variant;
        inputStride_ = stride;
    }
    void SetFp16(bool on) { fp16Output_ = on; }

    /// The engine's normalised disparity times the scale, plus the offset, is one over the distance
    /// in metres.
    void GetNormalizedDxToCanoncialDisparity(double& offset, double& scale) const;
    sShiftParams getShiftParams() const { return shift_; }

  private:
    // Each returns 0, or what is wrong.
    int ProduceDefaultChipConfig(const sCIspCmdChTarsaCalibration& calibration);
    int ProduceDmaConfig();

    void ProduceRearSDoFConfig();
    void ProduceRearSDoFDmaConfig();
    void ProduceBaseConfig();
    void ProduceExtractedPreset();
    void ProduceDrConfig();
    void ProducePredictionConfig();
    void ProduceRgConfig();
    void ProduceGmsConfig();
    void ProduceDscConfig();
    void ProduceDxcConfig();
    /// One bank carries disparities to pixels that the secondary camera sees, the other to the
    /// output's.
    enum RgsRfvMode_t { RGS_OUTPUT, RGS_SECONDARY };
    void ProduceRgsRfvConfig(const CamParams& source, const CamParams& target, RgsRfvMode_t mode,
                             std::uint32_t bank);
    void ProduceS2dConfig();
    void ProducePsbConfig();

    /// A front pair's disparities: that of the reference's wall, and what each one more takes from
    /// one over the distance.
    struct PairScale {
        double wall, step;
    };
    PairScale PairDisparities() const;

    CamParams ColorView(const sCIspCmdChTarsaCalibration& calibration, double width) const;
    void PrepareBanks();
    int CheckOutputScale() const;
    int ProduceOutputBank(int result);
    void FitLineBudget();

    struct SearchWindow {
        double xmin, xmax, ymin, ymax;
    };
    SearchWindow FindSearchWindow() const;
    Pixel MatchAtDistance(Pixel pixel, double distance) const;
    void ProduceMatchingMatrices(const CamParams& secondary);
    void ProduceNeighbours();
    void ProducePredictionLenses();

    void ProduceSoftTaps(std::uint32_t scaler);

    void ProduceIdleChannels();
    void ProduceOutputs(std::uint32_t width, std::uint32_t height, std::uint32_t cells,
                        std::uint32_t rows);
    void ProducePairDma(const CamParams& infrared, const CamParams& color);
    void ProduceScalingDma();

    tarsaRegs_t regs_;
    const PCEDepthConfig* config_ = nullptr; ///< of the build under way
    sCIspCmdChTarsaCalibration calibration_; ///< of the last whole build
    sShiftParams shift_;

    // What the producers work on: the primary view, the secondary one, the projector as a camera
    // with an ideal lens, and the same where the reference was recorded; the depth map's view, and
    // source and target of both banks that carry disparities.
    CamParams camsA_[4], camsB_[5];
    double referenceDistance_ = 0;
    Normal3 referencePlaneNormal_;
    std::uint8_t projectorPadLeft_ = 0, projectorPadRight_ = 0;
    double baseline_ = 0;
    std::uint16_t disparityOffset_ = 0;
    std::uint8_t rgThreshold0_ = 0, rgThreshold1_ = 0;
    /// One over the distance in mm, by the normalised disparity.
    double dxToDisparityOffset_ = 0, dxToDisparityScale_ = 0;
    std::uint32_t baseInputWidth_ = 0, baseInputHeight_ = 0;

    std::int32_t inputBits_ = 0, inputStride_ = 0;
    bool packedInput_ = false, packVariant_ = false, fp16Output_ = false;
};
