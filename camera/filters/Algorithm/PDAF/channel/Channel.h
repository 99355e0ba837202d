#pragma once
// Phase detection of one camera: its sensor, what is known about its scene, the work that is under
// way for its frames, and the last result.

#include "camera/filters/Algorithm/PDAF/channel/FocusMap.h"
#include "camera/filters/Algorithm/PDAF/channel/Workload.h"
#include "camera/filters/Algorithm/PDAF/control/Controller.h"
#include "camera/filters/Algorithm/PDAF/debug/Metadata.h"
#include "camera/filters/Algorithm/PDAF/scene/Scene.h"
#include "camera/filters/Algorithm/PDAF/taskmanager/TaskPool.h"
#include "camera/records/focus/messages.h"
#include "camera/records/metadata.h"

namespace PDAF {

namespace Trace {
struct Channel;
}

class Channel {
  public:
    /// What has become of a frame.
    enum Result : std::uint32_t {
        FINISHED,
        RUNNING, ///< the end comes as a signal
        NOT_COLLECTED,
        EMPTY,
        SUSPENDED,
        BYPASSED,
        DISABLED,
        BUSY,
        NO_TASK,
        NO_REGION,
    };
    /// Bits of the logging mask, which scene, controller and task pool share.
    enum Log : std::uint32_t {
        LOG_FRAMES = 1 << 1,
        LOG_SCENE = 1 << 2,
        LOG_FOCUS_MAP = 1 << 9,
        LOG_VISIBLE = 1 << 10,
    };

    Channel(std::size_t ch, ROIManager& roiManager);
    ~Channel();
    Channel(const Channel&) = delete;
    Channel& operator=(const Channel&) = delete;

    /// False: this sensor has no focus pixels, or they aren't calibrated.
    bool configure(const Sensor& sensor);
    /// Afterwards it isn't configured. Work that still runs ends without a result.
    void reset();
    /// What holds until the host has asked for something.
    static sAFFocusNow usualRequest(Intent intent);
    /// The request's numbers must be in range.
    void focusNow(const sAFFocusNow& request);
    void focusHint() { focusRequested_ = true; }
    /// Answers whether it worked before.
    bool suspend(bool clearScene);
    /// Answers whether it was suspended.
    bool resume() {
        if (suspended_) output_.rateFactor = -1; // what was found before moves no lens
        return std::exchange(suspended_, false);
    }
    /// From the middle of the frame, until there is a better window.
    void collectAnywhere() { afeWindow_ = {}; }
    /// False: some work still runs, and will end without a result.
    bool abortTasks();
    /// Waits for all work.
    void stop();

    /// The multi-camera rules go by it, too.
    static FlashState flashStateOf(const sMetaData& meta);
    /// All but where the focus pixels were collected.
    FrameInfo makeFrameInfo(const sMetaData& meta);
    /// The buffers are the planes that the input mode has.
    Result process(const FrameInfo& frame, std::uint32_t mode, CBuffer* const* buffers,
                   PixelEngine::TaskPool& pool);
    void processFocusMap(const FrameInfo& frame, std::uint32_t mode, CBuffer* const* buffers,
                         PixelEngine::TaskPool& pool);
    /// False: it was none of this camera's. `done`: there is a new result.
    bool handleSignal(SEMA signal, bool& done);

    /// Its rectangles are in thousandths of what the sensor reads out.
    Output getOutput() const;
    /// Maps of shifts come, so the focus pixels aren't needed.
    bool useShiftMap() const;
    /// Null: nobody wants it.
    const Debug::Metadata* getDebug() const;
    void getTrace(std::size_t measure, Trace::Channel& trace) const;

    bool enabled() const { return enabled_; }
    const Sensor& sensor() const { return sensor_; }
    const Rect& afeWindow() const { return afeWindow_; }
    std::uint16_t afeVerticalModeWanted() const;
    const FocusMap& focusMap() const { return focusMap_; }
    const sAFFocusNow& request() const { return request_; }
    void setLogging(std::uint32_t mask);

    Intent intent = PHOTO;
    std::uint32_t debug = 0; ///< bit 0: keep the debug record
    // Properties.
    Workload workload;
    std::int32_t weightMapEnable = 0; ///< negative: off
    std::int32_t afeVerticalMode = -1, focusMapMaxWorkload = -1, focusMapCorrEnable = -1,
                 focusMapMergeMethod = -1; ///< -1: as the sensor has it
    bool ignoreUpdates = false;
    Scene scene;
    Controller controller;

  private:
    using Task = PixelEngine::Task;
    enum Slot { FROM_PIXELS, FROM_SHIFT_MAP, FOR_FOCUS_MAP, SLOTS };

    Result skip(const FrameInfo& frame, Result why) const;
    Rect setupRegions(const Rect& maximum, std::uint32_t afeIndex);
    Result run(Slot slot, std::uint32_t mode, CBuffer* const* buffers);
    void finish(Slot slot);
    void processDone(const Update& update);
    void processDoneFocusMap(const Update& update);
    void holdLens(const FrameInfo& frame);
    void logFocusMap(const Update& update, const char* what) const;

    const std::size_t ch_;
    ROIManager& roiManager_;
    std::uint32_t logging_ = 0;
    bool enabled_ = false, suspended_ = false;
    Task* tasks_[SLOTS] = {};
    Sensor sensor_ = {};
    Rect afeWindow_ = {};                ///< that the coming frames should be collected in
    std::uint64_t lastShiftMapTime_ = 0; ///< ms; 0: none has come
    Output output_;
    sAFFocusNow request_;
    bool focusRequested_ = false; ///< since the last result
    std::uint32_t noDataCount_ = 0;
    bool flashFocusCanStart_ = false; ///< some frame of this pre-flash has said so
    const bool focusMapSupported_;
    bool focusMapEnabled_ = false;
    int focusMapCursor_ = -1;
    FocusMap focusMap_ = {};
    Debug::Metadata debugMetadata_ = {};
};

} // namespace PDAF
