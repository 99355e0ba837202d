/*
 * Sends whole requests through the engine and checks what the modelled hardware did with them. A
 * test takes a Job from an EngineUser, points its DMA channels at pictures and changes its
 * register image. Then it either calls Run, or Go and later Await, and gives the job back with
 * Return. Where the bank's state during a job matters, a Probe in the place of a stage looks at
 * it. Other tests cover operations without a request, sections shared with other users, the dump,
 * exhausted pools, repeated starts of the engine and random load.
 */
#include "camera/IspEngine/Fiske/CIspHwResourceServiceFiske.h"
#include "camera/IspEngine/Fiske/CIspOperationFiske.h"
#include "camera/IspEngine/Fiske/CIspOperationRuntimeResourceFiske.h"
#include "camera/IspEngine/common/CIspEngineServer.h"
#include "camera/IspEngine/test/engine_rig.h"
#include "camera/drivers/PIODMA/CPIODMA.h"
#include "chip/host/pellum/bundle_reader.h"
#include "pellum/tasks/CMailboxPool.h"
#include "pellum/tasks/CQueuePool.h"
#include "pellum/tasks/CTaskPool.h"

#include <random>

// Comes from the sanitizer's runtime, so the tests link only in a build that has one. It serves to
// compare the heap between two lives of the engine.
extern "C" std::size_t __sanitizer_get_current_allocated_bytes();

namespace camera::test {
namespace {

using Job = EngineUser::Job;
using Completion = EngineUser::Completion;

struct IspRequests : EngineRig {
    static constexpr unsigned raw_scaler = 0x240, bayer = 0x242, colour = 0x247;
    static constexpr std::uint32_t setting = 0x30004; ///< one of the raw scaler's registers

    static std::unique_ptr<EngineUser> user(unsigned requests = 3) {
        return std::make_unique<EngineUser>("User", requests);
    }
    // The remainder keeps the values within the 10 bits of a packed pixel.
    static unsigned pattern(unsigned x, unsigned y) { return (7 * x + 31 * y) % 1024; }
    static void draw(const RawPicture& picture) {
        for (unsigned y = 0; y < picture.height; ++y)
            for (unsigned x = 0; x < picture.width; ++x)
                picture.PutPacked10(x, y, pattern(x, y));
    }
    /// A job that takes 4 ms, and so is still running when the next request comes.
    static void make_long(const Job& job, const RawPicture& picture, std::uint16_t side = 2000) {
        const unsigned input = isp::route_of(job.source).input;
        CISPLogicalDMAFiske& channel =
            picture.On(job.dma->GetDma(input, false), DMA_PIXEL_FORMAT_RAW8);
        channel.width = channel.height = side;
    }
    /// Bank 0 has been sent these tables of the section since the last call.
    std::vector<int> tables_sent(unsigned section) {
        // seen holds each table's number of loads at the last call and starts from 0. A table that
        // was loaded several times since then is listed once.
        std::vector<int> sent;
        for (const int id : isp::map.sections[section].tables)
            if (const std::size_t loads = model.bank(0).loads_of(id);
                std::exchange(seen[id], loads) != loads)
                sent.push_back(id);
        return sent;
    }

    std::map<int, std::size_t> seen;
    Probe probe;
};

TEST_F(IspRequests, APackedWindowComesOutWithSixteenBitsAlsoAfterALossOfPower) {
    with_engine([&] {
        const auto it = user();
        const RawPicture in(320, 80), out(256, 65);
        draw(in);
        // Uses up request 0, which is why the completion below names request 1.
        it->Return(it->Take(18, {}));
        const Job job = it->Take(18, {raw_scaler});
        CISPLogicalDMAFiske& input = in.On(job.dma->GetDma(20, false), DMA_PIXEL_FORMAT_RAW10);
        input.width = 256, input.height = 64, input.offsetX = 32, input.offsetY = 8;
        out.On(job.dma->GetDma(33, false), DMA_PIXEL_FORMAT_RAW16).height = 64;
        const std::uint32_t entry = 4321;
        job.image->WriteTable(24, &entry, 1, 2);
        const auto run_and_check = [&] {
            std::fill_n(out.bytes, out.size(), 0xEE);
            EXPECT_EQ(it->Run(job, 77), (Completion{0x10, 1, 77}));
            for (unsigned y = 0; y < out.height; ++y)
                for (unsigned x = 0; x < out.stride / 2u; ++x)
                    ASSERT_EQ(out.Get16(x, y),
                              x < 256 && y < 64 ? 64 * pattern(x + 32, y + 8) : 0xEEEE)
                        << x << ", " << y;
            EXPECT_EQ(model.bank(0).table(24, 1)[0], entry);
        };
        run_and_check();

        // The configuration is saved while the hardware still has it. After the reset the register
        // DMA's driver is started anew, and only then is the configuration loaded. The job itself
        // isn't touched, so the second run has to bring its registers and table 24 back to a bank
        // that has forgotten them.
        system->SaveHWRegConfigs();
        model.reset();
        wrapper.isp_config().reset();
        CPIODMA::pInstance->Init(true);
        system->LoadHWRegConfigs();
        run_and_check();
        it->Return(job);
    });
}

TEST_F(IspRequests, OnlyTablesThatTheBankLacksAreSent) {
    with_engine([&] {
        const auto it = user();
        const Job job = it->Take(18, {raw_scaler, colour});
        it->Run(job);
        EXPECT_EQ(tables_sent(15).size(), 16u);
        // Section 25 sends 17 of its 21 tables.
        EXPECT_EQ(tables_sent(25).size(), 21u - 4);
        EXPECT_FALSE(board.power_manager().on(5));

        // The job hasn't changed, so section 15 sends nothing. Section 25 sends its 17 tables
        // again, after a pause in which power domain 5 was found to be off.
        it->Run(job);
        EXPECT_THAT(tables_sent(15), ElementsAre());
        EXPECT_EQ(tables_sent(25).size(), 21u - 4);
        for (const std::uint32_t value : {1, 2}) { // the second time the table isn't shared
            job.image->WriteRegValue(isp::map.tables[36].port + 4, value);
            it->Run(job);
            EXPECT_THAT(tables_sent(15), ElementsAre(36));
        }
        // Table 36 is the only one that differed from its reset contents, so the reset changes
        // that one alone and the others needn't be sent.
        job.image->ResetSection(15);
        it->Run(job);
        EXPECT_THAT(tables_sent(15), ElementsAre(36));
        it->Return(job);
    });
}

TEST_F(IspRequests, ThreeAtOnceTakeTheBanksInTurnAndBringTheirOwnResults) {
    std::vector<std::array<std::uint32_t, 4>> ran;
    // Notes the bank and the settings that the job finds there, and then leaves results made from
    // its own setting, so that each request's results can be told apart. The third request has the
    // setting 12 and leaves 112 and 212.
    probe.action = [&](const chip::isp::Job& job) {
        const std::uint32_t mine = job.bank.read(setting);
        ran.push_back({job.bank.number(), mine, job.bank.read(0x5F0), job.bank.read(0x314)});
        job.bank.write(0x30478, mine + 100);
        job.bank.table(106)[1023] = mine + 200;
    };
    model.plug(25, probe);
    with_engine([&] {
        const auto it = user();
        const RawPicture in(64, 1);
        std::vector<Job> jobs;
        for (std::uint32_t i = 0; i < 3; ++i) {
            // The reference holds only for this round, since the next emplace_back may move the
            // jobs.
            const Job& job = jobs.emplace_back(it->Take(18, {raw_scaler, bayer, colour}));
            make_long(job, in);
            job.image->WriteRegValue(setting, 10 + i);
            job.image->WriteRegValue(0x5F0, 20 + i); // of the critical path
            job.image->WriteRegValue(0x314, 30 + i); // a pipe select
            it->Go(job, i);
        }
        for (std::uint32_t i = 0; i < 3; ++i) {
            EXPECT_EQ(it->Await(), (Completion{0x10, i, i}));
            // The long jobs overlap, so the third request has to wait until bank 0 is free again:
            // the banks are 0, 1, 0.
            EXPECT_THAT(ran.at(i), ElementsAre(i % 2, 10 + i, 20 + i, 30 + i));
            std::uint32_t histogram[1024];
            jobs[i].image->AccessTable(106, histogram, 1024, 0, 0, false);
            // Requests 0 and 2 use the same bank. The results of request 0 have to be in its image
            // before request 2 writes over them, or 112 would stand here in place of 110.
            EXPECT_EQ(jobs[i].image->Word(0x30478), 110 + i);
            EXPECT_EQ(histogram[1023], 210 + i);
            it->Return(jobs[i]);
        }
    });
}

TEST_F(IspRequests, WaitingOnesGoByPriorityAndOneForARunningSourceWaits) {
    with_engine([&] {
        const auto it = user(5);
        const RawPicture in(64, 1);
        // Sends all jobs at once and returns their tags in the order in which they complete.
        const auto order_of = [&](std::vector<Job> jobs, std::vector<unsigned> priorities) {
            std::string order;
            for (unsigned i = 0; i < jobs.size(); ++i) {
                make_long(jobs[i], in);
                it->Go(jobs[i], i, priorities[i]);
            }
            for (unsigned i = 0; i < jobs.size(); ++i)
                order += std::to_string(it->Await().tag);
            for (const Job& job : jobs)
                it->Return(job);
            return order;
        };
        const auto scaled = [&] { return it->Take(18, {raw_scaler}); };
        // The first two get the two banks at once, whatever their priority. Of the waiting ones, 3
        // and 4 have the priority 0, which goes before 1, so request 2 comes last although it was
        // sent earlier.
        EXPECT_EQ(order_of({scaled(), scaled(), scaled(), scaled(), scaled()}, {1, 1, 1, 0, 0}),
                  "01342");

        // The last one's sections are free all the time, but it keeps its place in the queue.
        EXPECT_EQ(order_of({scaled(), scaled(), scaled(), it->Take(38, {0x248})}, {0, 0, 0, 0}),
                  "0123");

        // Source 37 has no section of its own.
        std::vector<Job> apart = {it->Take(37, {0x248}), it->Take(37, {0x249})};
        // The two jobs have different destinations, so it is their common source that has to keep
        // the second one waiting, even with another priority.
        EXPECT_EQ(order_of(apart, {0, 1}), "01");
    });
}

TEST_F(IspRequests, ContextsAlternateAcrossClients) {
    std::vector<std::uint32_t> written;
    model.on_start = [&](const chip::isp::Job& job) { written.push_back(job.bank.read(0x7C174)); };
    with_engine([&] {
        const std::array users = {user(), user()};
        const RawPicture band(64, 1);
        // The first client comes again after the second. As the alternation is common to all
        // clients, the register reads 1, 3, 1; one kept for each client would have given 1, 1, 3.
        for (const int who : {0, 1, 0}) {
            const Job job = users[who]->Take(34, {0x245});
            const _sCmpnDmaParameterCmpn companion = {0, 1, 3, 0, {}};
            band.On(job.dma->GetDma(99, false), DMA_PIXEL_FORMAT_RAW8)
                .DMACmpnConfig(&companion, nullptr);
            users[who]->Run(job);
            users[who]->Return(job);
        }
    });
    EXPECT_THAT(written, ElementsAre(1, 3, 1));
}

TEST_F(IspRequests, ACompressedPictureSurvivesTheRoundTrip) {
    probe.action = [](const chip::isp::Job& job) {
        const chip::isp::PixelReader in = job.reader(job.input());
        // The same stage serves both ways: the first job has channel 154 enabled and writes the
        // compressed picture, the second one writes the plain picture through channel 158.
        chip::isp::PixelWriter out = job.writer(job.is_enabled(154) ? 154 : 158);
        for (std::uint32_t y = 0; y < out.plane().height; ++y)
            for (std::uint32_t x = 0; x < out.plane().width; ++x)
                out.put(x, y, in.get(x, y));
    };
    model.plug(26, probe);
    with_engine([&] {
        const auto it = user();
        const RawPicture in(101, 20), packed(101, 40), out(101, 20);
        draw(in);
        const Job there = it->Take(38, {0x248}), back = it->Take(38, {0x248});
        in.On(there.dma->GetDma(147, false), DMA_PIXEL_FORMAT_RAW10);
        // The memory has 40 lines for a picture of 20, so the channel's height has to be set back
        // to 20 here and again for the way back.
        packed.On(there.dma->GetDma(154, true), DMA_PIXEL_FORMAT_RAW10).height = 20;
        it->Run(there);
        // 101 * 20 pixels of 10 bits make 2525 bytes, without anything for the padding of lines.
        EXPECT_EQ(there.image->Word(0x7C7A4), 101u * 20 * 10 / 8);
        packed.On(back.dma->GetDma(147, true), DMA_PIXEL_FORMAT_RAW10).height = 20;
        out.On(back.dma->GetDma(158, false), DMA_PIXEL_FORMAT_RAW10);
        it->Run(back);
        EXPECT_TRUE(std::equal(in.bytes, in.bytes + in.size(), out.bytes));
        it->Return(there);
        it->Return(back);
    });
}

TEST_F(IspRequests, FaceDetectionGetsItsImageAndItsOutputs) {
    with_engine([&] {
        const auto it = user();
        const Job job = it->Take(18, {0x24d});
        it->client.FDReqImage(job.reqId)->Word(0x204) = 5;
        job.dma->GetFDDma(4)->addr = 0x4000;
        // Put into the hardware before the run, because the engine reads this register back into
        // the request's image at the end. It has to arrive there as the 9 in word 0x220, while the
        // 5 in word 0x204 goes the other way.
        arch::write32(0x22BF17020, 9);
        it->Run(job);
        EXPECT_THAT(
            (std::array{arch::read32(0x22BF17004), arch::read32(0x22BF80304),
                        arch::read32(0x22BF80310), it->client.FDReqImage(job.reqId)->Word(0x220)}),
            ElementsAre(5, 0x4000, 640, 9));
        it->Return(job);
    });
}

TEST_F(IspRequests, AnOperationWritesAndReadsTheBankItself) {
    // The engine chooses the bank and passes its number to both functions, so they have to use
    // that one and no fixed bank.
    struct Operation : CIspOperationFiske {
        Operation() : CIspOperationFiske("Operation", nullptr, {eDataSource{30}, 31, 20, 31}, {}) {}
        void WriteRegisterFromPIO(unsigned bank) override { Bank(bank).WriteRegValue(0x64004, 8); }
        void ReadAllResultFromHW(unsigned bank, void* result) override {
            Bank(bank).ReadRegValue(0x64004, *static_cast<std::uint32_t*>(result));
        }
    };
    with_engine([&] {
        const auto it = user();
        Operation operation;
        std::uint32_t result = 0;
        // result is written through the pointer when the operation ends, so it has to live at
        // least until Await has returned.
        it->client.StartAnOperatoin(&operation, it->client.invalid_id, 3, &result, 0, 0);
        // The source's bit is 1 << (30 - 14) = 0x10000. There is no request behind the operation,
        // so its id comes back as the invalid one.
        EXPECT_EQ(it->Await(), (Completion{0x10000, ~0u, 3}));
        EXPECT_EQ(result, 8u);
        EXPECT_EQ(model.bank(0).read(0x330), 31u);
    });
}

TEST_F(IspRequests, AnOperationsTimeBeginsWhenItGetsItsTurn) {
    struct Operation : CIspOperationFiske {
        explicit Operation(const RawPicture& memory)
            : CIspOperationFiske("Operation", nullptr, {eDataSource{30}, 31, 20, 31},
                                 std::as_writable_bytes(std::span(memory.bytes, memory.size()))) {
            // Static, so that the range handed to SetPackets stays valid after the constructor has
            // ended.
            static constexpr Run run = {48, {0x64000, 0x64004}};
            SetPackets({&run, 1});
        }
        using CIspOperationFiske::StartAndWait;
    };
    with_engine([&] {
        const auto it = user();
        const RawPicture in(64, 1), memory(640, 1);
        Operation operation(memory);
        CIspOperationRuntimeResourceFiske resource;
        // The operation has no EngineUser to receive its interrupt, so this callback passes the
        // signal on, and only for the bit of source 30.
        resource.Acquire([](void*, unsigned status, eQispInterruptSource, unsigned, unsigned tag) {
            return CIspOperationRuntimeResourceFiske::SignalIf(status, 0x10000, tag);
        });
        resource.pDmaManager->DisableAllDMABySource(operation.pipe.source);
        std::vector<Job> jobs;
        for (unsigned i = 0; i < 3; ++i) {
            jobs.push_back(it->Take(18, {raw_scaler}));
            // A side of 8000 means 16 times the pixels of the usual 2000, and so 16 times the 4
            // ms.
            make_long(jobs[i], in, 8000); // 60 ms
            it->Go(jobs[i], i);
        }
        // Three jobs on two banks keep the operation waiting for about 120 ms, longer than the
        // limit of 100. If the limit ran from the call, it would pass before the operation's turn;
        // an empty answer then becomes 0 and fails the comparison.
        EXPECT_GT(operation.StartAndWait(resource, nullptr, 0, 100).value_or(0), 100);
        for (const Job& job : jobs) {
            it->Await();
            it->Return(job);
        }
    });
}

TEST_F(IspRequests, TheDumpFlagLeavesABundleAndSendsNothing) {
    const std::string stop = stop_with_engine([&] {
        const auto it = user();
        const RawPicture in(64, 4);
        draw(in);
        const Job job = it->Take(18, {raw_scaler});
        in.On(job.dma->GetDma(20, false), DMA_PIXEL_FORMAT_RAW10);
        // The last argument asks for the dump, which ends in a stop. The job is therefore not
        // returned, and all checks follow outside the body, on what is left in the host's memory.
        it->client.SourceGo(job.source, job.reqId, job.dmaId, 0, 0, 0, true);
    });
    EXPECT_NE(stop, "");
    EXPECT_EQ(model.jobs_done(), 0u);
    const chip::Bundle bundle = chip::read_bundles(host.memory()).back();
    EXPECT_EQ(bundle.name, "PipeDump");
    std::map<std::string, chip::Bundle::File> files;
    for (const chip::Bundle::File& file : bundle.files)
        files[file.directory + "/" + file.name] = file;
    const auto text = [&](const char* name) {
        const std::vector<std::byte>& data = files.at(name).data;
        return std::string(reinterpret_cast<const char*>(data.data()), data.size());
    };
    EXPECT_EQ(files.size(), 2u + 129 + 2);
    EXPECT_EQ(text("FiskeSource/SourceGo.py"), "source = 18\ndst = [9, 15, 17, ]\n");
    // The length has to be given because the expected bytes contain zeros, at which a plain C
    // string would end. They are the two little-endian words 4 and 9.
    EXPECT_EQ(text("FiskeSource/SourceGo.bin"), std::string("\4\0\0\0\x09\0\0\0", 8));
    // The size agrees with the tags checked next, which name 192 and 4 as well.
    EXPECT_EQ(text("FiskeDma/dma_20").size(), 192u * 4);
    EXPECT_THAT(std::span(files.at("FiskeDma/dma_20").tags).first(5),
                ElementsAre(20, 192, 4, 0x780F8, 1));
    EXPECT_EQ(text("FiskeDma/Action").size(), 8u * (9 + 9 + 8));
    // Table 0 has 4 components of 257 entries, and with 4 bytes for each entry that makes 4112 =
    // 0x1010.
    EXPECT_EQ(text("FiskeConfig/Table_0").size(), 0x1010u);
}

TEST_F(IspRequests, PoolsAndConnectionsRunOutWithoutAStop) {
    with_engine([&] {
        const auto it = user(2);
        CIspHWRegConfigFiske* image = nullptr;
        // The braces guarantee the order of the calls. The third finds the pool of two empty,
        // returns ~0u and has to set the pointer to null, which until then holds the second
        // request's image.
        EXPECT_THAT((std::array{it->client.ReqGet(&image), it->client.ReqGet(&image),
                                it->client.ReqGet(&image)}),
                    ElementsAre(0, 1, ~0u));
        EXPECT_EQ(image, nullptr);
        it->client.ReqReturn(1);
        it->client.ReqReturn(0);

        CIspEngineServer& server = *CIspEngineServer::pGlobalInstance;
        // Nineteen more connections succeed, with the ids 1 to 19, and the twentieth attempt gets
        // -1 and no stop.
        for (int id = 1; id <= 20; ++id)
            EXPECT_EQ(server.CreateUserConnection(nullptr, nullptr, nullptr), id < 20 ? id : -1);
        for (int id = 1; id < 20; ++id)
            server.DeleteUserConnection(id);

        const Job job = it->Take(18, {raw_scaler});
        it->client.Mask(INTERRUPT_SRC_SOURCE_DONE);
        it->Go(job, 0);
        // With the interrupt masked no completion comes, so Await would have nothing to wait for.
        // The pause is long enough for the small job, whose end is checked in the model.
        pellum::port::sleep(2);
        EXPECT_EQ(model.jobs_done(), 1u);
        EXPECT_FALSE(it->HasCompletion());
        it->Return(job);
    });
}

TEST_F(IspRequests, ManySmallClientsFindTheirImages) {
    with_engine([&] {
        std::unique_ptr<EngineUser> users[12];
        for (std::unique_ptr<EngineUser>& it : users)
            it = user(1);
        // Each client counts its requests from 0, so the last of twelve also gets request 0. That
        // number has to lead to its own image and not to the first client's.
        const Job job = users[11]->Take(18, {raw_scaler});
        EXPECT_EQ(users[11]->Run(job, 5), (Completion{0x10, 0, 5}));
        users[11]->Return(job);
    });
}

TEST_F(IspRequests, OtherUsersOfTheHardwareWaitOrAreNotified) {
    // Static, because give_back is passed as a plain function and so can't capture anything.
    static CIspHwResourceServiceFiske* service;
    static int holder;
    static constexpr std::uint8_t both[] = {20, 15}, zero = 0;
    const std::string stop = stop_with_engine([&] {
        service = CIspHwResourceServiceFiske::Instance();
        const PooledSemaphore returned;
        holder = service->RegisterOneUser({1});
        const int me = service->RegisterOneUser({2, returned});
        std::uint8_t banks[2];
        // The holder gets a bank of both sections, then the other bank of section 15, and gives
        // bank 0 of that section back. Section 20 now has only bank 1 free and section 15 only
        // bank 0, so a request for one bank in both has to fail although each section has a free
        // one.
        service->TakeHWSecBank(both, 2, banks, holder, false, false);
        service->TakeHWSecBank(both + 1, 1, banks, holder, false, false);
        service->ReturnHWSecBank(both + 1, 1, &zero, holder);
        EXPECT_FALSE(service->TakeHWSecBank(both, 2, banks, me, false, true))
            << "no bank is free in both";
        EXPECT_NE(pellum::port::state(returned), pellum::port::signalled);

        // The holder takes section 20, and another task gives it back 3 ms later. It has to be
        // another task because this one is held up in the waiting call below, which can't return
        // before that.
        service->TakeHWSections(both, 1, holder, false, false);
        const auto give_back = [] {
            pellum::port::sleep(3);
            service->ReturnHWSections(both, 1, holder);
            CTaskPool::Instance()->Terminate(0);
        };
        CTaskPool::Instance()->Spawn("Holder", 50, 4096, give_back, nullptr, true);
        EXPECT_TRUE(service->TakeHWSections(both, 2, me, true, false));
        EXPECT_EQ(pellum::port::state(returned), pellum::port::signalled);

        constexpr std::uint8_t no_section = 42;
        // There is no section 42, so this call has to stop and ends the body.
        service->TakeHWSections(&no_section, 1, me, false, false);
    });
    EXPECT_THAT(stop, EndsWith("sectionId < nbrOfSections"));
}

TEST_F(IspRequests, EnginesThatComeAndGoLeaveAllAsItWas) {
    with_engine([&] {
        log.reserve(1 << 20); // so that the test itself allocates nothing that stays
        const auto cycle = [&] {
            {
                // The inner block makes sure that the user is gone before its engine is deleted.
                const auto it = user(1);
                const Job job = it->Take(18, {colour});
                it->Run(job);
                it->Return(job);
            }
            system->DeleteISPEngine();
            system->CreateISPEngine(20);
            pellum::port::sleep(5); // tasks that have ended are buried
            return std::array{
                __sanitizer_get_current_allocated_bytes(), CSemaphorePool::Instance()->Available(),
                CSignalPool::Instance()->Available(),      CResourcePool::Instance()->Available(),
                CQueuePool::Instance()->Available(),       CMailboxPool::Instance()->Available(),
                CTaskPool::Instance()->Running(),          host.memory().blocks().size()};
        };
        // The comparison starts after one full cycle, so that what is set up once at first use and
        // then kept doesn't count as a loss.
        const auto after_the_first = cycle();
        for (unsigned left = count_from("ISP_ENGINES", 3); left != 0; --left)
            ASSERT_EQ(cycle(), after_the_first);
    });
}

TEST_F(IspRequests, RandomOnesOfFourClientsEachEndOnceWithTheirOwnSettings) {
    // Each request marks a register of its source's channel, and of one stage if it has that.
    constexpr std::uint32_t stage_mark = 0x38004;
    const auto source_mark = [](eDataSource source) {
        // The offset is that of the register in which the channel's offset field arrives, and the
        // loop below puts the request's number into that field.
        return isp::map.channels[isp::route_of(source).input].offset + 4 * 8;
    };
    std::map<std::uint32_t, int> finished;
    probe.action = [&](const chip::isp::Job& job) {
        const std::uint32_t tag = job.bank.read(source_mark(job.source)) & 0xFFFF;
        // Counts the request each time that one of the four plugged sections finishes it. The
        // count has to be exactly 1 later, so a job may pass through just one of them.
        ++finished[tag];
        EXPECT_TRUE(!job.sections[20] || job.bank.read(stage_mark) == tag);
    };
    for (const unsigned entry : {9, 10, 11, 12})
        model.plug(entry, probe);

    // The number travels in 16 bits, so ISP_REQUESTS can go up to 65535 before two requests look
    // alike.
    const unsigned total = count_from("ISP_REQUESTS", 300);
    with_engine([&] {
        std::mt19937 random(2);
        const std::array users = {user(), user(), user(), user()};
        const RawPicture in(64, 1);
        std::map<unsigned, Job> running;
        std::array<unsigned, users.size()> out = {};
        for (unsigned sent = 0; sent < total || !running.empty();) {
            const std::size_t who = random() % users.size();
            EngineUser& it = *users[who];
            // A client takes a result if one is there, if its three requests are all out, or if
            // there is nothing left to send. The first condition matters most: without a request
            // under way, Await would wait for something that can't come.
            if (out[who] != 0 && (it.HasCompletion() || out[who] == 3 || sent == total)) {
                const Completion done = it.Await();
                const Job job = running.at(done.tag);
                // The completion has to name the source's own bit, from 0x10 for source 18 to 0x80
                // for source 21, and the request must be the one that was sent with this tag.
                ASSERT_EQ(done, (Completion{1u << (job.source - 14), job.reqId, done.tag}));
                ASSERT_EQ(finished[done.tag], 1);
                it.Return(job);
                running.erase(done.tag);
                --out[who];
            } else if (sent < total) {
                // A route without any destination would stop its source.
                constexpr unsigned destinations[] = {0x240, 0x241, 0x242, 0x243, 0x246, 0x248};
                const Job job = it.Take(18 + random() % 4, {destinations[random() % 6]});
                // Each destination is added with a chance of one in four, and the one that the job
                // already has may be added again.
                for (const unsigned destination : destinations)
                    if (random() % 4 == 0) it.Add(job, destination);
                const unsigned input = isp::route_of(job.source).input;
                CISPLogicalDMAFiske& channel =
                    in.On(job.dma->GetDma(input, false), DMA_PIXEL_FORMAT_RAW8);
                // The heights range from 0 to 9999, so run times differ widely and the clients'
                // requests overlap in ever new ways.
                channel.height = static_cast<std::uint16_t>(random() % 10000);
                // sent is counted up here, before the lines below use it as mark, key and tag, so
                // the numbers run from 1 to total.
                channel.offset = static_cast<std::uint16_t>(++sent);
                job.image->WriteRegValue(stage_mark, sent);
                running[sent] = job;
                ++out[who];
                it.Go(job, sent, random() % 2, random() % 4);
            }
        }
    });
    EXPECT_EQ(model.jobs_done(), total);
}

} // namespace
} // namespace camera::test
