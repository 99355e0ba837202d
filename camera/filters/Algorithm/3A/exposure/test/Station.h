#pragma once
// An exposure filter before the small scene, with as much of the capture filter as plays its
// results. It is more urgent than its caller, so it has answered when a call comes back.

#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/common/SysUtil.h"
#include "camera/drivers/Algorithm/3A/exposure/test/Rig.h"
#include "camera/filters/Algorithm/3A/CAEVemraIR.h"
#include "camera/filters/Algorithm/3A/common/flash_phase.h"
#include "camera/records/exposure/capture_messages.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/tasks/CTaskPool.h"

#include <cstring>
#include <map>

namespace aaa::test {

template <typename Filter, std::size_t channel, auto... arguments>
struct Station {
    static constexpr std::size_t ch = channel;

    explicit Station(float lux) {
        scene.lux = lux;
        scene.meta.channel = ch;
        scene.meta.masterCam = 1;
        scene.meta.irExposureLimitUs = 12'000;
        filter.BindInput(ch, 0, CAE_INPUT_STATS, &in);
        out.AttachFilter(&results);
        filter.BindOutput(ch, 0, CAE_OUTPUT_0, &out);
        filter.BindBufferPool(ch, 0, CAE_POOL_0, &results);
        Start();
    }
    ~Station() {
        Stop();
        out.Drop();
        out.AttachFilter(nullptr);
    }
    /// As the controller sets a camera up.
    void Start() {
        const sEITParams limits = sensor_limits();
        filter.EITBoundariesSet(ch, CONTEXT_SWITCH_CONFIG_NORMAL, &limits, true);
        filter.EITBoundariesUpdate(ch, CONTEXT_SWITCH_CONFIG_NORMAL, true);
        for (int type = 0; type < CAE_TABLE_TOT; ++type)
            filter.ExpGainTableSet(ch, eCAETableType(type), 0, nullptr, 0, true);
        filter.ConvergenceSpeedSet(ch, 128, 128, true);
        filter.Start();
        filter.ChannelStart(ch);
    }
    void Stop() {
        filter.ChannelStop(ch);
        filter.Stop();
    }

    /// Answers what the last of them has metered.
    u32 Frames(int count = 1) {
        while (count-- > 0) {
            scene.Shoot();
            sMetaData& meta = *metaBuffer.template as<sMetaData>() = scene.meta;
            if (const auto mark = bracketMarks.find(meta.ae.counter); mark != bracketMarks.end()) {
                meta.ae.bracketingCapture = 1;
                std::tie(meta.ae.bracketMode, meta.ae.lastBracket) = mark->second;
                bracketMarks.erase(mark);
            }
            if (!projectorOn) meta.ae.strobePattern = exposure::strobe_dark;
            if (hostsLight != 0) meta.ae.strobePattern = hostsLight;
            std::memcpy(stats->DataPointer(), &scene.Header(), stats->Size());
            camera::post_buffers(&in, sent, {stats.get(), metaBuffer.get()});
            Listen();
        }
        return result.sceneBrightness;
    }
    void Listen() {
        for (pellumMsg message; out.Pend(&message, 0) == 0;) {
            if (message.kind() == pellumMsgKind::buffer_reference) {
                result = *HeldBuffer(message.buffers()[0]).template as<sAEMetaDataExt>();
                Play();
            } else if (const u32 word = camera::load<u32>(&message.data);
                       capture_message::kind_of(word) == capture_message::pause) {
                projectorOn = word == capture_message::resume;
            } else if (capture_message::kind_of(word) == capture_message::burst_dropped) {
                droppedBursts.push_back(word);
            } else if (word == capture_message::darkness) {
                sAEMetaData dark = scene.meta.ae;
                dark.updateFlags = AE_REQUEST_INFRARED;
                dark.strobePattern = exposure::strobe_dark;
                dark.counter = number_;
                scene.Request(dark);
            }
        }
    }
    void Flash(camera::FlashPhase phase, float lux) {
        scene.meta.flash.flashPhase = u32(phase);
        scene.flash_lux = lux;
    }

    SmallScene scene;
    sAEMetaDataExt result = {};
    std::vector<u32> bracketModes; ///< of those that have been played
    std::vector<u32> droppedBursts;
    bool projectorOn = true;
    u32 hostsLight = 0; ///< the pattern that its own programme gives each frame

    CBufferPoolStatic results{"Pool", nullptr, 2, sizeof(sAEMetaDataExt)},
        metas{"Pool", nullptr, 1, sizeof(sMetaData)},
        statistics{"Pool", nullptr, 1, scene.Header().statBufferSizeTotal};
    const HeldBuffer metaBuffer = HeldBuffer::From(&metas), stats = HeldBuffer::From(&statistics);
    CPipe in{"In", nullptr, 2}, out{"Out", nullptr, 16};
    Filter filter{"AE", nullptr, 10, arguments...};

  private:
    void Play() {
        if (result.updateFlags == 0) return;
        number_ = result.counter;
        sAEMetaData one = result;
        if (one.updateFlags & AE_REQUEST_INFRARED) one.strobePattern = result.ir.pattern;
        const bool repeats = result.aeMode == AE_UPDATE_IR_REPEAT;
        if (repeats) one.strobePattern = result.ir.irStrobe[0];
        if (result.aeMode == AE_UPDATE_IR_CANCEL) one.updateFlags = AE_REQUEST_INFRARED;
        const bool bracket = result.bracketFrameCount != 0 && !repeats;
        if (!bracket) return scene.Request(one);

        bracketModes.push_back(result.pair.masterFrames[0].bracketMode);
        for (u32 k = 0; k < result.bracketFrameCount; ++k, ++one.counter) {
            exposure::write_exposure(one, result.pair.masterFrames[k]);
            one.strobePattern = ch == 3 ? result.ir.irStrobe[k] : 0;
            bracketMarks[one.counter] = {result.pair.masterFrames[k].bracketMode,
                                         k + 1 == result.bracketFrameCount};
            scene.Request(one);
        }
        number_ = u16(one.counter - 1);
        // The last frame's exposure stays.
        if (result.aeMode == AE_UPDATE_SEQUENCE || result.flashUpdate != 0) return;
        const u16 behind = one.counter;
        one = scene.meta.ae;
        one.updateFlags = exposure::request_all;
        one.counter = behind;
        one.strobePattern = exposure::strobe_dark;
        number_ = behind;
        scene.Request(one);
    }

    std::map<u16, std::pair<u32, bool>>
        bracketMarks; ///< by number: the mode, and whether it is last
    std::size_t sent = 0;
    u16 number_ = 0; ///< the last that a frame is to show
};

using RearStation = Station<CAEVemra, 0, AE_MULTICH_BACK_DUAL>;
using TeleStation = Station<CAEVemra, 1, AE_MULTICH_BACK_DUAL>;
using InfraredStation = Station<CAEVemraIR, 3, std::size_t{3}, AE_MULTICH_IR>;

/// Asks from a task of its own, since the caller waits for frames.
template <typename Station>
struct Asker {
    using Request = int (*)(CAEVemra&, std::size_t);

    /// Of the frames, only the first `seen` are measured.
    Asker(Station& station, Request request, int frameMs = 1, int seen = 30)
        : it(station), send(request) {
        CTaskPool::Instance()->Spawn("ASK", 11, 4096, ask, this, true);
        for (; frames < 30 && !answer; ++frames)
            it.Frames(frames < seen), ISP_delay(0, frameMs);
    }
    static void ask() {
        auto& self = *static_cast<Asker*>(CTaskPool::InqTaskArg());
        self.answer = self.send(self.it.filter, self.it.ch);
        CTaskPool::Instance()->Terminate(0);
    }
    Station& it;
    const Request send;
    std::optional<int> answer;
    int frames = 0; ///< that it has taken
};

inline int prepare(CAEVemra& filter, std::size_t ch) {
    return filter.ConvergeAndSaveAEParams(ch, false, true);
}
inline int lock(CAEVemra& filter, std::size_t ch) { return filter.UpdateSuspend(ch, true); }

} // namespace aaa::test
