#pragma once
// The regions that detectors have found, in a history for each kind and channel; and the drawing of
// those and of other boxes into output frames, for debugging. Records are copied in and out under a
// lock. Results are 0, or -1 with the outputs as they were.

#include "camera/common/PooledMutex.h"
#include "camera/common/services/CServiceFifo.h"
#include "camera/common/services/Singleton.h"
#include "camera/common/services/overlay.h"
#include "camera/records/channels.h"
#include "camera/records/regions.h"
#include "pellum/objects/CObject.h"

class CBuffer;

using CROIHistory = CServiceFifo<_sROIInfoNode, &_sROIInfoNode::timeStamp>;

class CROIService final : public CObject, public Singleton<CROIService> {
  public:
    static constexpr std::size_t maxChannel = ISP_CAMERA_CHANNEL_TOT;

    /// See CServiceFifo; 0 stands for 35 and 5.
    CROIService(const char* name, CObject* parent, std::uint32_t maxData, std::uint32_t limitData);

    // --- histories ---
    /// Into the history of the record's `ch`; fails unless it is later than the newest there.
    int AddROI(_eROIIndex index, const _sROIInfoNode* node);
    void ResetROIByChannel(std::uint32_t ch);
    /// With `checkChannel` the record's `chId` must be `ch`.
    int GetByIndex(_eROIIndex roiIndex, std::uint64_t index, _sROIInfoNode* out, std::uint32_t ch,
                   bool checkChannel) const;
    /// Time 0 is the newest record's. `extrapolated` allows a later one, and tells whether it was.
    int GetIndexByTs(_eROIIndex roiIndex, std::uint64_t timeStamp, std::uint64_t& low,
                     std::uint64_t& high, bool& extrapolated, std::uint32_t ch) const;
    int GetLatest(_eROIIndex roiIndex, _sROIInfoNode* out, std::uint32_t ch) const;

    // --- drawing. The offsets move all that is drawn. `frameScale` must be `scale`, and `mode`
    // must be `pplMode` or 0. Nothing is drawn that is older than a second. ---
    void DrawLatestRect(_eROIIndex roiIndex, CBuffer* buffer, int width, int height,
                        std::uint32_t ch, std::uint32_t mode, std::uint32_t xOffset,
                        std::uint32_t yOffset, std::uint32_t frameScale) const;
    void DisplaySetNode(std::size_t ch, eDisplayID id, const sROIDisplayNode& node);
    void DisplayEnable(eDisplayID id, bool enable);
    void Display(eDisplayID id, std::size_t ch, CBuffer* buffer, int width, int height,
                 std::uint32_t mode, std::uint32_t xOffset, std::uint32_t yOffset,
                 std::uint32_t frameScale) const;
    /// Every display, then the saliency map.
    void DisplayAll(std::size_t ch, CBuffer* buffer, int width, int height, std::uint32_t mode,
                    std::uint32_t xOffset, std::uint32_t yOffset, std::uint32_t frameScale) const;
    void SaliencyDisplay(std::size_t ch, CBuffer* buffer, std::size_t width, std::size_t height,
                         std::uint32_t mode, std::size_t xOffset, std::size_t yOffset) const;
    void SaliencyGetNode(std::size_t ch, sROISaliencyNode* pNode) const;

    // --- settings, which properties write ---
    /// The controller's property: the mask in bits 0-19, then a nibble each for `pplMode`,
    /// `drawSecondRect` and `scale`.
    void DrawSettingsSet(std::uint32_t value);

    std::uint32_t roiDrawMask = 0; ///< bit k: regions of kind k; bit 8 + d: display d
    bool drawSecondRect = false;
    sSaliencyDisplayCfg saliencyDisplayCfg = {};
    std::uint32_t pplMode = 0, scale = 0;
    /// How many drawn frames the video flow is still to dump.
    static inline std::uint8_t dumpDrawBufferY = 0;

  private:
    static constexpr unsigned firstDisplayBit = 8;

    bool ModeMatches(std::uint32_t mode) const { return mode == 0 || mode == pplMode; }
    const char* ReasonToSkip(eDisplayID id, std::uint32_t mode, std::uint32_t frameScale) const;
    void DrawWindows(const overlay::Canvas& canvas, _eROIIndex roiIndex,
                     const _sROIInfoNode& node) const;
    void LogRecord(const _sROIInfoNode& node) const;

    PooledMutex mutex;
    std::optional<CROIHistory> histories[eROIIndex_MAX][maxChannel];
    sROIDisplayNode displayNodes[eDisplayIDMax][maxChannel] = {};
    sROISaliencyNode saliencyNodes[maxChannel] = {};
};
