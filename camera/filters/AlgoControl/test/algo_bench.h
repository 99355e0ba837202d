#pragma once
// Algorithm control with its two flows on the real engine. The test takes the place of the history,
// of the algorithms and of the sink.

#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/filters/AlgoControl/CAlgoControlFiske.h"
#include "camera/filters/AlgoControl/descriptor.h"
#include "camera/filters/Flow/flow_commands.h"
#include "camera/filters/Flow/test/flow_bench.h"
#include "camera/records/host/sections.h"
#include "camera/records/host/sections_pipeline.h"
#include "camera/records/pipeline/shading_grid.h"

namespace camera::test {

/// Notes what it is told.
struct ListeningFlow : CVideoFlowFiske {
    explicit ListeningFlow(const char* name) : CVideoFlowFiske(name, nullptr, 60, 4, 4) {}
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t room,
                     void* record) override {
        if (opcode != flow_command::IspEngJobDone.opcode) heard.push_back(static_cast<int>(opcode));
        return CVideoFlowFiske::CmdProcessor(opcode, size, room, record);
    }
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override {
        if (pin % FLOWBASE_INPUT_TOT == FLOWBASE_INPUT_FRAME) {
            const auto frame = load<sFrameExtraInfo>(extra);
            frames.push_back(frame.frameCount);
            waits.push_back(frame.bWait);
        }
        CVideoFlowFiske::BufferProcessor(pin, count, buffers, size, extra);
    }
    std::vector<int> heard;
    std::vector<std::uint32_t> frames;
    std::vector<bool> waits; ///< of each frame, for the jobs before it
};

struct PlainServices {
    PlainServices() {
        const sSensorNoiseModel model = {{0x20000, 0x10000, 0x1000, 0x1000}};
        for (const bool second : {false, true})
            noise.SensorNoiseModelSet(0, 0, &model, {}, second);
        tunings.DefaultTuningParamRegister(&tuning);
        tunings.TuningParamRegister(0, &tuning);
        tunings.TuningParamRegister(1, &tuning);
    }

    CSensorTuningParam tuning{"Tuning", nullptr};
    CNoiseModel noise{"Noise", nullptr, 4};
    CTuningParamService tunings{"Tunings", nullptr};
    CPipelineDecimationService decimation{"Decimation", nullptr, 1, 32};
};

/// While the services exist.
struct Filters {
    void Run(const std::function<void()>& body);

    ListeningFlow video{"VFlow"}, still{"SFlow"};
    CAlgoControlFiske algo{"AlgoCtrl", nullptr, 61, 16, 4};
};
struct Pipeline : PlainServices, Filters {};

using Ycc = std::array<int, 3>;

/// What has reached the sink.
struct Output {
    static constexpr std::size_t stride = 1152;

    std::uint32_t number() const { return message.frame.frameCount; }
    HostBlock host() const { return HostBlock(message.buffers[FLOW_FRAME_HOST_METADATA].get()); }
    Ycc at(std::size_t x, std::size_t y, eFlowFrameSlot slot = FLOW_FRAME_STREAM0) const {
        const auto plane = [&](int which) {
            return static_cast<const std::uint8_t*>(message.buffers[slot]->DataPointer(which));
        };
        const std::uint8_t* const pair = plane(1) + y / 2 * stride + x / 2 * 2;
        return {plane(0)[y * stride + x], pair[0], pair[1]};
    }
    /// The middles of eight equal columns.
    std::vector<Ycc> columns(std::size_t width = 288,
                             eFlowFrameSlot slot = FLOW_FRAME_STREAM0) const {
        std::vector<Ycc> all;
        for (std::size_t i = 0; i < 8; ++i)
            all.push_back(at((2 * i + 1) * width / 16, 100, slot));
        return all;
    }

    Message message;
};

/// One camera, whose frames show eight columns: black, three greys, white, red, green and blue.
class AlgoChannel {
  public:
    static constexpr std::uint16_t width = 1152, height = 864, black = 64;
    static constexpr std::uint16_t previewWidth = width / 4, previewHeight = height / 4;
    static constexpr sBTRect whole = {0, 0, width, height};
    using Edit = std::function<void(sMetaData&)>;

    AlgoChannel(Filters& filters, std::size_t channel);
    ~AlgoChannel();

    /// The outputs and what the commands have set for the stream are lost at a stop.
    void Start();
    void Stop();

    /// `recorded` is copied into the frame's host block. Doesn't wait for the job's end.
    void Send(const Edit& edit = {}, eFrameKind kind = FRAME_KIND_PREVIEW,
              std::span<const std::byte> recorded = {});
    /// A frame from elsewhere.
    void Send(std::initializer_list<CBuffer*> buffers, const sFrameExtraInfo& extra);
    /// Lets all tasks come to rest.
    std::vector<Output> Receive();
    Output Process(const Edit& edit = {}, eFrameKind kind = FRAME_KIND_PREVIEW);
    /// What algorithm control has sent to another filter.
    std::vector<Message> Sent(eCAlgoControlOutput pin);
    /// As one of those filters. Tone tables are made for a frame of that kind.
    void Give(eCAlgoControlInput pin, const std::function<void(void*)>& fill,
              std::uint32_t frame = 0, eFrameKind kind = FRAME_KIND_STILL);
    /// What both flows take their buffers from.
    TestPool& Lent(std::size_t pin) { return flowPools_.at(pin); }
    /// The video flow's answers wait.
    void HoldAnswers(bool hold);
    /// Only while the filter rests.
    sAlgoControlChDescr& Descriptor();
    /// A pixel of the frames to come; 10 bits, with the black level.
    std::uint16_t& Pixel(std::size_t x, std::size_t y) {
        return raw_.as<std::uint16_t>()[y * width + x];
    }

    CAlgoControlFiske& algo;
    const std::size_t ch;
    std::uint32_t frameCount = 0; ///< of the next frame
    HostLayout layout;            ///< of its host block
    CBuffer* shading = nullptr;   ///< of the frames to come
    CBuffer* output = nullptr;    ///< that they bring
    CBuffer* tones = nullptr;     ///< of the reference frame that stills share settings with
    CPipe toVideo{"ToVideo", nullptr, 4};

  private:
    void Wire(bool on);
    void Paint();

    Filters& filters_;
    CIspEngineClientFiske client_{"Client", nullptr, 6, true};
    CPipe frames_{"Frames", nullptr, 4}, toStill_{"ToStill", nullptr, 4},
        sink_{"Sink", nullptr, 32};
    CPipe answers_[2] = {{"Answers", nullptr, 8}, {"Answers", nullptr, 8}};
    CPipe jobsDone_[2] = {{"Done", nullptr, 8}, {"Done", nullptr, 8}};
    std::map<std::size_t, CPipe> results_, measurements_;
    CFlowBundlePool bundles_{"Bundles", nullptr, 12};
    TestPool raws_{1, 1, 2 * width*height, 2 * width}, metas_{26, 1, sizeof(sMetaData), 0};
    TestPool blocks_{26, 1, 128 << 10, 0}, largeBlocks_{1, 1, 1600 << 10, 0};
    TestPool tables_{8, 1, 128 << 10, 1024};
    std::map<std::size_t, TestPool> flowPools_, algoPools_;
    HeldBuffer raw_ = raws_.Take();
    std::size_t sent_ = 0;
    bool started_ = false;
};

inline void with_hue_map(sMetaData& meta) {
    meta.isSifrOn = meta.hr.on = 1;
    meta.hr.gain = 8192;
    meta.hr.downSampleX = meta.hr.downSampleY = 8;
    meta.hr.exposureRatio = 4;
}

inline AlgoChannel::Edit in_passes(eMultiPassMode mode) {
    return [mode](sMetaData& meta) {
        sMultiPassProcessing passes = {};
        passes.multiPassMode = mode & 15;
        meta.tm.multiPass = passes.word();
    };
}

/// As local tone mapping makes them from a frame's statistics.
inline auto tables_for(std::uint32_t frame) {
    return [frame](void* data) {
        sLTMMetaData& header = static_cast<sLTMMetaDataBuffer*>(data)->meta;
        header = {};
        header.valid = 1;
        header.frameCount = frame;
        header.lutsCountX = 8;
        header.lutsCountY = 6;
        header.stride = 1472;
        header.outputGain = 1024;
        header.softGain = header.exposureRatio = header.gainDownFactor = 1;
    };
}

void fill_shading(sLensShadingMeta& it);

inline int algo_rounds(int usual) {
    const char* const text = std::getenv("ALGO_ROUNDS");
    return text != nullptr ? std::atoi(text) : usual;
}

struct AlgoBench : PoweredBoard {
    void with_pipeline(const std::function<void(Pipeline&)>& body);
    void with_channel(const std::function<void(AlgoChannel&)>& body);
};

} // namespace camera::test
