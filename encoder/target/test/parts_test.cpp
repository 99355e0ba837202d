// Parts of the firmware on its real platform, with a test's body in the flow controller's place.

#include "encoder/avc/CAVCController.h"
#include "encoder/control/CMIRELPipeISRManager.h"
#include "encoder/control/MappedMemory.h"
#include "encoder/control/piodma.h"
#include "encoder/control/signals.h"
#include "encoder/target/test/firmware.h"
#include "encoder/window.h"
#include "kernel/memory/vm.h"
#include "kernel/native/start.h"
#include "pellum/filters/CPipe.h"
#include "platform/korvo/CPlatformEnvironment.h"
#include "platform/korvo/port.h"

namespace {

namespace reg = encoder_reg;

// Runs a test's body inside the firmware, as a task on its kernel, while the host's side waits for
// it to end. `machine` starts the kernel and spawns that task in place of the usual controller;
// `system` is the host and board around it and refers to `machine`, so it must be declared after
// it. Tests prepare shared memory and register watches outside, call run once, and may check the
// memory afterwards. The last test needs no machine, as it checks a plain function.
class EncoderParts : public testing::Test {
  protected:
    // Bodies may refer to the test's locals, since this returns only after the body has ended,
    // unless boot or wait fails. Such a failure ends run alone and not the test that called it.
    void run(std::function<void()> itsBody) {
        body = std::move(itsBody);
        ASSERT_TRUE(system.boot() && system.host.wait([&] { return done; }))
            << machine.stop_text() << system.log;
    }

    std::function<void()> body;
    bool done = false;
    chip::Machine machine{[this](std::uint64_t) {
        _kor_native_start();
        CEnvironment* const environment = CPlatformEnvironment::Create(0);
        // The fixture goes along as the task's argument, because the task's function is static and
        // has no other way to find it.
        CTaskPool::Instance()->Spawn("test", 10, 4096, task, this, true);
        environment->Idle();
    }};
    chip::EncoderSystem system{machine};

  private:
    static void task() {
        auto& test = *static_cast<EncoderParts*>(CTaskPool::InqTaskArg());
        test.body();
        // Set last, so that the host's wait can't end while the body is still running.
        test.done = true;
    }
};

TEST_F(EncoderParts, AMappingSpansPagesAndKeepsOutOfTheHeap) {
    const chip::SharedMemory memory = machine.lend(0x8000);
    run([&] {
        // Word 0 takes the bytes 0x3FFC to 0x3FFF and word 1 begins at 0x4000, on the next page.
        // The write proves that the mapping goes on there.
        if (const Mapped<std::uint32_t> words{memory.address + 0x3FFC, 2}) words.get()[1] = 0x77;
        std::uint64_t heap = 0;
        KOR_vm_virt_to_phys(korvo::extra_heap.base, &heap);
        // Eight bytes from four before the heap would reach four bytes into it, so the mapping
        // must be refused.
        EXPECT_FALSE(MappedMemory(heap - 4, 8));
        // A size just below 4 GiB must be refused as well, and not wrap round to something small.
        EXPECT_FALSE(MappedMemory(memory.address, 0xFFFFFFFF));
    });
    EXPECT_EQ(memory.data[0x4000], std::byte{0x77});
}

TEST_F(EncoderParts, SubProcessorsLoadAProgramOnlyWhenTheyHoldAnother) {
    std::string loaded; // unit and slot of each
    system.board.hardware().watch([&](std::uint32_t address, std::uint32_t value) {
        // The value written has the unit in bits 8 to 15 and the slot in the low byte: 0x0A02 is
        // noted as "Ac".
        for (const reg::mcpu::Unit& unit : reg::mcpu::units)
            if (address == unit.instructions)
                loaded += {"0123456789A"[value >> 8 & 0xFF], "abc"[value & 0xFF]};
    });
    run([&] {
        CMIRELPipeMcpuController controller("McpuController", nullptr, 12);
        const auto loads = [&](bool avc, bool sel, bool force) {
            controller.Start(avc, sel, force);
            // Takes the notes and clears them, so each call returns the loads of its own Start.
            return std::exchange(loaded, {});
        };
        controller.Init(true);
        controller.Init(false);
        EXPECT_EQ(controller.ChildTot(), 11);
        // The first start loads all seven units that this mode uses; the same start again finds
        // them loaded and writes nothing.
        EXPECT_EQ(loads(true, false, false), "0a1a2a3a4a5a6a");
        EXPECT_EQ(loads(true, false, false), "");
        EXPECT_EQ(loads(false, true, false), "0c2c7b8b9bAb");
        // Changing the selection concerns units 0 and 2 alone; 7 to A keep their program.
        EXPECT_EQ(loads(false, false, false), "0b2b");
        // Back in the first mode, units 1 and 3 to 6 still hold what they had, as the other mode
        // doesn't use them. Only the shared units 0 and 2 are loaded again.
        EXPECT_EQ(loads(true, false, false), "0a2a");
        EXPECT_EQ(loads(true, false, true), "0a1a2a3a4a5a6a");
        controller.ResetStatePerActiveClients(0, 1);
        // Of the eleven units the six that the second mode loaded remain: 0, 2 and 7 to A.
        EXPECT_EQ(controller.ChildTot(), 6);
        controller.ResetStatePerActiveClients(0, 0);
        EXPECT_EQ(controller.ChildTot(), 0);
    });
}

/// The test plays the two transcode units, whose pieces are "a", "ccc" and "bb", "dddd".
TEST_F(EncoderParts, StitchingTakesPiecesInTurnAndNothingBeyondItsBuffers) {
    const chip::SharedMemory memory = machine.lend(0x4000);
    auto* const text = reinterpret_cast<char*>(memory.data);
    std::strcpy(text + 64, "accc");
    std::strcpy(text + 128, "bbdddd");
    run([&] {
        Stitcher stitcher;
        StitchingArguments& arguments = stitcher.arguments;
        SEMA signals[CMIRELPipeISRManager::signalCount];
        std::ranges::generate(signals, acquireSignal);
        const auto interrupts =
            std::make_unique<CMIRELPipeISRManager>("ISR", nullptr, 12, signals, arguments.flags);
        InitPIODMA();
        for (const std::uint32_t half : {0, 1}) {
            const std::uint32_t unit = reg::hevc_transcode::units[half];
            // Unit 0 gets the sizes 1 and 3, unit 1 gets 2 and 4. Their sums, 4 and 6, are what
            // the DMA is said to have written further down.
            hw::writeWords(unit + reg::hevc_transcode::sizes.first, std::array{1 + half, 3 + half});
            hw::write(unit + reg::hevc_transcode::sizeCount, 2);
            hw::write(reg::dma::hevcBitstream[half] + reg::dma::written, 4 + 2 * half);
        }
        const auto stitched = [&](std::uint32_t pieces, std::uint32_t room, std::uint64_t output) {
            std::fill_n(text, 64, 0);
            arguments.flags.Clear();
            // The units have four pieces together. If more are wanted, the flag says that
            // transcoding is over, so the stitcher can give up instead of waiting for a fifth.
            arguments.flags.bTranscodeDone = pieces > 4;
            arguments.job = {
                output, {memory.address + 64, memory.address + 128}, pieces, room, {64, 64}};
            pellum::port::signal(arguments.start);
            pellum::port::wait(arguments.done, PELLUM_FOR_EVER);
            return std::string(arguments.cancelled ? "cancelled" : text);
        };
        EXPECT_EQ(stitched(1, 64, memory.address), "a");
        // The four pieces need ten bytes, so nine are too few, and the byte behind those nine must
        // stay untouched.
        EXPECT_EQ(stitched(4, 9, memory.address), "cancelled");
        EXPECT_EQ(text[9], 0);
        EXPECT_EQ(stitched(5, 64, memory.address), "cancelled"); // a piece never comes
        EXPECT_EQ(stitched(4, 64, 0), "cancelled");              // a DMA error
        // Exactly enough room, and the pieces alternate between the units: a, bb, ccc, dddd.
        // Coming after three cancelled jobs, it also shows that the stitcher still works after
        // them.
        EXPECT_EQ(stitched(4, 10, memory.address), "abbcccdddd");
    });
}

TEST_F(EncoderParts, PostedRequestsRunOnTheirObjectsTasks) {
    run([] {
        const auto init = std::make_unique<sCMirelCmdAvcInit>();
        const auto controller = std::make_unique<CAVCController>("codec", nullptr, 25, 0x3000);
        constexpr std::int32_t second = 1'000'000;
        // make_unique has zeroed the command, so width and height are 0 and Init refuses. The same
        // controller then accepts a proper size, so a refusal leaves it usable.
        EXPECT_EQ(controller->Init({init.get(), 1, nullptr, true, false}, second),
                  MIREL_STATUS_INVALID_PARAMETERS);
        init->video.ui32Width = init->video.ui32Height = 16;
        EXPECT_EQ(controller->Init({init.get(), 1, nullptr, true, false}, second),
                  MIREL_STATUS_SUCCESS);

        CRateControl rateControl;
        CRateControlTask task("RateControl", nullptr, 27, rateControl);
        // The record travels as bytes inside the command, and the task writes its answer into the
        // same bytes, which are copied back. A record must therefore be trivially copyable.
        const auto ask = [&](CRateControlTask::Command command, auto record) {
            sCIOObjectCmd cmd = task.CmdBuild(command, &record, sizeof(record));
            task.Cmd(&cmd, second);
            std::memcpy(&record, cmd.message.command.arguments, sizeof(record));
            return record;
        };
        sCRCInitParams params = {};
        params.rcMode = MIREL_RC_FIXQP;
        params.initialQpI = 33;
        EXPECT_EQ(ask(task.init, CRateControlTask::Init{&params, {}}).status, MIREL_STATUS_SUCCESS);
        EXPECT_EQ(ask(task.chooseQp, CRateControlTask::ChooseQp{}).qp, 33u);
    });
}

TEST(StaticAreaLowering, GrowsWhileLoweredMacroblocksStayWithoutResidual) {
    // Each row has the lowering before, the macroblocks with residual out of 1000, and the
    // lowering after. From 5 it grows by 4 at 10 percent, by 1 at 74.9, stays at 95 and shrinks at
    // 96. The last two rows show the limits: 11 rises to 12 and no further, and 0 doesn't go below
    // 0.
    const std::array<std::uint32_t, 3> cases[] = {{5, 100, 9}, {5, 150, 8}, {5, 499, 7},
                                                  {5, 749, 6}, {5, 950, 5}, {5, 960, 4},
                                                  {11, 0, 12}, {0, 1000, 0}};
    for (const auto& [before, withResidual, after] : cases)
        EXPECT_EQ(StaticAreaLowering::Adapted(before, 1000, withResidual), after) << withResidual;
}

} // namespace
