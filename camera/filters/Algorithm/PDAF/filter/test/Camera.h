/*
 * Plays the front end and the lens for one channel of the filter. A frame runs from collect, which
 * places the region, through expose, which numbers the metadata and copies it into a buffer, to a
 * post on one of the three input pipes. The result comes back through take, which stores the
 * window asked for and moves the lens, and both shape the next frame's metadata. Call start before
 * sending, and take often enough that the four result buffers don't run out. The filter must
 * outlive the camera, whose destructor still calls it.
 */
#pragma once
// One camera in front of the phase-detection filter, with a lens that follows what the filter says.
// The filter is more urgent than its caller. It links no test framework.

#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/common/SysUtil.h"
#include "camera/filters/Algorithm/PDAF/config/sensors.h"
#include "camera/filters/Algorithm/PDAF/filter/CPDAF.h"
#include "camera/records/focus/pdaf_result.h"
#include "camera/records/focus/states.h"
#include "camera/records/focus_pixels/SensorDescr.h"
#include "camera/records/metadata.h"
#include "pellum/buffers/CBufferPoolStatic.h"

#include <cmath>
#include <vector>

namespace PDAF::test {

struct Pool : CBufferPoolStatic {
    Pool(std::size_t buffers, std::size_t size)
        : CBufferPoolStatic("Pool", nullptr, buffers, size), total(buffers) {}
    /// Nobody holds a buffer.
    bool whole() {
        // The vector keeps the buffers held; otherwise the pool would hand out the same ones again
        // and the loop would not end. They go back when it is destroyed.
        std::vector<HeldBuffer> all;
        while (HeldBuffer buffer = HeldBuffer::From(this))
            all.push_back(std::move(buffer));
        return all.size() == total;
    }
    const std::size_t total;
};

/// One camera with its lens.
struct Camera {
    Camera(CPDAF& it, std::size_t ch, const SensorDescr& kind = SENSORDESCR_ModA_IMX353_2X1HHC)
        : filter(it), channel(ch), descr(kind) {
        bind_inputs({&in, &cells, &shifts});
        out.AttachFilter(&results);
        filter.BindOutput(ch, 0, CPDAF_OUTPUT_PIN_TO_CAF, &out);
        filter.BindBufferPool(ch, 0, CPDAF_BUFFERPOOL_PDAFMETADATA, &results);
        meta.channel = static_cast<std::uint8_t>(ch);
        meta.masterCam = ch == WIDE_CAM_CH;
        meta.flash.exposurePhase = 1;
        meta.zoom.crop = {0, 0, u32(descr.sizeX), u32(descr.sizeY)};
        meta.ae.gainAnalog = meta.ae.gainSensor = 256;
        meta.ae.luxLevel = 500;
        meta.frameRate = 30 << 8;
        meta.af.lensMode = AF_ACTIVITY_PDAF;
        meta.af.lensPosition = 100;
    }
    ~Camera() {
        // The channel stops before its input pipes are taken away, so that it doesn't run on pipes
        // that are about to vanish.
        stop();
        bind_inputs({});
        out.AttachFilter(nullptr);
    }

    using u32 = std::uint32_t;

    void bind_inputs(const std::array<CPipe*, CPDAF_INPUT_PIN_TOT>& pipes) {
        for (u32 pin = 0; pin < pipes.size(); ++pin)
            filter.BindInput(channel, 0, pin, pipes[pin]);
    }
    void start() {
        filter.configure(channel, sensor);
        filter.ChannelStart(channel);
    }
    void stop() {
        filter.ChannelStop(channel);
        // Gives the results nobody took back to their pool, which Station counts at the end.
        out.Drop();
    }

    /// Collects as the front end would, in the window that the last result asks for.
    void collect() {
        const Rect whole = Rect::WithSize({descr.sizeX, descr.sizeY});
        // Before the first result there is no window. This one lies in the middle of a 4224 by
        // 3024 picture: 832 + 2560 + 832 and 552 + 1920 + 552.
        const Rect wanted = window.isEmpty() ? Rect{{832, 552}, {2560, 1920}} : window;
        // Leaves a border of 18 on each side, hence 36 off the size: of 4224 columns, 18 to 4206
        // remain.
        const Rect seen = wanted.intersected({{18, 18}, {whole.size.x - 36, whole.size.y - 36}});
        auto [x0, y0] = seen.start;
        auto [x1, y1] = seen.end();
        Grid::SnapRect(descr.focusGrid, x0, y0, x1, y1);
        meta.pdcOutRect[0][0] = {x0, y0, u32(x1 - x0), u32(y1 - y0)};
        meta.pdcOutRect[1][0] = meta.rawPdpRect[0] = {0, 0, u32(whole.size.x), u32(whole.size.y)};
    }
    void send() {
        collect();
        send({true, true, false, false});
    }
    /// With some of the four planes.
    void send(const std::array<bool, 4>& has) {
        const auto [record, plane] = expose();
        send(record, plane, has);
    }
    /// Measures of cells, without their pixels.
    void send_cells() {
        collect();
        const auto [record, plane] = expose();
        camera::post_buffers(&cells, sent, {record.get(), plane.get()});
    }
    /// A map that says the same everywhere.
    void send_shift_map(float defocus) {
        constexpr std::uint16_t columns = 64, rows = 48, zero = 8192, gain = 1 << 11;
        constexpr float factor = 3.7f * 2.5f, no_defocus = 0.15f;
        sShiftMapMeta& map = meta.spd.pceMeta;
        map.endX = static_cast<std::uint16_t>(descr.sizeX);
        map.endY = static_cast<std::uint16_t>(descr.sizeY);
        map.offsets[0] = columns;
        map.offsets[1] = rows;
        map.offsets[2] = 2 * columns;
        map.word5228 = zero | gain << 16;
        const auto [record, plane] = expose();
        // For a defocus of 20: 20 / 9.25 + 0.15 is 2.312, times 0x8000 / 2048 = 16 is 37 when
        // rounded, so each sample is 8192 - 37 = 8155. Even a defocus of 0 gives 8190, because of
        // no_defocus.
        std::fill_n(static_cast<std::uint16_t*>(plane->DataPointer()), columns * rows,
                    static_cast<std::uint16_t>(
                        zero - std::lround((defocus / factor + no_defocus) * 0x8000 / gain)));
        plane->WriteBack();
        camera::post_buffers(&shifts, sent, {plane.get(), nullptr, record.get()});
    }
    /// The next frame's metadata, and a plane.
    std::array<HeldBuffer, 2> expose() {
        // Counted before anything is posted, so meta.frameCount is the number of the frame sent
        // last, against which the tests hold result.frameNumber.
        ++meta.frameCount;
        meta.timestamp = IspTimeCodeGet();
        std::array held = {HeldBuffer::From(&metas), HeldBuffer::From(&planes)};
        // A copy, so a later change to meta shows from the next frame on.
        if (held[0]) std::memcpy(held[0]->DataPointer(), &meta, sizeof(meta));
        return held;
    }
    void send(const HeldBuffer& record, const HeldBuffer& plane,
              const std::array<bool, 4>& has = {true, true, false, false}) {
        CBuffer* all[4];
        std::ranges::transform(has, all, [&](bool it) { return it ? plane.get() : nullptr; });
        camera::post_buffers(&in, sent, {record.get(), all[0], all[1], all[2], all[3]});
    }
    /// The newest result. False: there is none.
    bool take() {
        bool taken = false;
        // Empties the pipe oldest first, so the copy that stays is the newest.
        while (const HeldBuffer buffer = camera::drop_oldest(out)) {
            std::memcpy(static_cast<void*>(&result), buffer->DataPointer(),
                        CPDAFResult::payloadSize);
            taken = true;
        }
        if (!taken) return false;
        const auto* const it = reinterpret_cast<const std::int32_t*>(result.afeWindow);
        window = {{it[0], it[1]}, {it[2], it[3]}};
        // The lens moves for TRACKING and rests for any other status. The target is rounded and
        // kept in 0 to 255: 179.6 becomes 180.
        if (result.status == Status::TRACKING)
            meta.af.lensPosition = std::uint16_t(std::clamp(result.target + 0.5f, 0.0f, 255.0f));
        return true;
    }
    /// The next frame, and what has become of it.
    bool pass(unsigned frames = 1) {
        bool taken = false;
        for (; frames != 0; --frames) {
            send();
            pellum::port::sleep(33);
            // Overwritten for each frame, so pass tells whether the last one had a result.
            taken = take();
        }
        return taken;
    }
    int lens() const { return meta.af.lensPosition; }

    CPDAF& filter;
    const std::size_t channel;
    const SensorDescr& descr;
    const SensorUnit unit = {};
    // Its initialiser reads descr, so it must stay declared after it.
    Sensor sensor = {&descr, &unit, {Rect::WithSize({descr.sizeX, descr.sizeY}), 1, 1}, PHOTO};
    sMetaData meta = {};
    Rect window = {};
    CPDAFResult result = {};
    // Declared ahead of the pipes, so the pipes are destroyed first and what they hold can still
    // return here.
    Pool metas{4, sizeof(sMetaData)}, planes{3, 2 << 20}, results{4, sizeof(CPDAFResult)};
    CPipe in{"In", nullptr, 4}, cells{"Cells", nullptr, 4}, shifts{"Shifts", nullptr, 4},
        out{"Out", nullptr, 4};
    std::size_t sent = 0;
};

} // namespace PDAF::test
