// A frame's focus pixels arrive, are measured here or on the host, and end as a result.

#include "camera/filters/Algorithm/PDAF/debug/status.h"
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/filters/Algorithm/PDAF/filter/Cameras.h"
#include "camera/filters/Algorithm/PDAF/filter/collected.h"
#include "pellum/make.h"
#include "pellum/objects/CLogger.h"

using PDAF::Cameras, PDAF::Channel, PDAF::FrameInfo;

namespace {

// A buffer can be there without memory behind it; both cases count as missing.
bool has_data(const CBuffer* buffer) {
    return buffer != nullptr && buffer->DataPointer() != nullptr;
}

} // namespace

// The frame is taken before the base class gets the buffers, since they are released there. A
// camera that isn't enabled has its buffers released without a look.
void CPDAF::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                            void* extra) {
    const std::size_t ch = InputPinChannel(pin);
    // The pins of one camera lie together, so the remainder tells the kind of input whichever
    // camera it is for.
    if (isEnabled(ch)) TakeFrame(ch, pin % CPDAF_INPUT_PIN_TOT, {buffers, count});
    CMultiFilter::BufferProcessor(pin, count, buffers, size, extra); // releases them
}

// Takes one message from its metadata to a posted output. It describes the input, prepares the
// channel, starts the measuring and, if that ends at once, reports the result. A measurement that
// is still running is finished by SignalProcessor.
void CPDAF::TakeFrame(std::size_t ch, std::size_t pin, std::span<CBuffer* const> buffers) {
    PELLUM_CHECK_TEXT(ASSERT, "this->_supported", cameras_->supported);
    Channel& channel = *cameras_->at(ch);
    // With a shift map the metadata is the third buffer, behind the map; elsewhere it comes first.
    const std::size_t place = pin == CPDAF_INPUT_PIN_SHIFTMAP ? 2 : 0;
    const CBuffer* const record = place < buffers.size() ? buffers[place] : nullptr;
    // A record too small for the whole structure counts as missing, so that nothing is read past
    // its end.
    const auto* const meta = has_data(record) && record->Size() >= sizeof(sMetaData)
                                 ? static_cast<const sMetaData*>(record->DataPointer())
                                 : nullptr;
    // The bounds are checked first, as subspan must not reach past the end. A short message thus
    // means missing planes.
    const auto has = [&](std::size_t first, std::size_t planes) {
        return first + planes <= buffers.size() &&
               std::ranges::all_of(buffers.subspan(first, planes), has_data);
    };
    PDAF::Collected collected;
    // Buffer 0 is the shift map; for cells buffer 1 is the plane; otherwise 1 and 2, and 3 and 4,
    // are the pairs.
    if (meta != nullptr)
        collected = pin == CPDAF_INPUT_PIN_SHIFTMAP ? PDAF::shift_map_of(*meta, has(0, 1))
                    : pin == CPDAF_INPUT_PIN_AFE    ? PDAF::cells_of(*meta, has(1, 1))
                                                    : PDAF::planes_of(*meta, has(1, 2), has(3, 2));
    const bool logs = (cameras_->logging & Cameras::LOG_FRAME_RESULTS) != 0;
    if (collected.state == PDAF::Collected::NOTHING) {
        // Planes without cells: a zoom has left the window outside the picture.
        if (pin == CPDAF_INPUT_PIN_FPCAFE && meta != nullptr && has(1, 1)) {
            channel.collectAnywhere();
            postOutput(ch);
        }
        if (logs) PDAF::PrintStatus("OUT", ch, channel.getOutput(), channel.ignoreUpdates);
        return;
    }
    const bool shiftMap = pin == CPDAF_INPUT_PIN_SHIFTMAP;
    // The same frame is measured by its shift map, so these planes are dropped before they change
    // anything in the channel.
    if (!shiftMap && meta->spd.on != 0 && channel.useShiftMap()) return; // that comes, too

    // Comes before the frame's description is made, so that suspending, regions and limits are
    // already those of this frame.
    prepareChannel(ch, *meta);
    // Stays so for an incomplete frame, which starts nothing but still has its output posted and
    // its status printed.
    Channel::Result result = Channel::NOT_COLLECTED;
    if (collected.state == PDAF::Collected::READY) {
        FrameInfo frame = channel.makeFrameInfo(*meta);
        frame.afe = collected.afe;
        frame.fpc = collected.fpc;
        frame.shiftMap = collected.shiftMap;
        CBuffer* const* const planes = buffers.data() + collected.firstPlane;
        result = channel.process(frame, collected.mode, planes, cameras_->pool);
        if (!shiftMap) channel.processFocusMap(frame, collected.mode, planes, cameras_->pool);
        OutputAFEProc(ch);
    }
    postOutput(ch);
    // RUNNING prints nothing here: the report follows when the signal comes.
    if (result == Channel::FINISHED)
        ReportResult(ch);
    else if (result != Channel::RUNNING && logs)
        PDAF::PrintStatus("OUT", ch, channel.getOutput(), channel.ignoreUpdates, meta);
}

// Brings the channel up to date for a frame: whether it works, what is visible, where the objects
// are. The size constraint comes after fetchObjects, so that it meets this frame's objects.
void CPDAF::prepareChannel(std::size_t ch, const sMetaData& meta) {
    constexpr int thousandths = 1000;
    Channel& channel = *cameras_->at(ch);
    const PDAF::Sensor& sensor = channel.sensor();
    PDAF::ROIManager& rois = cameras_->roiManagers[ch];
    cameras_->applyMultiCamBehavior(ch, meta);
    rois.visibleRect =
        sensor.normalizedConfigToAbsoluteSensor(cameras_->visibleRects[ch], thousandths);
    cameras_->fetchObjects(ch, meta);
    rois.applyObjectSizeConstraint(sensor.pDescr->focusTuning);
    channel.scene.histoIIRoverride = cameras_->histoIIRoverride;
}

// Offers the signal to one channel after the other until one knows it. If that one isn't done yet,
// nothing is posted. A signal that nobody knows is logged and dropped.
int CPDAF::SignalProcessor(SEMA signal) {
    for (std::size_t ch = 0; ch < Cameras::count; ++ch) {
        bool done = false;
        Channel* const channel = cameras_->at(ch);
        if (channel == nullptr || !channel->handleSignal(signal, done)) continue;
        if (done) {
            postOutput(ch);
            ReportResult(ch);
        }
        return 0;
    }
    CLogger::Print("PDAF:CH?    %-10s (UNKNOWN)\n", "SIGRECV");
    return 0;
}

void CPDAF::ReportResult(std::size_t ch) {
    const Channel& channel = *cameras_->at(ch);
    if ((cameras_->logging & Cameras::LOG_FRAME_RESULTS) != 0)
        PDAF::PrintStatus("OUT", ch, channel.getOutput(), channel.ignoreUpdates);
    printTraces(ch, cameras_->traces[ch]);
}

// Prints what the mask asks for; the bits are independent, but for cells and profiles.
void CPDAF::printTraces(std::size_t ch, u32 mask) {
    constexpr u32 cells = 1, profiles = 2, focus_map = 4;
    const Channel& channel = *cameras_->at(ch);
    if ((mask & (cells | profiles)) != 0) {
        auto& _pTrace = cameras_->trace;
        // Made when first needed and then kept; all cameras share it, as it is filled anew before
        // each print.
        if (_pTrace == nullptr)
            _pTrace = pellum::make<PDAF::Trace::Channel>("this->_pTrace != nullptr");
        // Cells win if both are asked for: a mask of 3 prints the cells and no profiles.
        channel.getTrace((mask & cells) != 0 ? 0 : 1, *_pTrace);
        _pTrace->Print();
    }
    const PDAF::FocusMap& map = channel.focusMap();
    if ((mask & focus_map) != 0 && map.valid != 0)
        PDAF::Trace::PrintRecord(ch, map.frameIndex, "focusmap", &map, sizeof(map));
}
