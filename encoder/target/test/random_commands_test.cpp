// Random and damaged commands, with the sanitizers watching. ENCODER_RANDOM_COMMANDS says how many,
// ENCODER_RANDOM_SEED which.

#include "encoder/records/coded_data.h"
#include "encoder/target/test/firmware.h"

#include <cstdlib>
#include <list>

namespace {

unsigned fromEnvironment(const char* name, unsigned otherwise) {
    const char* const text = std::getenv(name);
    return text ? static_cast<unsigned>(std::atoi(text)) : otherwise;
}

void withEveryOption(uCMirelCmd& init) {
    MIREL_VIDEO_PARAMS& video = chip::video_of(init);
    video.EnableSelStatsFlags = ~0u;
    video.MaxMvsPer2Mb = 16;
    video.rc.bEnableQPMod = video.rc.bFlatAreaLowQpEn = video.rc.bPerceptualQualityOptimization = 1;
    video.rc.bQPModOption = video.rc.bMacroblockHistory = video.rc.bUseCAVLCBits = 1;
    video.rc.eStaticAreasLowQpSel = 2;
    video.rc.usageMode = 1;
    std::ranges::fill(video.historyBuffers, video.p_apsSrcNbrPixels);
}

void withHostsStaticAreas(uCMirelCmd& init) {
    chip::video_of(init).rc.bEnableQPMod = 1;
    chip::video_of(init).rc.eStaticAreasLowQpSel = 3;
}

void withDropsAndStitchingTask(uCMirelCmd& init) {
    MIREL_VIDEO_PARAMS& video = chip::video_of(init);
    video.bDataRateLimit = video.rc.bUseFrameDrop = video.PipeFlags.concurrentStitching = 1;
}

/// The commands that are damaged are those of these sessions.
const chip::SessionSettings kModels[] = {
    {.width = 32, .height = 32, .rate_control = MIREL_RC_OFF, .b_frames = 1, .references = 2},
    {.width = 16,
     .height = 240,
     .b_frames = 2,
     .search = true,
     .context_rows = 8,
     .adjust_init = withHostsStaticAreas},
    {.width = 32, .height = 32, .rate_control = MIREL_RC_ON, .look_ahead = 1, .cabac = false},
    {.width = 32,
     .height = 32,
     .rate_control = MIREL_RC_ON,
     .slices = 2,
     .adjust_init = withEveryOption},
    {.codec = MIREL_CODEC_HEVC,
     .width = 32,
     .height = 64,
     .rate_control = MIREL_RC_OFF,
     .b_frames = 1,
     .references = 2,
     .slices = 2,
     .own_scaling = true},
    {.codec = MIREL_CODEC_HEVC,
     .width = 16,
     .height = 240,
     .b_frames = 2,
     .search = true,
     .context_rows = 8,
     .segment_rows = 3,
     .long_term_period = 3,
     .weighted_prediction = true,
     .adjust_init = withHostsStaticAreas},
    {.codec = MIREL_CODEC_HEVC,
     .width = 32,
     .height = 32,
     .rate_control = MIREL_RC_ON,
     .look_ahead = 1,
     .adjust_init = withEveryOption},
    {.codec = MIREL_CODEC_HEVC,
     .width = 32,
     .height = 64,
     .rate_control = MIREL_RC_ON,
     .b_frames = 1,
     .temporal_layers = 2,
     .adjust_init = withDropsAndStitchingTask},
};

class EncoderRandomCommands : public EncoderFirmware {
  protected:
    using Bytes = std::vector<std::byte>;
    struct Model {
        Bytes init;
        std::vector<Bytes> frames;
        std::size_t next = 0;
    };

    static Bytes bytesOf(const auto& record) {
        const auto bytes = std::as_bytes(std::span(&record, 1));
        return {bytes.begin(), bytes.end()};
    }

    void learn(chip::SessionSettings settings) {
        Model& model = models.emplace_back();
        const bool isHevc = settings.is_hevc();
        settings.client = static_cast<std::uint32_t>(models.size());
        settings.adjust_init = [&model, isHevc, adjust = settings.adjust_init](uCMirelCmd& it) {
            if (adjust) adjust(it);
            model.init = isHevc ? bytesOf(it.hevcInit) : bytesOf(it.avcInit);
        };
        settings.adjust_encode = [&model, isHevc](uCMirelCmd& it) {
            model.frames.push_back(isHevc ? bytesOf(it.hevcEncode) : bytesOf(it.avcEncode));
        };
        Recording& session = sessions.emplace_back(system, settings); // its buffers stay
        ASSERT_TRUE(session.record(8));
        for (const auto& frame : session.frames())
            ASSERT_EQ(frame.status, MIREL_STATUS_SUCCESS);
    }

    std::uint32_t below(std::size_t end) { return static_cast<std::uint32_t>(random() % end); }

    std::uint32_t strangeWord(std::uint32_t before) {
        const std::uint32_t choices[] = {0,
                                         1,
                                         below(8),
                                         below(64),
                                         below(600),
                                         ~0u,
                                         0x7FFFFFFF,
                                         0x80000000,
                                         before ^ 1u << below(32),
                                         before + 1,
                                         1u << 8 * below(4),
                                         static_cast<std::uint32_t>(random())};
        return choices[below(std::size(choices))];
    }

    /// Most of a large record is unused: words near those that aren't 0 are more likely to matter.
    void damage(std::span<std::byte> command) {
        const std::span words(reinterpret_cast<std::uint32_t*>(command.data()), command.size() / 4);
        constexpr std::size_t first = sizeof(sCMirelCmdHeader) / 4;
        if (words.size() <= first) return;
        const std::uint32_t hits = below(8) == 0 ? below(200) : 1 + below(3);
        for (std::uint32_t hit = 0; hit < hits; ++hit) {
            std::size_t place = below(words.size());
            for (int tries = below(4) * 40; tries > 0 && words[place] == 0; --tries)
                place = below(words.size());
            place = std::clamp<std::size_t>(place + below(24), first + 12, words.size() + 11) - 12;
            words[place] = strangeWord(words[place]);
            // Only the host could keep the firmware from writing into the channels.
            if (pellumRegionHolds(words[place])) words[place] = 0;
        }
    }

    bool pellumRegionHolds(std::uint32_t address) const {
        return address >= 0x1FF00000 && host.is_firmwares(address, 1 << 24);
    }

    Bytes next() {
        const std::uint32_t index = below(models.size());
        Model& model = models[index];
        sCMirelCmdHeader header;
        std::memcpy(&header, model.init.data(), sizeof(header));
        if (below(30) == 0) header.clientId = below(kClients);
        if (below(30) == 0) header.codec = below(3);

        Bytes command;
        const std::uint32_t kind = below(100);
        if (kind < 62) {
            command = model.frames[model.next++ % model.frames.size()];
            header.id = reinterpret_cast<const sCMirelCmdHeader*>(command.data())->id;
        } else if (kind < 78) {
            command = model.init;
            model.next = 0;
        } else {
            constexpr MirelCommandId others[] = {CMIREL_CMD_CONFIG, CMIREL_CMD_START,
                                                 CMIREL_CMD_START,  CMIREL_CMD_FLUSH,
                                                 CMIREL_CMD_STOP,   CMIREL_CMD_COMPLETE};
            header.id = others[below(std::size(others))];
            sCMirelCmdConfig config = {header,
                                       below(4) == 0,
                                       below(4) != 0,
                                       below(2) == 0,
                                       1,
                                       strangeWord(0),
                                       0,
                                       0,
                                       std::uint8_t(random()),
                                       std::uint8_t(random())};
            command = header.id == CMIREL_CMD_CONFIG
                          ? bytesOf(config)
                          : bytesOf(sCMirelCmdComplete{header, below(9), below(3)});
        }
        if (kind < 78 && below(2) == 0) damage(command);
        if (kind < 78 && below(50) == 0) header.id = below(2) + CMIREL_CMD_AVC_INIT + 2 * below(2);
        if (below(50) == 0) command.resize(sizeof(header) + below(command.size() - sizeof(header)));
        std::memcpy(command.data(), &header, sizeof(header));
        return command;
    }

    /// What lies between two blocks that are lent.
    static void openTheGaps() {
        using namespace arch::native;
        for (std::uintptr_t at = memory_space.begin; at < memory_space.end;) {
            const auto [size, isOpen] = same_from(at, memory_space.end - at);
            if (!isOpen) open_memory({at, at + size});
            at += size;
        }
    }

    static constexpr std::uint32_t kClients = 15;
    const unsigned seed = fromEnvironment("ENCODER_RANDOM_SEED", 1);
    std::mt19937 random{seed};
    std::deque<Model> models;
    std::list<Recording> sessions;
};

TEST_F(EncoderRandomCommands, AreEachAnsweredOnceAndAGoodSessionFollows) {
    std::cout << "ENCODER_RANDOM_SEED=" << seed << std::endl;
    machine.limit_time(std::chrono::hours(10));
    // Buffers lie well away from the firmware's own memory, and there is memory at every address.
    machine.lend(1 << 25);
    for (const chip::SessionSettings& settings : kModels)
        learn(settings);
    Recording good(system, small(100));
    for (std::size_t size = 1 << 28; size >= 1 << 14;)
        if (!machine.lend(size)) size /= 2;
    openTheGaps();

    const unsigned count = fromEnvironment("ENCODER_RANDOM_COMMANDS", 1500);
    for (unsigned sent = 0; sent < count; ++sent) {
        Bytes command = next();
        ASSERT_NE(host.send_tagged(command), 0u) << sent << machine.stop_text();
        for (std::uint32_t turns = below(3) * below(12); turns > 0; --turns)
            machine.pause(), host.pellum().poll();
        system.log.clear();
    }
    for (std::uint32_t client = 0; client < kClients; ++client) {
        ASSERT_NE(ask(sCMirelCmdFlush{bare(CMIREL_CMD_FLUSH, client), 0}), 0u);
        ASSERT_NE(ask(bare(CMIREL_CMD_STOP, client)), 0u);
    }
    const auto isCoded = [](const auto& answer) {
        return answer.what == CMIREL_DONE_ENCODE && answer.error == MIREL_STATUS_SUCCESS;
    };
    EXPECT_GT(std::ranges::count_if(host.answers(), isCoded), count / 20);

    ASSERT_TRUE(good.record(4));
    good.expectRight();
    expectEachAnsweredOnce(host.answers().back().tag);
}

} // namespace
