// A frame is made with what is set for it, whatever its camera, or another one, has made before.

#include "camera/IspEngine/driver/CISPBESProcDrv.h"
#include "camera/drivers/PIODMA/CPIODMA.h"
#include "camera/filters/AlgoControl/test/algo_bench.h"
#include "camera/filters/AlgoControl/test/job_registers.h"
#include "camera/filters/DPCPROC/settings.h"
#include "camera/wire/properties.h"

namespace camera::test {
namespace {

/// The host's block of a frame, as if its tones had been mapped.
std::vector<std::byte> recorded(const Output& output) {
    // The bytes are copied out because the block belongs to the output's buffer, while the copy is
    // kept in the camera and handed in again with a later frame.
    const CBuffer& block = *output.message.buffers[FLOW_FRAME_HOST_METADATA].get();
    const auto* const first = static_cast<const std::byte*>(block.DataPointer());
    std::vector<std::byte> copy(first, first + block.Size());
    auto& luts = *HostBlock(copy.data(), copy.size()).section<sCIspMetaDataSharedLTMLuts>();
    // The tables' own contents stay as the frame left them; only the flags and the dimensions are
    // written here. Both counts include LTM_BORDER on top of the 8 by 6 grid.
    luts.valid = luts.padded = 1;
    luts.lutsCountXPadded = 8 + LTM_BORDER;
    luts.lutsCountYPadded = 6 + LTM_BORDER;
    luts.stride = 1472;
    return copy;
}

// What an event may work on. It is an aggregate: with two initialisers the channel is made on
// camera 0 of the pipeline, with a third the caller's channel is taken instead. As the default
// reads the pipeline, that member has to stay declared before the channel.
struct Camera {
    Pipeline& pipeline;
    PoweredBoard& bench;
    std::unique_ptr<AlgoChannel> channel = std::make_unique<AlgoChannel>(pipeline, 0);
    std::vector<std::byte> record = {};

    // Sets the property for one frame only. It goes back to 0 afterwards, so that what a later
    // frame shows is left over from this one and not still asked for.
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

// One thing a camera can do. The pass is a plain function pointer, so its lambdas can't capture,
// and everything they need has to come through the Camera.
struct Event {
    const char* name;
    void (*pass)(Camera& it);
    bool isFrame = true; ///< whose registers are looked at, too
};
// Every entry serves as the history of a frame; those with isFrame set are also the frame under
// test. A new entry is therefore run against all the others, and against itself.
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
     }},
    {"a frame of a panorama", [](Camera& it) { it.with(property::panorama_pipeline); }},
    {"a raw frame's small picture", [](Camera& it) { it.with(0x1410); }},
    {"a preview with depth", [](Camera& it) { it.with_depth(FRAME_KIND_PREVIEW); }},
    {"a photograph with depth", [](Camera& it) { it.with_depth(FRAME_KIND_STILL); }},
    {"a picture of the host's own",
     [](Camera& it) {
         // The pool is declared before the buffer taken from it, so it is destroyed after it.
         TestPool pool(1, 2, Output::stride * AlgoChannel::height, Output::stride);
         const HeldBuffer buffer = pool.Take();
         it.channel->output = buffer.get();
         it.channel->Process(
             [](sMetaData& meta) {
                 meta.zoom.windows.outputSize[0] = {576, 432};
             },
             FRAME_KIND_GENERAL_PROCESS);
         // The channel outlives this buffer, so its pointer must be cleared before the lambda
         // returns.
         it.channel->output = nullptr;
     }},
    {"a frame that the host sends back",
     [](Camera& it) {
         // Needs the record that the test fills before any event runs. The frame is received in
         // two steps, one after sending and one after ReProcessingGo.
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
         // Read before anything is sent, so that the tables given below are those for the capture
         // and not for the preview that goes in between.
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
         // Shares the pipeline but uses channel 1, which lives only until the end of this event.
         // Its record stays empty, so it can't be given the event that sends a frame back.
         Camera other = {it.pipeline, it.bench, std::make_unique<AlgoChannel>(it.pipeline, 1)};
         other.channel->algo.DualRsclEnable(1, true, true);
         other.channel->Process(with_hue_map);
         other.with(0x1410);
         other.with_depth(FRAME_KIND_STILL);
     },
     false},
    {"a sleep",
     [](Camera& it) {
         // The order matters: the stream is stopped and the configuration saved before the reset,
         // and the DMA is initialised again before the driver resumes and the configuration is
         // loaded. Streaming starts last.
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

// Runs each frame once with no event before it, then once behind each event, and compares the
// registers noted. All runs share one pipeline, so state kept there carries over from run to run.
TEST_F(AlgoBench, AFramesRegistersAreTheSameWhateverWentBefore) {
    Registers found;
    board.isp().set_detail(chip::Detail::none);
    board.isp().on_start = [&](const chip::isp::Job& job) { note_registers(job, found); };
    with_pipeline([&](Pipeline& pipeline) {
        CPowerControlServiceFiske power("PowerControl", nullptr); // the back end's, between frames
        // At high frame rates a frame may find the last settings of these.
        for (const algo::Slot slot : {algo::Slot::raw_noise, algo::Slot::noise_filter,
                                      algo::Slot::full_scaler, algo::Slot::band_noise})
            pipeline.decimation.AddOrModifyOneConfig(std::uint16_t(slot), 0, 1);
        // Gives the registers of the frame after the optional event. Each call makes a new camera
        // with the same settings, and returns a copy, since the next call clears and refills
        // found.
        const auto behind = [&](const Event* before, const Event& frame) {
            Camera it = {pipeline, *this};
            it.channel->algo.RNFEnable(0, true);
            it.channel->Give(CALGOCONTROL_INPUT_DPC, [](void* defects) {
                std::memset(defects, 0, sizeof(sRawProcDPCCreskParams));
            });
            it.record = recorded(it.channel->Process());
            if (before != nullptr) before->pass(it);
            // Events process different numbers of frames. Setting the count to 40 gives the tested
            // frame the same number in every run, so that the number itself can't make a
            // difference.
            it.channel->frameCount = 40;
            // Drops what the recorded frame and the event have noted, leaving only the jobs of the
            // tested frame.
            found.clear();
            frame.pass(it);
            return found;
        };
        for (const Event& frame : events) {
            if (!frame.isFrame) continue;
            const Registers expected = behind(nullptr, frame);
            for (const Event& before : events) {
                for (const auto& [offset, value] : behind(&before, frame)) {
                    const auto it = expected.find(offset);
                    // The end check comes first, so a register that the expected run never noted
                    // fails without being dereferenced; the message then shows 0 as its expected
                    // value.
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
