// A frame is made with what is set for it, whatever its camera, or another one, has made before.

#include "camera/IspEngine/driver/CISPBESProcDrv.h"
#include "camera/IspEngine/registers/blocks/colour.h"
#include "camera/IspEngine/registers/channel.h"
#include "camera/drivers/PIODMA/CPIODMA.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/filters/DPCPROC/settings.h"
#include "camera/wire/properties.h"

namespace camera::test {
namespace {

/// What a frame's jobs find, by offset. A table stands at its port, with a sum of its entries.
using Registers = std::map<std::uint32_t, std::uint32_t>;

/// A stage begins with the switch that bypasses it, and then none of its other registers is read.
bool is_bypassed(const chip::isp::Bank& bank, std::uint32_t stage) {
    const bool bit = bank.read(stage) & 1;
    return isp::map.table_at(stage) < 0 && bit != (stage == isp::colour::high_pass::on.offset);
}
bool is_read(const chip::isp::Bank& bank, int table) {
    namespace tone = isp::colour::tone;
    return table == tone::global_curve_table   ? get(bank, tone::global_curve_on)
           : table == tone::compensation_table ? get(bank, tone::local_curves_on)
                                               : true;
}

/// All but where its memory lies.
void note_channel(const chip::isp::Job& job, const isp::Channel& channel, Registers& found) {
    const isp::dma::Layout* const layout = isp::dma::layout_of(channel);
    if (layout == nullptr && channel.bytes != isp::dma::linear_bytes) return;
    const std::uint32_t address = layout != nullptr ? layout->format + isp::dma::address.offset
                                                    : isp::dma::linear_address.offset;
    const bool on = job.is_enabled(channel.id);
    found[channel.offset] = on;
    for (std::uint32_t at = 4; on && at < channel.bytes; at += 4)
        if (at != address) found[channel.offset + at] = job.bank.read(channel.offset + at);
}

void note_section(const chip::isp::Job& job, const isp::SectionInfo& section, Registers& found) {
    for (const std::uint16_t id : section.segments) {
        const auto& [stage, owner, isDma] = isp::map.segments[id];
        const bool bypassed = is_bypassed(job.bank, stage.first);
        if (!isDma) found[stage.first] = bypassed;
        for (std::uint32_t at = stage.first; !isDma && !bypassed && at <= stage.last; at += 4)
            if (isp::map.table_at(at) < 0) found[at] = job.bank.read(at);
    }
    for (const isp::Range& results : section.results)
        std::erase_if(found, [&](const auto& it) { return results.contains(it.first); });
    for (const std::uint8_t id : section.tables) {
        const isp::TableInfo& table = isp::map.tables[id];
        if (table.isResult || !is_read(job.bank, id) ||
            is_bypassed(job.bank, isp::map.segments[table.segment].range.first))
            continue;
        std::uint32_t sum = 0;
        for (std::uint32_t component = 0; component < table.compNbr; ++component)
            for (const std::uint32_t value : job.bank.table(id, component))
                sum = 31 * sum + value;
        found[table.port] = sum;
    }
    for (const std::uint8_t id : section.channels)
        note_channel(job, isp::map.channels[id], found);
}

/// The host's block of a frame, as if its tones had been mapped.
std::vector<std::byte> recorded(const Output& output) {
    const CBuffer& block = *output.message.buffers[FLOW_FRAME_HOST_METADATA].get();
    const auto* const first = static_cast<const std::byte*>(block.DataPointer());
    std::vector<std::byte> copy(first, first + block.Size());
    auto& luts = *HostBlock(copy.data(), copy.size()).section<sCIspMetaDataSharedLTMLuts>();
    luts.valid = luts.padded = 1;
    luts.lutsCountXPadded = 8 + LTM_BORDER;
    luts.lutsCountYPadded = 6 + LTM_BORDER;
    luts.stride = 1472;
    return copy;
}

struct Camera {
    Pipeline& pipeline;
    PoweredBoard& bench;
    std::unique_ptr<AlgoChannel> channel = std::make_unique<AlgoChannel>(pipeline, 0);
    std::vector<std::byte> record = {};

    void with(std::uint32_t property) {
        channel->algo.PropertyWrite(channel->ch, property, 1);
        channel->Process();
        channel->algo.PropertyWrite(channel->ch, property, 0);
    }
    void with_depth(eFrameKind kind) {
        channel->algo.PDEEnable(channel->ch, true, true);
        channel->Process({}, kind);
        channel->algo.PDEEnable(channel->ch, false, false);
    }
};

struct Event {
    const char* name;
    void (*pass)(Camera& it);
    bool isFrame = true; ///< whose registers are looked at, too
    bool isClean = true; ///< it leaves nothing in registers that the next frame's blocks don't read
};
constexpr Event events[] = {
    {"a preview", [](Camera& it) { it.channel->Process(); }},
    {"a photograph", [](Camera& it) { it.channel->Process({}, FRAME_KIND_STILL); }},
    {"a frame of a burst",
     [](Camera& it) {
         it.channel->Process([](sMetaData& meta) { meta.ae.bracketingCapture = 1; });
     }},
    {"a preview with a hue map",
     [](Camera& it) {
         it.channel->Process([](sMetaData& meta) { with_hue_map(meta), meta.hr.gain = 4096; });
     },
     true, false},
    {"a frame of a panorama", [](Camera& it) { it.with(property::panorama_pipeline); }},
    {"a raw frame's small picture", [](Camera& it) { it.with(0x1410); }},
    {"a preview with depth", [](Camera& it) { it.with_depth(FRAME_KIND_PREVIEW); }},
    {"a photograph with depth", [](Camera& it) { it.with_depth(FRAME_KIND_STILL); }},
    {"a picture of the host's own",
     [](Camera& it) {
         TestPool pool(1, 2, Output::stride * AlgoChannel::height, Output::stride);
         const HeldBuffer buffer = pool.Take();
         it.channel->output = buffer.get();
         it.channel->Process(
             [](sMetaData& meta) {
                 meta.zoom.windows.outputSize[0] = {576, 432};
             },
             FRAME_KIND_GENERAL_PROCESS);
         it.channel->output = nullptr;
     }},
    {"a frame that the host sends back",
     [](Camera& it) {
         it.channel->Send([](sMetaData& meta) { meta.format.path = STREAMING_MODE_REPROCESS; },
                          FRAME_KIND_PREVIEW, it.record);
         it.channel->Receive();
         it.channel->algo.ReProcessingGo(it.channel->ch);
         it.channel->Receive();
     }},
    {"a stream with tone mapping",
     [](Camera& it) {
         it.channel->Give(CALGOCONTROL_INPUT_LTM, tables_for(0));
         it.channel->Process();
         it.channel->Stop();
         it.channel->Start();
     },
     false},
    {"a dark photograph and a frame without a picture",
     [](Camera& it) {
         it.channel->Process([](sMetaData& meta) { meta.ae.gainAnalog = 4096; }, FRAME_KIND_STILL);
         it.channel->algo.CameraProcessingConfig(0, CISP_CAM_PROCESSING_MODE_INFRARED);
         it.channel->Process();
         it.channel->algo.CameraProcessingConfig(0, CISP_CAM_PROCESSING_MODE_COLOR);
     },
     false},
    {"a dark capture whose last pass comes behind a preview",
     [](Camera& it) {
         const std::uint32_t capture = it.channel->frameCount;
         it.channel->Send(
             [](sMetaData& meta) {
                 in_passes(MULTI_PASS_MODE_HDR_CAPTURE)(meta);
                 meta.ae.gainAnalog = 4096;
             },
             FRAME_KIND_STILL);
         it.channel->Process();
         it.channel->Give(CALGOCONTROL_INPUT_LTM, tables_for(capture));
         it.channel->Receive();
     },
     false},
    {"another camera",
     [](Camera& it) {
         Camera other = {it.pipeline, it.bench, std::make_unique<AlgoChannel>(it.pipeline, 1)};
         other.channel->algo.DualRsclEnable(1, true, true);
         other.channel->Process(with_hue_map);
         other.with(0x1410);
         other.with_depth(FRAME_KIND_STILL);
     },
     false},
    {"a sleep",
     [](Camera& it) {
         it.channel->Stop();
         CISPBESProcDrv::suspendFunc();
         CSystemConfigurator::Instance()->SaveHWRegConfigs();
         it.bench.board.isp().reset();
         for (CPIODMA* const dma : {CPIODMA::pInstance, CPIODMA::pInstance2})
             if (dma != nullptr) dma->Init(true);
         CISPBESProcDrv::resumeFunc();
         CSystemConfigurator::Instance()->LoadHWRegConfigs();
         it.channel->Start();
     },
     false},
};

TEST_F(AlgoBench, AFramesRegistersAreTheSameWhateverWentBefore) {
    Registers found;
    board.isp().set_detail(chip::Detail::none);
    board.isp().on_start = [&](const chip::isp::Job& job) {
        for (std::size_t id = 0; id < job.sections.size(); ++id)
            if (job.sections[id]) note_section(job, isp::map.sections[id], found);
    };
    with_pipeline([&](Pipeline& pipeline) {
        CPowerControlServiceFiske power("PowerControl", nullptr); // the back end's, between frames
        // At high frame rates a frame may find the last settings of these.
        for (const algo::Slot slot : {algo::Slot::raw_noise, algo::Slot::noise_filter,
                                      algo::Slot::full_scaler, algo::Slot::band_noise})
            pipeline.decimation.AddOrModifyOneConfig(std::uint16_t(slot), 0, 1);
        const auto behind = [&](const Event* before, const Event& frame) {
            Camera it = {pipeline, *this};
            it.channel->algo.RNFEnable(0, true);
            it.channel->Give(CALGOCONTROL_INPUT_DPC, [](void* defects) {
                std::memset(defects, 0, sizeof(sRawProcDPCCreskParams));
            });
            it.record = recorded(it.channel->Process());
            if (before != nullptr) before->pass(it);
            it.channel->frameCount = 40;
            found.clear();
            frame.pass(it);
            return found;
        };
        for (const Event& frame : events) {
            if (!frame.isFrame) continue;
            const Registers expected = behind(nullptr, frame);
            for (const Event& before : events) {
                if (!before.isClean) continue;
                for (const auto& [offset, value] : behind(&before, frame)) {
                    const auto it = expected.find(offset);
                    EXPECT_TRUE(it != expected.end() && it->second == value)
                        << frame.name << " behind " << before.name << ": register " << std::hex
                        << offset << " is " << value << " instead of "
                        << (it != expected.end() ? it->second : 0);
                }
            }
        }
    });
}

} // namespace
} // namespace camera::test
