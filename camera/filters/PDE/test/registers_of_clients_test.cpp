// The depth engine's clients in turn: a pass finds the same registers whatever went before.

#include "camera/common/test/client.h"
#include "camera/filters/PDE/test/depth_pairs.h"

namespace camera::test {
namespace {

/// Words that a pass doesn't go by: those that start it or that it writes, and buffers' places.
constexpr std::pair<std::uint32_t, std::uint32_t> left[] = {
    {0x0003C, 0x00054}, {TARSA_PSB_DEPTH_BIN_0, TARSA_PSB_DEPTH_BIN_0},
    {0x1A0A8, 0x1A0A8}, {0x1A0D0, 0x1A144},
    {0x1E050, 0x1E050}, {0x1E078, 0x1E078},
};

// The registers as one pass found them, and the knowledge of which words matter to such a pass.
struct Registers : tarsaRegs_t {
    bool refines = false; ///< the pass reads planes that the one before has written

    // Tells whether a word at this offset can influence the pass. Words of channels that are
    // switched off may hold what another client left there, so they aren't compared.
    bool go_for(std::uint32_t offset) const {
        if (std::ranges::any_of(
                left, [&](const auto& it) { return it.first <= offset && offset <= it.second; }))
            return false;
        const auto writes = [this](std::uint32_t channel) {
            return (at(TARSA_WRITE_ENABLES) >> channel & 1) != 0;
        };
        if (offset == 0x1A02C || offset == 0x1A030) // whether they write tiles
            return writes(offset == 0x1A02C ? PDE_WRITE_TILES : PDE_WRITE_TILES_2);
        if (offset == 0xEC || offset == 0x100 || offset == 0x114) return refines; // planes' sizes
        // Seven read channels of 0x28 bytes: a refining pass uses 3 to 5, others 0 and 1. For
        // offsets before the channels, the unsigned subtraction wraps to a large number, so the
        // test fails as it should.
        if (const std::uint32_t block = (offset - TARSA_READ_CHANNELS) / 0x28; block < 7)
            return refines ? block >= 3 && block < 6 : block < 2;
        // Fifteen write channels of 0x30 bytes. Offsets outside them give a block of 15 or more,
        // again by wrapping for those in front, and such words always count.
        const std::uint32_t block = (offset - TARSA_WRITE_CHANNELS) / 0x30;
        // The first two channels have their enable bits swapped: block 0 goes by bit 1 and block 1
        // by bit 0. The word at 0x14 is left out even for a channel that writes.
        return block >= 15 || (writes(block < 2 ? 1 - block : block) &&
                               (offset - TARSA_WRITE_CHANNELS) % 0x30 != 0x14);
    }
};

// A rig with the front and the rear pair on one engine, which records the registers of each pass.
// Clients are run once undisturbed and then behind others, and the two records are compared.
struct DepthClients : FrontPairOf<RearPairOf<DepthRig>> {
    using Passes = std::vector<Registers>;
    // Something to run, with a name for messages. The plain function pointer lets the tables below
    // be constexpr, so their lambdas capture nothing and get the fixture as an argument.
    struct Step {
        std::string_view name;
        void (*run)(DepthClients&);
    };

    DepthClients() {
        engine.check = [this](const ScriptedEngine::Pass&) {
            // Copies the registers, as the next pass overwrites them.
            found.push_back({engine.registers, filter->currRegsType == PDE_REGS_REAR_REFINE});
        };
    }
    // Runs one client and returns its passes. What earlier steps have recorded is dropped first,
    // and rest() lets the client's own passes end before they are taken.
    Passes passes_of(const Step& client) {
        filter->calibration.gmcState = GMC_PASSED; // the host is asked for nothing
        found.clear();
        client.run(*this);
        rest();
        filter->calibration.End(GMC_PASSED);
        return std::exchange(found, {});
    }
    // Gives the engine time, then empties the queues, so that no result of this client holds a
    // buffer or turns up with the next one.
    void rest() {
        pellum::port::sleep(5);
        sent(*to_sink), sent(*to_faces), corrected();
        for (pellumMsg message; to_capture->Pend(&message, 0) == 0;) {
        }
    }
    void expect_same(const Passes& passes, std::string_view client, std::string_view before) {
        // Throws for a client without a record, so undisturbed has to be filled first.
        const Passes& expected = undisturbed.at(client);
        ASSERT_EQ(passes.size(), expected.size()) << client << " behind " << before;
        for (std::size_t pass = 0; pass < passes.size(); ++pass) {
            // Collects the words that differ and compares the text with an empty one, so a failure
            // lists offsets and values, cut to 400 characters. The undisturbed pass decides which
            // words count.
            std::ostringstream others;
            for (std::uint32_t offset = 0; offset < sizeof(tarsaRegs_t); offset += 4)
                if (const std::uint32_t is = passes[pass].at(offset),
                    was = expected[pass].at(offset);
                    is != was && expected[pass].go_for(offset))
                    others << std::hex << ' ' << offset << ": " << is << " instead of " << was;
            EXPECT_EQ(others.str().substr(0, 400), "")
                << client << " behind " << before << ", pass " << pass;
        }
    }
    // Sends a frame in together with a depth buffer of the host's own, which is appended behind
    // the others.
    void send_back(std::uint16_t columns, std::uint16_t rows) {
        Pool mine("Mine", 1, 2 * columns * rows, 2 * columns);
        HeldBuffer depth = HeldBuffer::From(&mine.pool);
        post(
            *in, [](sMetaData& meta) { meta.projector.evaluation = sparse; },
            [&](std::vector<CBuffer*>& all) {
                const HostBlock block(all[2]);
                block.section<sCIspMetaDataSharedInput>()->origin = 1;
                auto& wanted = *block.section<sCIspMetaDataSharedOutput>();
                wanted.filled = 9;
                wanted.size = {columns, rows};
                all.push_back(depth.get());
            });
        // The pool and its buffer are local, so the pass has to be over before they go.
        rest();
    }
    // Stops all channels before it starts the first, so that given all four, the filter is without
    // any stream for a moment.
    void restart(std::initializer_list<std::size_t> channels) {
        for (const std::size_t channel : channels)
            EXPECT_EQ(filter->ChannelStop(channel, 1500), 0);
        for (const std::size_t channel : channels)
            filter->ChannelStart(channel);
    }
    void write(std::uint32_t property, std::uint32_t value) {
        EXPECT_EQ(filter->PropertyWrite(infrared, property, value), 0);
    }
    /// The host finds so little that the projector is looked for.
    void search() {
        // The reply sets nothing but the status, as the double it is read as. With -3 the filter
        // goes on to scan, which the check at the end confirms.
        server.serve(sGMCParams::procedure, [](chip::RpcServer::Buffers buffers) {
            constexpr double look_further = -3;
            std::memcpy(buffers[sGMCParams::PARAMS].data() + offsetof(sGMCParams, results.status),
                        &look_further, sizeof(look_further));
            return EXE_STATUS_OK;
        });
        write(0x4010, face_timeout_for_tests);
        write(0x400F, 0);
        configure(), frame(sparse);
        rest();
        EXPECT_EQ(filter->calibration.gmcState, GMC_SCANMODE);
    }

    Passes found;
    std::map<std::string_view, Passes> undisturbed; ///< by the client's name
    // Does nothing unless a test puts another client's frames between the two.
    std::function<void()> between = [] {};          ///< the front pair's two frames
    // Shared by the rear clients and only ever raised, so their pairs don't count as late.
    std::uint32_t tag = 0;
    chip::RpcServer server{host};
};

constexpr std::uint32_t as_color = DepthRequest::AS_COLOR, half_float = DepthRequest::HALF_FLOAT;

// Each client configures what it needs itself, since any other may have run before it. Those ahead
// of "the front pair" are also run between the two frames of that pair, so their place in the
// table matters.
constexpr DepthClients::Step clients[] = {
    {"sparse dots", [](DepthClients& it) { it.configure(), it.frame(it.sparse); }},
    {"dense dots", [](DepthClients& it) { it.configure(), it.frame(it.dense); }},
    {"a small map", [](DepthClients& it) { it.configure(256, 100), it.frame(it.sparse); }},
    {"half floats",
     [](DepthClients& it) { it.configure(256, 100, half_float), it.frame(it.sparse); }},
    {"the colour camera's view",
     [](DepthClients& it) {
         it.configure(480, 512, as_color);
         it.frame(it.sparse, 25, [](sMetaData& meta) { meta.projector.colorFocusPosition = 100; });
     }},
    {"the colour camera's view, smaller",
     [](DepthClients& it) {
         it.configure(240, 256, as_color);
         it.frame(it.sparse, 25, [](sMetaData& meta) { meta.projector.colorFocusPosition = 100; });
     }},
    {"14 bits",
     [](DepthClients& it) {
         it.configure();
         it.frame(it.dense, 25,
                  [](sMetaData& meta) { meta.format.pixelFormat = FE_PIXEL_FORMAT_RAW14; });
     }},
    {"a probing projector",
     [](DepthClients& it) {
         it.configure();
         it.write(0x4011, 0);
         it.frame(it.dense, 25, [](sMetaData& meta) { meta.ae.strobeSubMode = 1; });
         // Put back, as properties outlive the client.
         it.write(0x4011, 1);
     }},
    {"a host that wants no map",
     [](DepthClients& it) {
         // Clears the request instead of configuring one, because the client before has left its
         // own.
         it.filter->requests[CPDEPROC_UC_TARSA] = {};
         it.frame(it.sparse);
     }},
    {"a frame sent back",
     [](DepthClients& it) { it.configure(552, 512, half_float), it.send_back(256, 100); }},
    {"the front pair",
     [](DepthClients& it) {
         const auto configure = [&] { it.configure(480, 512, half_float); };
         // Configured again before the colour frame, because the client run in between may have
         // asked for another size.
         configure(), it.infrared_frame(100);
         it.between();
         configure(), it.color_frame();
     }},
    {"the rear pair",
     [](DepthClients& it) {
         it.request(640, 480);
         // The comma fixes the order: the tag is raised for the wide frame, and the tele frame
         // then uses the same one.
         it.pass(it.wide, ++it.tag), it.pass(it.tele, it.tag);
     }},
    {"tone maps",
     [](DepthClients& it) {
         it.request(320, 240, DepthRequest::CTM);
         it.pass(it.wide, ++it.tag), it.pass(it.tele, it.tag);
     }},
};

/// What a host may cause, beside other clients.
constexpr DepthClients::Step events[] = {
    {"a refused size", [](DepthClients& it) { it.configure(1025, 10), it.frame(it.sparse); }},
    {"a stop and start", [](DepthClients& it) { it.restart({it.infrared}); }},
    {"a sleep",
     [](DepthClients& it) {
         it.restart({it.infrared, RGB_CAM_CH, WIDE_CAM_CH, TELE_CAM_CH});
     }},
    {"a pass that never ends",
     [](DepthClients& it) {
         // The pass hangs until the restart gives it up. Only then may the engine end passes
         // again, for the clients that follow.
         it.engine.hangs = true;
         it.configure(), it.frame(it.sparse);
         it.restart({it.infrared});
         it.engine.hangs = false;
     }},
    {"a lens that has moved",
     [](DepthClients& it) {
         it.configure(480, 512, as_color);
         // Other clients give 100 here, so what depends on the lens has to be worked out again for
         // them.
         it.frame(it.sparse, 25, [](sMetaData& meta) { meta.projector.colorFocusPosition = 300; });
     }},
    {"a tweak",
     [](DepthClients& it) {
         it.write(0x400E, 1);
         it.configure(), it.frame(it.sparse);
         it.write(0x400E, 0);
     }},
    {"calls that fail",
     [](DepthClients& it) {
         it.write(0x400F, 0);
         for (int call = 0; call < 2; ++call)
             it.configure(), it.frame(it.sparse), it.rest();
     }},
    {"a search in which a call fails",
     [](DepthClients& it) {
         it.search();
         it.server.serve(sGMCParams::procedure,
                         [](chip::RpcServer::Buffers) { return EXE_STATUS_RUN_ERROR_OTHERS; });
         // Holds the call open while two more frames arrive. Once released it fails, and the
         // search is abandoned.
         it.server.stall(true);
         for (int busy = 0; busy < 2; ++busy)
             it.frame(it.sparse);
         it.server.stall(false);
         it.rest();
         EXPECT_EQ(it.filter->calibration.gmcState, GMC_NEED_TO_RUN);
     }},
};

TEST_F(DepthClients, FindTheirRegistersWhateverWentBefore) {
    streaming([&] {
        const Client rpc;
        ready();
        sCIspCmdChTarsaCalibration calibration = module(width, height);
        std::ranges::copy(std::to_array<double>({100, calibration.color.efl, 0.000154}),
                          calibration.colorCameraEFLCoeffs);
        calibrate(calibration);
        for (const Step& it : clients) {
            // Every record starts from stopped channels, so that it doesn't depend on the client
            // before.
            restart({infrared, RGB_CAM_CH, WIDE_CAM_CH, TELE_CAM_CH});
            undisturbed[it.name] = passes_of(it);
            // An empty record would match a client that starts no pass at all, and nothing would
            // be compared.
            EXPECT_FALSE(undisturbed[it.name].empty()) << it.name;
        }

        // In this order, a pass doesn't find what its own client has left a moment before.
        for (const Step& before : clients)
            for (const Step& it : clients) {
                // Run for what it leaves in the registers; its own passes are dropped. Each client
                // also comes behind itself.
                passes_of(before);
                expect_same(passes_of(it), it.name, before.name);
            }
        for (const Step& it : clients)
            for (const Step& before : events) {
                // Events run outside passes_of, so they need this state set here.
                filter->calibration.gmcState = GMC_PASSED;
                before.run(*this);
                rest();
                expect_same(passes_of(it), it.name, before.name);
            }
        // The infrared camera's other frames may come between those of its pair.
        const Step& pair = *std::ranges::find(clients, "the front pair", &Step::name);
        // The span ends at the front pair and so covers the clients listed ahead of it.
        for (const Step& it : std::span(clients, &pair)) {
            between = [&] { it.run(*this); };
            Passes passes = passes_of(pair);
            // Keeps the first pass, on the infrared frame, and the last two, on the colour frame.
            // What lies between belongs to the other client.
            passes.erase(passes.begin() + 1, passes.end() - 2);
            expect_same(passes, pair.name, it.name);
        }
    });
}

// The search measures stored tiles again from pass to pass. Tone maps write tiles, too, so after
// them the search must not go on from the stored ones.
TEST_F(DepthClients, ASearchForTheProjectorNeverMeasuresARearPairsTiles) {
    streaming([&] {
        const Client rpc;
        ready();
        const Step& tones = *std::ranges::find(clients, "tone maps", &Step::name);
        for (const bool disturbed : {false, true}) {
            search();
            // Where the last pass of the search has written its tiles.
            const std::uint32_t stored = engine.passes.back().outputs.at(PDE_WRITE_TILES).address;
            if (disturbed) tones.run(*this), rest();
            for (int step = 0; step < 2; ++step) {
                frame(sparse), rest();
                // Undisturbed, both passes read the stored tiles; after a tone map, neither does.
                EXPECT_EQ(engine.passes.back().frame.address == stored, !disturbed) << step;
            }
            // Ends this search, so that the next round begins one of its own.
            restart({infrared});
        }
    });
}

} // namespace
} // namespace camera::test
