#pragma once
// What the phase-detection filter keeps: for each camera, and for all of them together. Only its
// task uses it.

#include "camera/filters/Algorithm/PDAF/channel/Channel.h"
#include "camera/filters/Algorithm/PDAF/debug/Trace.h"
#include "camera/filters/Algorithm/PDAF/filter/commands.h"
#include "camera/records/regions.h"

#include <memory>

namespace PDAF {

class Cameras {
  public:
    static constexpr std::size_t count = ISP_CAMERA_CHANNEL_TOT;
    static constexpr int categories = 4;
    /// Bits of the logging mask, besides the channels'.
    enum Log : std::uint32_t {
        LOG_WINDOWS = 1 << 3,
        LOG_FRAME_RESULTS = 1 << 4,
        LOG_POSTED_RESULTS = 1 << 5,
    };

    Cameras();

    /// Null: it has never been configured.
    Channel* at(std::size_t ch) const {
        PELLUM_CHECK(ASSERT, ch < ISP_CAMERA_CHANNEL_TOT);
        return channels[ch].get();
    }
    Channel& create(std::size_t ch);
    /// One for each task of the pool, for the filter to wake up by.
    std::span<SEMA> signals() { return std::span(signals_).first(pool.taskCount()); }
    template <typename Visit>
    void each(Visit visit) const {
        for (const auto& channel : channels)
            if (channel != nullptr) visit(*channel);
    }

    void setLogging(std::uint32_t mask);
    /// The host's states of the object categories win over everybody else's choice.
    void forceCategories();
    void setIntent(Intent intent);

    // --- several cameras; multi_camera.cpp ---
    PDAFMultiCamBehavior behavior() const {
        return behaviorOverride != PDAFMultiCamBehavior::UNSET ? behaviorOverride : behaviorAsked;
    }
    /// Decides before a frame who works. A flash stops all.
    void applyMultiCamBehavior(std::size_t ch, const sMetaData& meta);
    void countHint(std::size_t ch);
    /// A camera begins anew.
    void forgetHints(std::size_t ch);

    /// Whose results count, where cameras work together.
    struct Verdict {
        bool leaderUnavailable; ///< then nobody has data
        bool mutesSecond;       ///< the second camera must not ask for a search
    };
    Verdict judge();

    // --- objects.cpp ---
    /// Tells a camera's regions which objects have been found, by it or by its partner.
    void fetchObjects(std::size_t ch, const sMetaData& meta);
    /// Draws what is in focus, while a property says so.
    void showRegions(std::size_t ch, const Output& output) const;

    const bool supported = PixelEngine::TaskPool::isSupported();
    PixelEngine::TaskPool pool{3, PixelEngine::Protocol::REMOTE_NON_BLOCKING};
    std::unique_ptr<Channel> channels[count];
    ROIManager roiManagers[count];
    /// In thousandths. The controller clears them for a new session.
    Rect visibleRects[count] = {};
    /// Where the user wants it sharp, in thousandths. It is placed anew for each configuration of a
    /// sensor, and ends when somebody sets another one: for a new session that is the controller.
    struct UserWindow {
        Rect rect = {};
        RoiType type = RoiType::DEFAULT;
    } userWindows[count];
    void placeUserWindow(std::size_t ch);
    std::unique_ptr<Trace::Channel> trace;

    // Properties.
    std::uint32_t logging = 0, debug[count] = {}, traces[count] = {};
    std::uint32_t recordedROIs = 0;
    std::int32_t histoIIRoverride = -1;
    std::int8_t intentOverride = -1;
    std::int8_t categoryStates[categories] = {}; ///< negative: off, 0: as asked, positive: on
    PDAFMultiCamBehavior behaviorAsked = PDAFMultiCamBehavior::MASTER_ONLY,
                         behaviorOverride = PDAFMultiCamBehavior::UNSET;

  private:
    SEMA signals_[PixelEngine::TaskPool::MAX_TASK_COUNT] = {};
    FlashState flashState_ = FlashState::OFF; ///< of the master's last frame
    std::uint64_t seen_ = ~0u;                ///< whose hints count on
    std::uint64_t hints_[count] = {};
    _sROIInfoNode found_ = {}; ///< too large for the stack
};

} // namespace PDAF
