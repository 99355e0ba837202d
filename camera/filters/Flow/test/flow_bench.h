#pragma once
// A flow on the real engine, with the test in the place of algorithm control and of the consumers.

#include "arch/tag.h"
#include "camera/IspEngine/Fiske/CIspEngineClientFiske.h"
#include "camera/bases/post.h"
#include "camera/common/services/CPowerControlServiceFiske.h"
#include "camera/filters/Flow/CFlowBundlePool.h"
#include "camera/filters/Flow/CVideoFlowFiske.h"
#include "camera/system/test/board.h"
#include "pellum/link/CSharedMemory.h"

#include <deque>
#include <map>

namespace camera::test {

using testing::ElementsAre;
using testing::ElementsAreArray;
using testing::IsEmpty;

/// Buffers whose planes are all alike, in memory that the hardware can reach.
class TestPool {
  public:
    TestPool(std::size_t count, std::size_t planes, std::size_t bytes, std::size_t stride)
        : count_(count), sizes_{bytes, bytes, bytes, bytes}, strides_{stride, stride, stride,
                                                                      stride},
          total_(CBufferPoolStatic::PoolSizeGet(count, planes, sizes_, alignments_)),
          memory_(CSharedMemory::Malloc(total_, arch::tag("TEST")), CSharedMemory::Free),
          pool("Pool", nullptr, memory_.get(), total_, count, planes, sizes_, alignments_,
               strides_) {}
    bool IsFull() const { return pool.BufferInPoolGet() == static_cast<int>(count_); }
    HeldBuffer Take() { return HeldBuffer(pool.Get(0)); }

  private:
    const std::size_t count_, sizes_[4], strides_[4], alignments_[4] = {64, 64, 64, 64}, total_;
    std::unique_ptr<void, std::function<void(void*)>> memory_;

  public:
    CBufferPoolStatic pool;
};

struct Message {
    std::vector<HeldBuffer> buffers;
    sFrameExtraInfo frame;
    sFlowExtraInfo job;
};

/// The pipes and the engine's client of one channel.
struct FlowChannel {
    static constexpr std::uint16_t width = 64, height = 48;

    FlowChannel(CVideoFlowFiske& flowIn, std::size_t chIn) : flow(flowIn), ch(chIn) {
        for (std::size_t pin = 0; pin < FLOWBASE_INPUT_TOT; ++pin)
            flow.BindInput(ch, 0, pin, &inputs.emplace_back("In", nullptr, 4));
        for (std::size_t pin = 0; pin < VFLOWFISKE_OUTPUT_TOT; ++pin) {
            outputs.emplace_back("Out", nullptr, pin == FLOWBASE_OUTPUT_FRAME ? 6 : 32);
            outputs.back().AttachFilter(&client);
            flow.BindOutput(ch, 0, pin, &outputs.back());
        }
        flow.BindBufferPool(ch, 0, FLOWBASE_BUFFER_POOL_OUTPUT_ALGO_BUF, &bundles);
        flow.ChannelStart(ch);
        setup.input = {0,   0,     width, height, DMA_PIXEL_FORMAT_RAW10, FE_PIXEL_PACKED,
                       255, false, false, {},     {0, 0, width, height}};
        setup.maxPasses = setup.numOfOutputStreams = 1;
        setup.pClient = &client;
        setup.dstEn = FLOW_DST_RSCL0 | FLOW_DST_BAYER | FLOW_DST_RSM | FLOW_DST_NOI | FLOW_DST_CLR |
                      FLOW_DST_BES;
        setup.outStrmConfig[0] = stream;
    }
    ~FlowChannel() {
        if (started) Stop();
        flow.ChannelStop(ch);
        for (std::size_t pin = 0; pin < FLOWBASE_INPUT_TOT; ++pin)
            flow.BindInput(ch, 0, pin, nullptr);
        for (std::size_t pin = 0; pin < VFLOWFISKE_OUTPUT_TOT; ++pin)
            flow.BindOutput(ch, 0, pin, nullptr);
        for (CPipe& pipe : outputs) {
            pipe.AttachFilter(nullptr);
            pipe.Drop();
        }
        for (const auto& [pin, pool] : pools)
            EXPECT_TRUE(pool.IsFull()) << "pool " << pin;
        EXPECT_TRUE(raws.IsFull() && metas.IsFull() && tables.IsFull());
        EXPECT_EQ(bundles.BufferInPoolGet(), 12);
    }

    TestPool& Lend(std::size_t pin, std::size_t count = 8, std::size_t planes = 2,
                   std::size_t bytes = 256 * 64, std::size_t stride = 256) {
        TestPool& it = pools.try_emplace(pin, count, planes, bytes, stride).first->second;
        flow.BindBufferPool(ch, 0, pin, &it.pool);
        return it;
    }
    /// In a running channel, beside the scaled streams.
    void Select(eFlowBaseOutStrmSelect output, eDMAPixelFormat format) {
        sFlowBaseOutStrmConfig config = stream;
        config.dmaFmt = format;
        flow.ConfigOutStream(output, &config, 1, ch);
        flow.ConfigOutStreamSelect(output, 0, ch, true, true);
    }
    void Start() {
        flow.SetupFlow(&setup, ch);
        flow.StartFlow(&data, ch);
        started = true;
    }
    void Stop() {
        flow.StopFlow(ch);
        flow.ExitFlow(ch);
        started = false;
    }

    /// Sends a pass or step of a frame with the next request, and lets all tasks come to rest.
    /// `output` is the buffer that a reprocessed frame brings with it.
    void Send(sFrameExtraInfo frame, const std::function<void(sMetaData&)>& edit = {},
              CBuffer* output = nullptr) {
        const HeldBuffer raw = raws.Take(), meta = metas.Take(), other = tables.Take();
        std::memset(meta->DataPointer(), 0, sizeof(sMetaData));
        if (edit) edit(*meta.as<sMetaData>());
        data.ispConfigId = static_cast<std::uint16_t>(sent % requests);
        data.passId = frame.passId;
        std::uint32_t seqNum = 0;
        flow.UpdateAlgData(&data, 0, &seqNum, ch);
        post_buffers(&inputs[FLOWBASE_INPUT_FRAME], sent,
                     {raw.get(), meta.get(), other.get(), output, raw.get(), other.get()}, frame);
        pellum::port::sleep(2);
    }
    static sFrameExtraInfo Frame(std::uint32_t number, std::uint8_t pass = 0,
                                 std::uint8_t step = 0) {
        sFrameExtraInfo frame = {};
        frame.frameCount = number;
        frame.passId = pass;
        frame.stepId = step;
        return frame;
    }

    std::vector<Message> Receive(std::size_t pin) {
        std::vector<Message> all;
        for (pellumMsg it; outputs[pin].Pend(&it, 0) == 0;)
            all.push_back({{it.buffers().begin(), it.buffers().end()},
                           load<sFrameExtraInfo>(it.references.extra),
                           load<sFlowExtraInfo>(it.references.extra)});
        return all;
    }
    std::vector<std::uint32_t> Frames(std::size_t pin = FLOWBASE_OUTPUT_FRAME) {
        std::vector<std::uint32_t> numbers;
        for (const Message& message : Receive(pin))
            numbers.push_back(message.frame.frameCount);
        return numbers;
    }
    /// What algorithm control has been told: the frames' numbers, negative for dropped jobs.
    std::vector<int> Answers() {
        std::vector<int> numbers;
        for (const Message& message : Receive(FLOWBASE_OUTPUT_ALG_DATA))
            numbers.push_back(message.job.dropped ? -int(message.job.frameNum)
                                                  : int(message.job.frameNum));
        return numbers;
    }

    /// From now on the engine's completions are lost; the test may make its own.
    void Silence() { client.Mask(INTERRUPT_SRC_SOURCE_DONE); }
    void Listen() { client.Unmask(INTERRUPT_SRC_SOURCE_DONE); }
    int End(std::uint32_t ispJobId) {
        const int result = CFlowBase::IspEngineCallback(static_cast<CFlowBase*>(&flow), 0,
                                                        INTERRUPT_SRC_SOURCE_DONE, 0, ispJobId);
        pellum::port::sleep(2);
        return result;
    }

    static constexpr unsigned int requests = 12;
    static constexpr sFlowBaseOutStrmConfig stream = {
        0, 0, 32, 24, DMA_PIXEL_FORMAT_YCC4208_2PLANE, FE_PIXEL_UNPACKED, 0, 0, 1, 0, 0, 0};

    CVideoFlowFiske& flow;
    const std::size_t ch;
    CIspEngineClientFiske client{"Client", nullptr, requests, false};
    std::deque<CPipe> inputs, outputs;
    std::map<std::size_t, TestPool> pools;
    TestPool raws{24, 2, 256 * 128, 256}, metas{24, 1, sizeof(sMetaData), 0},
        tables{28, 1, 256 * 64, 256};
    CFlowBundlePool bundles{"Bundles", nullptr, 12};
    sFlowBaseSetupInfo setup = {};
    sFlowBaseAlgDataInfo data = {};
    std::size_t sent = 0;
    bool started = false;
};

struct FlowBench : PoweredBoard {
    /// What a job has found in its bank.
    struct Seen {
        std::uint32_t source;
        std::vector<int> channels;
        std::map<int, chip::isp::Plane> planes;
        std::map<int, std::pair<std::uint32_t, std::uint32_t>> lines; ///< address and size
    };
    struct Idle : chip::isp::Stage {
        void finish(const chip::isp::Job&, std::uint32_t) override {}
    };

    explicit FlowBench(bool withPixels = false) {
        for (std::uint32_t section = 0; section < ISPHWFISKESectionId_MaxNbr && !withPixels;
             ++section)
            board.isp().plug(section, idle);
        board.isp().on_start = [this](const chip::isp::Job& job) {
            Seen& seen = jobs.emplace_back(Seen{job.source, {}, {}, {}});
            for (std::uint32_t section = 0; section < job.sections.size(); ++section)
                for (const int channel : isp::map.sections[section].channels) {
                    const isp::Channel& it = isp::map.channels[channel];
                    const bool picture = isp::dma::layout_of(it) != nullptr;
                    if (!job.sections[section] ||
                        (!picture && it.bytes != isp::dma::linear_bytes) ||
                        !job.is_enabled(channel))
                        continue;
                    seen.channels.push_back(channel);
                    if (picture)
                        seen.planes[channel] = chip::isp::plane_of(job.bank, channel);
                    else
                        seen.lines[channel] = {
                            get(job.bank, isp::dma::linear_address.in(it.offset)),
                            get(job.bank, isp::dma::linear_size.in(it.offset)) << it.unit_shift};
                }
            std::ranges::sort(seen.channels);
        };
    }

    /// With the video flow and the still flow.
    void with_flows(const std::function<void(CVideoFlowFiske&, CVideoFlowFiske&)>& body) {
        powered([&](Configurator& system) {
            system.CreateISPEngine(42);
            CVideoFlowFiske video("VFlow", nullptr, 60, 4, 4), still("SFlow", nullptr, 60, 4, 4);
            video.Start();
            still.Start();
            body(video, still);
            still.Stop();
            video.Stop();
        });
    }
    void with_channel(const std::function<void(FlowChannel&)>& body) {
        with_flows([&](CVideoFlowFiske& video, CVideoFlowFiske&) {
            FlowChannel channel(video, 0);
            body(channel);
        });
    }

    Idle idle;
    std::vector<Seen> jobs;
};

} // namespace camera::test
