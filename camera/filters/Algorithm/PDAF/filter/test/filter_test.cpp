/*
 * Tests the filter from its input pipes to its results: a test sets the card or the host's
 * answers, passes frames, and looks at where the lens comes to rest, at the status of the newest
 * result and at the procedures that the host was asked for. Because take moves the lens and the
 * window, a frame depends on the results of those before it, and the number of frames passed is
 * part of what is tested. Time is real here: a test sleeps and then looks whether a result has
 * come.
 */
#include "camera/filters/Algorithm/PDAF/channel/FocusMap.h"
#include "camera/filters/Algorithm/PDAF/filter/test/Station.h"

#include <gmock/gmock.h>

#include <random>

namespace PDAF::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Filter : Station {};

TEST_F(Filter, LeadsTheLensToTheCard) {
    run([&] {
        wide->start();
        // The start itself posts a result, before any frame has been sent.
        ASSERT_TRUE(wide->take());
        EXPECT_EQ(wide->result.status, Status::NO_DATA); // nothing has been measured
        EXPECT_EQ(wide->result.focusNow.id, 0xDEADBEEF);
        for (const float position : {180, 30, 90}) {
            card = position;
            ASSERT_TRUE(wide->pass(4));
            EXPECT_EQ(wide->result.status, Status::TRACKING);
            EXPECT_EQ(wide->result.frameNumber, wide->meta.frameCount);
            EXPECT_NEAR(wide->lens(), card, 2);
        }
        // The card is still at 90, so four more frames without movement have to count as stable.
        EXPECT_TRUE(wide->pass(4) && wide->result.focusStable);
        // Zero is the version that postOutputToCAF writes when the channel has no debug record.
        // After setDebug the first two bytes hold 0x1D and 0x02, low byte first.
        EXPECT_EQ(wide->result.debug[0], 0);
        filter->setDebug(0, 1, true);
        EXPECT_TRUE(wide->pass());
        EXPECT_EQ(wide->result.debug[0] | wide->result.debug[1] << 8, 0x21D);
    });
}

// What the planes and the two regions say decides which are measured.
TEST_F(Filter, MeasuresWhatIsThere) {
    struct Case {
        std::array<bool, 4> planes;
        bool first, second;
        std::vector<std::uint32_t> calls;
        bool posts;
    };
    // One complete pair with its own region is measured by procedure 15, both together by 17. If a
    // region lacks a plane, as in the fourth and the last case, nothing is measured, though a
    // result is still posted.
    const Case cases[] = {
        {{true, true, false, false}, true, false, {15}, true},
        {{false, false, true, true}, false, true, {15}, true},
        {{true, true, true, true}, true, true, {17}, true},
        {{true, true, false, false}, true, true, {}, true},
        {{true, true, true, true}, false, false, {}, true}, // it asks for another window
        {{true, false, false, true}, true, false, {}, true},
    };
    run([&] {
        wide->start();
        for (const Case& it : cases) {
            // Clears out an older result, which would otherwise pass for that of this case.
            wide->take();
            calls.clear();
            wide->collect();
            sMetaData& meta = wide->meta;
            const sBTRect region = meta.pdcOutRect[0][0], window = meta.pdcOutRect[1][0];
            for (const int i : {0, 1}) {
                const bool there = i == 0 ? it.first : it.second;
                meta.pdcOutRect[0][i] = there ? region : sBTRect{};
                meta.pdcOutRect[1][i] = meta.rawPdpRect[i] = there ? window : sBTRect{};
            }
            // Sends without collect, which would fill the first region again.
            wide->send(it.planes);
            pellum::port::sleep(33);
            EXPECT_EQ(calls, it.calls) << &it - cases;
            EXPECT_EQ(wide->take(), it.posts) << &it - cases;
        }
    });
}

TEST_F(Filter, TakesCellsAloneAndMapsOfShifts) {
    run([&] {
        wide->start();
        for (int frame = 0; frame < 4; ++frame) {
            calls.clear();
            wide->send_cells();
            pellum::port::sleep(33);
            EXPECT_TRUE(wide->take());
            EXPECT_THAT(calls, ElementsAre(14));
        }
        EXPECT_NEAR(wide->lens(), card, 2);

        write(0x780, 0); // the firmware reads the maps itself
        wide->meta.spd.on = 1;
        // Neither position is the card's 180, so a lens that arrives there was led by the maps and
        // not by the planes sent in between.
        for (const int position : {120, 200}) {
            for (int frame = 0; frame < 6; ++frame) {
                // The defocus is what the lens still lacks: about 120 - 180 = -60 at first,
                // nearing 0 as take moves the lens.
                wide->send_shift_map(static_cast<float>(position - wide->lens()));
                pellum::port::sleep(33);
                EXPECT_TRUE(wide->take());
                wide->send(); // the map knows better
                pellum::port::sleep(5);
                // A frame with planes gets no result of its own while maps come.
                EXPECT_FALSE(wide->take());
            }
            EXPECT_EQ(wide->result.status, Status::TRACKING);
            EXPECT_NEAR(wide->lens(), position, 2);
        }
        write(0x780, 2);
        pellum::port::sleep(500); // no more maps come
        EXPECT_TRUE(wide->pass(4));
        EXPECT_NEAR(wide->lens(), card, 2);
    });
}

TEST_F(Filter, MapsTheWholeFrame) {
    offer.platform = 196;
    kind = &SENSORDESCR_ModE_IMX403_1X1HVD;
    run([&] {
        // Lays a FocusMap over the bytes of the last result. It is evaluated anew at each call, so
        // it follows what take has copied.
        const auto map = [&]() -> const FocusMap& {
            return reinterpret_cast<const FocusMap&>(wide->result.focusMap);
        };
        wide->start();
        EXPECT_TRUE(wide->pass());
        EXPECT_EQ(map().valid, 0);
        wide->meta.af.focusMapRequest = 1;
        EXPECT_TRUE(wide->pass(2));
        // The result already asks for mode 1, but the map stays invalid until the metadata says
        // through pdcOutFlag that the front end has followed.
        EXPECT_EQ(wide->result.afeVerticalMode, 1);
        EXPECT_EQ(map().valid, 0); // the front end collects as before
        wide->meta.pdcOutFlag = 1;
        EXPECT_TRUE(wide->pass(8));

        const auto matches = [&](float off) {
            const int tiles = map().columns * map().rows;
            EXPECT_GT(tiles, 300);
            EXPECT_LE(tiles, 512);
            for (int t = 0; t < tiles; ++t) {
                EXPECT_EQ(map().entries[t].valid, 1) << t;
                // An entry counts in steps of defocusScale / 256 lens positions: at a scale of
                // 128, an entry of 40 means 20.
                EXPECT_NEAR(map().entries[t].defocus * map().defocusScale / 256, off, 1) << t;
            }
        };
        matches(0);
        wide->meta.af.lensPosition -= 20; // what isn't measured anew moves with the lens
        EXPECT_TRUE(wide->pass());
        // The lens has been moved back by 20, so the tiles must read 20 after a single frame,
        // measured anew or not.
        matches(20);
        wide->meta.af.focusMapRequest = 0;
        EXPECT_TRUE(wide->pass(2));
        EXPECT_EQ(map().valid, 0);
    });
}

TEST_F(Filter, CollectsWhatFitsWhereTheBoardHasNoMaps) {
    kind = &SENSORDESCR_ModC_IMX405_2X1HHC;
    run([&] {
        wide->start();
        wide->meta.af.focusMapRequest = 1;
        EXPECT_TRUE(wide->pass(3));
        // The same request as in the test before, but here the mode stays 0 and the window keeps
        // to the width limit of the first tuning.
        EXPECT_EQ(wide->result.afeVerticalMode, 0);
        EXPECT_LE(wide->window.size.x, kind->focusTuning.afeTuning[0].sizeMaxX);
    });
}

TEST_F(Filter, LocksWhereTheHostHasAskedFor) {
    run([&] {
        wide->start();
        sAFFocusNow request = {.focusPixelsEnable = 1, .lock = 1, .time = 2000, .id = 77};
        for (const float position : {150, 60}) {
            card = position;
            ++request.id;
            filter->focusNow(0, request);
            EXPECT_TRUE(wide->pass(12));
            EXPECT_EQ(wide->result.status, Status::LOCKED);
            EXPECT_EQ(wide->result.focusNow.id, request.id);
            EXPECT_NEAR(wide->lens(), card, 2);
            // The card moves off to 240 while the lock holds. As take moves the lens for TRACKING
            // alone, the exact match shows that no such result has carried it off in between.
            const int rests = wide->lens();
            card = 240;
            EXPECT_TRUE(wide->pass(8));
            EXPECT_EQ(wide->lens(), rests);
        }
        // The first refusal is for intent 3, the second for secFocus 3 with the intent put right.
        // Neither disturbs the lock in force.
        request.intent = 3;
        EXPECT_EQ(filter->focusNow(0, request), -1);
        request.intent = 0;
        request.secFocus = 3;
        EXPECT_EQ(filter->focusNow(0, request), -1);
        EXPECT_TRUE(wide->pass());
        EXPECT_EQ(wide->result.status, Status::LOCKED);
    });
}

TEST_F(Filter, AnOldLockHoldsForTheCameraThatTakesTheLead) {
    run([&] {
        wide->start();
        tele->start();
        EXPECT_TRUE(tele->pass());
        filter->focusNow(1, {.focusPixelsEnable = 1, .lock = 1, .time = 600});
        // Twenty frames take 660 ms, so the lock is old by the time the lead changes.
        EXPECT_TRUE(tele->pass(20));
        // From here nothing can be measured, so a lock that started afresh for the new leader
        // would show itself by asking for a search.
        measure = [](float) { return TileResult{}; };
        tele->meta.masterCam = 1;
        for (int frame = 0; frame < 30; ++frame) {
            EXPECT_TRUE(tele->pass());
            EXPECT_FALSE(tele->result.forcedTrigger) << frame;
        }
        EXPECT_EQ(tele->result.status, Status::LOCKED);
    });
}

TEST_F(Filter, RestsWhileAFlashPrepares) {
    run([&] {
        wide->start();
        EXPECT_TRUE(wide->pass(4));
        wide->meta.flash.active = 1;
        // Through these phases nothing may be sent to the host. Phase 0 rests here because the
        // flash is active; the same 0 tracks again below, once active is cleared.
        for (const std::uint32_t phase : {2, 4, 0, 6}) { // dark before the main flash
            wide->meta.flash.exposurePhase = phase;
            calls.clear();
            EXPECT_TRUE(wide->pass(2));
            EXPECT_EQ(wide->result.status, Status::NONE);
            EXPECT_TRUE(calls.empty());
        }
        wide->meta.flash = {};
        EXPECT_TRUE(wide->pass());
        EXPECT_EQ(wide->result.status, Status::TRACKING); // the scene is still known
    });
}

TEST_F(Filter, ALockInTheDarkAsksForNoSearchBehindThatOfAFlash) {
    run([&] {
        wide->start();
        EXPECT_TRUE(wide->pass(4));
        measure = [](float) { return TileResult{}; };
        // In the first round no search goes with the flash, so the lock has to ask for one
        // afterwards. In the second the lens mode is a one-shot during the flash, and the lock
        // must not ask again.
        for (const bool searches : {false, true}) {
            filter->focusNow(0, {.focusPixelsEnable = 1, .lock = 1, .time = 60000});
            wide->meta.flash.exposurePhase = 2;
            wide->meta.af.lensMode = searches ? AF_ACTIVITY_ONE_SHOT : AF_ACTIVITY_NONE;
            EXPECT_TRUE(wide->pass(4));
            wide->meta.flash.exposurePhase = 1;
            wide->meta.af.lensMode = AF_ACTIVITY_NONE;
            bool asks = false;
            for (int frame = 0; frame < 20; ++frame)
                asks |= wide->pass() && wide->result.forcedTrigger;
            EXPECT_EQ(asks, !searches);
        }
    });
}

/// For each behaviour: whose frames are measured, and who has a result after his own frame.
TEST_F(Filter, SharesTheWorkBetweenTwoCameras) {
    struct Case {
        PDAFMultiCamBehavior behavior;
        bool wideWorks, teleWorks;
    };
    using enum PDAFMultiCamBehavior;
    // UNSET isn't here, as setMultiCamBehavior refuses it, which is checked further down. A camera
    // that doesn't work still gets results, with status NONE.
    const Case cases[] = {
        {MASTER_ONLY, true, false}, {WIDE_ONLY, true, false}, {TELE_ONLY, false, true},
        {NONE, false, false},       {ANY, true, true},        {ALL, true, true},
        {WIDE_MASTER, true, true},
    };
    run([&] {
        wide->start();
        tele->start();
        for (const Case& it : cases) {
            filter->setMultiCamBehavior(it.behavior);
            // Calls are counted in each frame, but the status is looked at in the third, once the
            // change of behaviour has settled.
            for (int frame = 0; frame < 3; ++frame)
                for (Camera* const camera : {wide, tele}) {
                    const bool works = camera == wide ? it.wideWorks : it.teleWorks;
                    calls.clear();
                    EXPECT_TRUE(camera->pass());
                    EXPECT_EQ(calls.size(), works);
                    if (frame == 2) {
                        EXPECT_EQ(camera->result.status, works ? Status::TRACKING : Status::NONE)
                            << int(it.behavior) << camera->channel;
                    }
                    // In ALL and WIDE_MASTER a frame posts for both cameras. The other's result is
                    // taken now, so that its next pass finds its own and no result buffers pile
                    // up.
                    for (Camera* const other : {wide, tele})
                        other->take();
                }
        }
        // A leader without data silences the other.
        filter->setMultiCamBehavior(ALL);
        filter->setUserDefinedROI(0, std::array{sCIspRectNormalized{400, 400, 100, 100}},
                                  std::array{true}, true);
        // The wide camera leads and gets nothing measurable for eight frames. The tele camera is
        // then measured well, yet its result is withdrawn to NO_DATA.
        measure = [](float) { return TileResult{}; };
        EXPECT_TRUE(wide->pass(8));
        measure = sharp_at;
        EXPECT_TRUE(tele->pass());
        EXPECT_EQ(tele->result.status, Status::NO_DATA);
        EXPECT_EQ(filter->setMultiCamBehavior(UNSET), -1);

        // But a lock that can't be measured still asks for its search.
        measure = [](float) { return TileResult{}; };
        // withdraw keeps the trigger when a lock is requested, so the search is asked for although
        // the output is otherwise emptied.
        EXPECT_EQ(filter->focusNow(0, {.focusPixelsEnable = 1, .lock = 1, .time = 60'000}), 0);
        EXPECT_TRUE(wide->pass(8));
        EXPECT_TRUE(wide->result.forcedTrigger);

        // A leader that nobody measures leads nobody.
        measure = sharp_at;
        pellum::port::sleep(500);
        EXPECT_TRUE(tele->pass(3));
        EXPECT_EQ(tele->result.status, Status::TRACKING);
    });
}

TEST_F(Filter, GoesOnWhateverTheHostAnswers) {
    run([&] {
        wide->start();
        EXPECT_TRUE(wide->pass(3));
        for (std::uint32_t code = 1; code < EXE_STATUS_RUN_ERROR_ISP_TEAR_DOWN; ++code) {
            status = rpc::Status(code);
            // Whether this frame gets a result doesn't matter; what counts is that the next three
            // find the card.
            wide->pass();
            status = EXE_STATUS_OK;
            // The card goes on by 1 with each code, so a lens that stuck would be out of the
            // tolerance of 2 after three codes.
            card = 100 + static_cast<float>(code);
            EXPECT_TRUE(wide->pass(3));
            EXPECT_NEAR(wide->lens(), card, 2) << code;
        }
    });
}

TEST_F(Filter, StopsWhileTheHostIsLate) {
    run([&] {
        // Counted before the first start, so that a block kept from any of the hundred lives shows
        // at the end.
        const std::size_t blocks = host.memory().blocks().size();
        for (int life = 0; life < 100; ++life) {
            if (life % 3 == 0) filter->configure(0, wide->sensor); // a start that got no further
            wide->start();
            // Two frames go to a host that doesn't answer, so the stop can fall while calls are
            // still out.
            server.stall(true);
            wide->send();
            wide->send();
            pellum::port::sleep(1);
            server.stall(false);
            // Half of the lives stop the channel first; the others call the filter's own Stop
            // while the channel still runs.
            if (life % 2 == 0) wide->stop();
            filter->Stop();
            filter->Start();
            wide->take();
        }
        EXPECT_EQ(host.memory().blocks().size(), blocks);
        wide->start();
        EXPECT_TRUE(wide->pass(4));
        EXPECT_NEAR(wide->lens(), card, 2);
    });
}

/// As the region service knows it from the face finder.
_sROIInfoNode face_at(const sFloatRect& rect) {
    _sROIInfoNode node = {};
    // The time counts: a face that isn't renewed is forgotten, as LooksAtTapsAndFaces checks after
    // 600 ms.
    node.timeStamp = IspTimeCodeGet();
    node.numWindows = 1;
    node.windows[0].rect = rect;
    node.windows[0].producerFlags[0] = 1;
    return node;
}

/// Faces are looked for in all of the wide camera's picture.
void search_everywhere() {
    const sProcWindowSize sizes[PROC_WINDOW_SIZE_TOT] = {{4224, 3024}};
    const sProcWindowRect crops[PROC_WINDOW_CROP_TOT] = {{0, 0, 4224, 3024}, {0, 0, 4224, 3024}};
    CProcWindowService::instance->ProcWindowSet(0, 0, crops, sizes, false, 0b11, 1, {}, {}, false,
                                                false, false, false);
}

TEST_F(Filter, LooksAtTapsAndFaces) {
    run([&] {
        search_everywhere();
        wide->start();
        EXPECT_TRUE(wide->pass(3));
        // 15 is the type when there is neither face nor tap, 32 that of a face and 31 that of the
        // user's window.
        EXPECT_EQ(wide->result.inFocusRoi.roiType, 15u);

        const _sROIInfoNode face = face_at({0.25f, 0.25f, 0.2f, 0.2f});
        CROIService::instance->AddROI(eROIIndex_Face, &face);
        EXPECT_TRUE(wide->pass(4));
        EXPECT_EQ(wide->result.inFocusRoi.roiType, 32u);
        // The face is given in fractions of the picture and comes back in thousandths: 0.25 is
        // 250.
        EXPECT_NEAR(int(wide->result.inFocusRoi.roi[0]), 250, 15);
        pellum::port::sleep(600); // it has gone
        EXPECT_TRUE(wide->pass(3));
        EXPECT_EQ(wide->result.inFocusRoi.roiType, 15u);

        // At 900 a window of 100 just reaches the right edge at 1000.
        for (const std::uint16_t x : {0, 450, 900}) { // the edges count as well
            const sCIspRectNormalized tap = {x, 450, 100, 100};
            filter->setUserDefinedROI(0, std::array{tap}, std::array{true}, true);
            calls.clear();
            EXPECT_TRUE(wide->pass(4));
            EXPECT_EQ(wide->result.inFocusRoi.roiType, 31u) << x;
            EXPECT_NEAR(int(wide->result.inFocusRoi.roi[0]), x, 10);
            EXPECT_GE(calls.size(), 2u);
        }
    });
}

TEST_F(Filter, AFaceThatTheUserDoesNotSeeIsLeftAloneInEachStream) {
    run([&] {
        search_everywhere();
        const auto look = [&](std::uint32_t type) {
            wide->start();
            const _sROIInfoNode face = face_at({0.1f, 0.25f, 0.2f, 0.2f});
            CROIService::instance->AddROI(eROIIndex_Face, &face);
            EXPECT_TRUE(wide->pass(4));
            EXPECT_EQ(wide->result.inFocusRoi.roiType, type);
            wide->stop();
        };
        // The face spans 0.1 to 0.3 of the width and the visible part begins at 0.5. Looking twice
        // shows that the rectangle outlasts a stop.
        filter->setVisibleRect(0, {500, 0, 500, 1000});
        look(15);
        look(15);
        filter->setVisibleRect(0, {});
        look(32);
    });
}

TEST_F(Filter, AWindowHoldsFromBeforeTheStartUntilAnotherIsSet) {
    run([&] {
        const auto look = [&](std::uint32_t type) {
            wide->start();
            EXPECT_TRUE(wide->pass(4));
            EXPECT_EQ(wide->result.inFocusRoi.roiType, type);
            wide->stop();
        };
        filter->setUserDefinedROI(0, std::array{sCIspRectNormalized{100, 450, 100, 100}},
                                  std::array{true}, true);
        // The window was set before the channel's first start, and the second look comes after a
        // stop. An empty list is what removes it.
        look(31);
        EXPECT_NEAR(int(wide->result.inFocusRoi.roi[0]), 100, 10);
        look(31);
        filter->setUserDefinedROI(0, {}, {}, true);
        look(15);
    });
}

TEST_F(Filter, SaysWhichPropertiesItHasTaken) {
    struct Case {
        std::uint32_t id, value;
        const char* line; ///< null: none
    };
    // 0x0501 is category 5, out of range, so nothing is printed; 0x781 is an id that the filter
    // leaves alone.
    const Case cases[] = {
        {0x780, 1, "PDAF: protocol(REMOTE_BLOCKING)\n"},
        {0x780, 3, "PDAF: protocol(value=0x00000003) ignored\n"},
        {0x782, 0, "PDAF: engineImpl(SCALAR)\n"},
        {0x784, 5, "PDAF: multiCamBehavior(ALL)\n"},
        {0x784, 6, "PDAF.multiCamBehavior(WIDE_MASTER)\n"},
        {0x784, 7, "PDAF: multiCamBehavior(value=0x00000007) ignored\n"},
        {0x784, ~0u, "PDAF: multiCamBehavior(UNSET)\n"},
        {0x785, 24, "PDAF: setMaxWorkload(ch=0, workload=24)\n"},
        {0x78A, 1, "PDAF: setIgnoreUpdates(ch=0, YES)\n"},
        {0x78B, ~0u, "PDAF: setAFEVerticalMode(ch=0, verticalMode=-1)\n"},
        {0x790, 0x02FF, "PDAF: enableObjectCategory(cat=2, state=FORCED_OFF)\n"},
        {0x790, 0xFF01, "PDAF: enableObjectCategory(state=FORCED_ON)\n"},
        {0x790, 0x0501, nullptr},
        {0x791, 2, "PDAF: setIntent(PHOTO)\n"},
        {0x781, 1, nullptr},
    };
    run([&] {
        wide->start();
        for (const Case& it : cases) {
            // The pauses before the clear and after the write keep a late line from being counted
            // to the wrong property.
            pellum::port::sleep(10);
            log.clear();
            write(it.id, it.value);
            pellum::port::sleep(10);
            EXPECT_EQ(log, it.line != nullptr ? it.line : "") << std::hex << it.id;
        }
        EXPECT_EQ(filter->PropertyWrite(0, 0x078B, 2), -1);
        std::uint32_t value = 5;
        EXPECT_EQ(filter->PropertyRead(0, 0x0785, &value), 0);
        EXPECT_EQ(value, 5u);
    });
}

TEST_F(Filter, PrintsWhatItDoes) {
    // Kept outside run, since the camera and its result are gone when run returns.
    std::array<std::uint8_t, sizeof(CPDAFResult::debug)> debugRecord;
    run([&] {
        wide->start();
        filter->setDebug(0, 1, true);
        EXPECT_TRUE(wide->pass(3));
        card = 50;
        // Switched on after three frames, so the first frame logged is the fourth, which the lines
        // below look for as #0000004.
        write(0x783, 16 | 32);
        write(0x789, 1);
        EXPECT_TRUE(wide->pass());
        write(0x789, 0);
        std::ranges::copy(wide->result.debug, debugRecord.begin());
        wide->meta.pdcOutRect[0][0] = {};
        wide->send({true, true, false, false});
        pellum::port::sleep(20);
    });
    for (const char* const line :
         {"PDAF:CH0 OUT #0000004 TRACKING 180 > ", "PDAF:CH0 CAF #0000004 TRACKING",
          ":pdaf:{\"ch\":0,\"index\":4,\"type\":\"channel\",\"data\":\"..\n", "\"}\n"})
        EXPECT_THAT(log, HasSubstr(line));

    FILE* const judge = popen("/usr/bin/python3 " TRACE_JUDGE, "w");
    // The card at 50 less the lens at 180 is -130, the defocus that the script gets first,
    // followed by the debug record in hex and the log.
    std::fprintf(judge, "-130\n");
    for (const std::uint8_t byte : debugRecord)
        std::fprintf(judge, "%02x", byte);
    std::fprintf(judge, "\n%s", log.c_str());
    EXPECT_EQ(pclose(judge), 0);
}

/// Anything from anybody, and then the next card is found.
TEST_F(Filter, SurvivesEverybody) {
    std::mt19937 random(7);
    const auto below = [&](std::uint32_t end) { return random() % end; };
    // Any bit pattern as a float, so NaN, infinities and tiny numbers can occur too.
    const auto wild = [&] { return std::bit_cast<float>(std::uint32_t(random())); };
    const char* const rounds = std::getenv("PHASE_ROUNDS");
    run([&] {
        // About one answer in four is honest. The others start from a wild defocus and have their
        // measures replaced by random bits.
        measure = [&](float off) {
            if (below(4) == 0) return sharp_at(off);
            TileResult it = sharp_at(wild());
            for (Measure& measure : it.measures)
                measure = {std::uint32_t(random()),
                           std::uint32_t(random()),
                           wild(),
                           wild(),
                           wild(),
                           std::uint8_t(random()),
                           {}};
            return it;
        };
        wide->start();
        tele->start();
        for (int round = rounds != nullptr ? std::atoi(rounds) : 400; round != 0; --round) {
            Camera& camera = below(2) ? *wide : *tele;
            const std::size_t ch = camera.channel;
            // Cases 0 to 7 come up about once in twelve each; the remaining four numbers pass an
            // ordinary frame.
            switch (below(12)) {
            case 0:
                // Ids run from 0x780 to 0x793, one past the last that is known. Logging and traces
                // are left out, for they would fill the log. Half of the values lie in -2 to 6,
                // around the limits of the choices; the others are any number.
                if (const auto id = 0x780 + below(0x14); id != 0x783 && id != 0x789)
                    write(id, below(2) ? below(9) - 2 : std::uint32_t(random()), ch);
                break;
            case 1: {
                sAFFocusNow request;
                for (std::uint32_t* const word :
                     {&request.time, &request.strictness, &request.secFocus, &request.intent})
                    *word = below(4);
                request.focusPixelsEnable = below(2);
                request.lock = below(2);
                filter->focusNow(ch, request);
                break;
            }
            case 2: {
                const auto part = [&] { return std::uint16_t(below(3) ? below(1001) : random()); };
                const std::array windows = {sCIspRectNormalized{part(), part(), part(), part()}};
                filter->setUserDefinedROI(ch, windows, std::array{below(4) != 0}, true);
                filter->setVisibleRect(ch, {part(), part(), part(), part()});
                break;
            }
            case 3: {
                _sROIInfoNode node = face_at({wild(), wild(), wild(), wild()});
                node.ch = std::uint32_t(ch);
                node.roiType = below(20);
                CROIService::instance->AddROI(eROIIndex_Face, &node);
                break;
            }
            case 4:
                status = rpc::Status(below(6));
                break;
            case 5:
                camera.meta.flash.exposurePhase = below(8);
                camera.meta.af.lensMode = below(9);
                break;
            case 6:
                camera.stop();
                camera.start();
                break;
            case 7:
                filter->focusHint(ch);
                filter->setDebug(ch, 1, below(2));
                break;
            default:
                camera.pass();
            }
        }
        // From here on the host is honest again. What was written at random may outlast a stop, so
        // it is put back by hand: ~0 is UNSET for the behaviour and -1 for the histogram override.
        measure = sharp_at;
        status = EXE_STATUS_OK;
        write(0x780, 2);
        write(0x784, ~0u);
        write(0x788, ~0u);
        write(0x785, 0);
        filter->setMultiCamBehavior(PDAFMultiCamBehavior::ANY);
        // The cameras are tried one after the other, each with its own lens and a fresh start, and
        // twelve frames must bring it to 70.
        for (Camera* const camera : {wide, tele}) {
            camera->stop();
            camera->meta.flash.exposurePhase = 1;
            camera->meta.af.lensMode = AF_ACTIVITY_PDAF;
            camera->start();
            card = 70;
            EXPECT_TRUE(camera->pass(12));
            EXPECT_NEAR(camera->lens(), card, 2);
        }
    });
}

} // namespace
} // namespace PDAF::test
