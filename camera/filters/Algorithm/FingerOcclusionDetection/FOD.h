#pragma once
// Notices a finger in front of one of the two rear lenses: it compares what both see of their
// common field. Frames in step come in pairs, one from each camera, and each pair has a result.

#include "camera/bases/command.h"
#include "camera/records/channels.h"
#include "camera/records/exposure/tele_light.h"
#include "camera/records/geometry.h"
#include "pellum/filters/CMultiFilter.h"

#include <array>
#include <optional>
#include <span>

enum eFODOutput : std::uint32_t {
    FOD_OUTPUT_RESULT,
};

struct _FE_3A_Stats_Fiske;
struct sMetaData;

/// What algorithm control gets of a pair.
struct sFODResult {
    std::uint32_t occlusion; ///< the same of 255
    float probability;
    std::uint8_t valid; ///< 0: the filter is off
};
static_assert(sizeof(sFODResult) == 12);

class FOD final : public CMultiFilter {
  public:
    /// The picture as each value of the statistics' cells shows it: three colours, then brightness.
    static constexpr std::size_t planes = 4, side = 4, cells = side * side;
    using Planes = std::array<std::array<float, cells>, planes>;

    FOD(const char* name, CObject* parent, int priority, std::size_t channels);

    int Enable(bool on) { return enable.send(*this, {true}, on); }
    int EnableGet(bool* on) { return enableGet.send(*this, {true}, on); }
    /// How the second camera's exposure stands to the first one's when both see the same.
    void SetSyncExposureRatio(float ratio) { syncExposureRatio = ratio; }

    void ChannelStopped(std::size_t channel) override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t replyCapacity,
                     void* arguments) override;

    // --- compare.cpp ---
    /// Means over areas, for a part of the source that has at least one cell for each of the
    /// result's. The corners, which are fractions of it, come in rows and get limited to it; `dst`
    /// starts as zeros. 0: refused.
    int Resize2(const float* src, std::uint16_t srcWidth, std::uint16_t srcHeight,
                std::uint16_t dstHeight, std::uint16_t dstWidth, float* dst,
                float corners[4][2]) const;
    /// How much two pictures differ besides their brightness. They are changed.
    static std::uint32_t OcclusionDetection(float* a0, float* a1, float* a2, float* aL, float* b0,
                                            float* b1, float* b2, float* bL, std::uint8_t width,
                                            std::uint8_t height);

  private:
    static constexpr std::size_t mostCells = 768;
    static constexpr std::uint8_t nobody = 0xFF;
    static constexpr camera::NowCommand<bool> enable{0};
    static constexpr camera::NowCommand<camera::Answer<bool>> enableGet{1};

    /// One camera's last frame.
    struct Side {
        Planes grid = {};
        double exposure = 0;
        std::uint64_t integration = 0;
    };

    void CmdEnable(const camera::NowHead&, bool on);
    void CmdEnableGet(const camera::NowHead&, bool& on) { on = enabled; }

    void Forget();
    void Post(std::size_t channel, const sFODResult& result);
    void Process(std::size_t channel, const sMetaData& meta, std::span<const std::byte> statistics);
    static bool HasGrid(const _FE_3A_Stats_Fiske& stats);
    void LocateWindow(std::size_t channel, const sMetaData& meta, const _FE_3A_Stats_Fiske& stats);
    void TakeGrid(std::size_t channel, const sMetaData& meta, const _FE_3A_Stats_Fiske& stats);
    float Compare();

    std::array<Side, 2> sides_;
    std::array<float, mostCells> cells_; ///< one plane of a frame's
    /// Where each channel's statistics look, as fractions of its sensor's frame.
    std::array<sFloatRect, ISP_CAMERA_CHANNEL_TOT> chDescr;
    bool enabled = false, pending = false;
    std::uint8_t pendingId = nobody;
    std::optional<std::uint32_t> lastDiscardedFrame;
    float syncExposureRatio = tele_exposure_ratio;
};
