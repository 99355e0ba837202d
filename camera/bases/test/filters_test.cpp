// Filters that run: what comes to their handlers, and when.

#include "camera/bases/CAEBase.h"
#include "camera/bases/CAFBase.h"
#include "camera/bases/CAFilterBase.h"
#include "camera/bases/CAWBBase.h"
#include "camera/bases/CICBase.h"
#include "pellum/buffers/CBufferPoolStatic.h"
#include "pellum/filters/CPipe.h"
#include "pellum/objects/CLogger.h"
#include "pellum/port/port.h"
#include "pellum/test/faults.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>

namespace {

namespace port = pellum::port;
using camera::ChannelHead;
using camera::NowHead;
using pellum::test::Fault;
using pellum::test::fault_name;
using pellum::test::Faults;
using pellum::test::log;
using pellum::test::milliseconds;
using pellum::test::run;

void post(CPipe& pipe, std::uint64_t word) {
    pellumMsg message = {};
    message.header = pellumMsgHeader(pellumMsgKind::data, 0, 16);
    std::memcpy(&message.data, &word, sizeof(word));
    EXPECT_EQ(pipe.Post(&message, 0), 0);
}
constexpr std::uint64_t trigger = 0xFFFFFFFC;

/// An exposure filter that writes down what it is asked.
struct Exposure : CAEBase {
    Exposure() : CAEBase("AE", nullptr, 64, 2) { Spawn(1024, 0, nullptr, true); }

    void CmdGainCapSet(const ChannelHead& head, std::uint32_t cap) {
        if (cap == 0) return CAMERA_REFUSE("%s: no gain", NameGet());
        trace += "cap" + std::to_string(head.channel) + "=" + std::to_string(cap) + " ";
        gain_cap = cap;
    }
    void CmdGainCapGet(const ChannelHead&, std::uint32_t& cap) { cap = gain_cap; }
    void CmdMainFlashParamsSet(const ChannelHead&, sAEMainFlashParams params) { flash = params; }
    void CmdMainFlashParamsGet(const ChannelHead&, sAEMainFlashParams& params) { params = flash; }
    void CmdExpGainTableSet(const ChannelHead&, eCAETableType type, std::uint16_t count,
                            std::uint8_t entry, const sCAEExpGainEntry* table) {
        trace += "table" + std::to_string(type) + "," + std::to_string(entry) + ":" +
                 std::to_string(table[count - 1].gain) + " ";
    }
    void CmdPropertyWrite(const ChannelHead&, std::uint32_t, std::uint32_t) {
        port::sleep(milliseconds(20));
    }

    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override {
        static constexpr camera::Handlers<64> handlers{
            Commands::PropertyWrite.on<&Exposure::CmdPropertyWrite>(),
            ae_command::GainCapSet.on<&Exposure::CmdGainCapSet>(),
            ae_command::GainCapGet.on<&Exposure::CmdGainCapGet>(),
            ae_command::MainFlashParamsSet.on<&Exposure::CmdMainFlashParamsSet>(),
            ae_command::MainFlashParamsGet.on<&Exposure::CmdMainFlashParamsGet>(),
            ae_command::ExpGainTableSet.on<&Exposure::CmdExpGainTableSet>(),
        };
        const bool now = camera::load<ChannelHead>(arguments).now;
        return commands_.Process(now, opcode, size, arguments, handlers[opcode]);
    }

    std::string trace;
    std::uint32_t gain_cap = 0;
    sAEMainFlashParams flash = {};
};

TEST(Filters, RunDeferredCommandsInOrderAtTheTrigger) {
    run([] {
        Exposure ae;
        CPipe pipe("PIPE", nullptr, 4);
        ae.BindInput(0, 0, 0, &pipe);
        ae.Start();
        ae.ChannelStart(0);
        EXPECT_EQ(ae.GainCapSet(0, 1, false), 0);
        EXPECT_EQ(ae.GainCapSet(1, 2, false), 0);
        const sCAEExpGainEntry table[] = {{1000, 256}, {2000, 512}};
        EXPECT_EQ(ae.ExpGainTableSet(0, eCAETableType(4), 2, table, 7, false), 0);
        EXPECT_EQ(ae.trace, "table4,7:512 ") << "the table is the sender's: never later";
        post(pipe, 1);
        port::sleep(milliseconds(1));
        EXPECT_EQ(ae.GainCapSet(0, 3, true), 0);
        EXPECT_EQ(ae.trace, "table4,7:512 cap0=3 ");
        post(pipe, trigger);
        port::sleep(milliseconds(1));
        EXPECT_EQ(ae.trace, "table4,7:512 cap0=3 cap0=1 cap1=2 ");
        std::uint32_t cap = 0;
        EXPECT_EQ(ae.GainCapGet(0, &cap), 0);
        EXPECT_EQ(cap, 2u);
        ae.Stop();
        ae.BindInput(0, 0, 0, nullptr);
    });
}

TEST(Filters, RefuseAndGoOn) {
    run([] {
        Exposure ae;
        EXPECT_EQ(ae.GainCapSet(0, 0, true), -1);
        EXPECT_THAT(log(), testing::HasSubstr("AE: no gain"));
        EXPECT_EQ(ae.GainCapSet(0, 5, true), 0);
        EXPECT_EQ(ae.trace, "cap0=5 ");
    });
}

TEST(Filters, AnswerWithRecords) {
    run([] {
        Exposure ae;
        const sAEMainFlashParams sent = {2, 6, 3, 3, 10, 11, 12, 13, 14, 15, 16};
        sAEMainFlashParams got = {};
        EXPECT_EQ(ae.MainFlashParamsSet(0, &sent, true), 0);
        EXPECT_EQ(ae.MainFlashParamsGet(0, &got), 0);
        EXPECT_EQ(std::memcmp(&sent, &got, sizeof(got)), 0);
    });
}

TEST(BusyFilters, LoseWhoHasNoTime) {
    run([] {
        Exposure ae;
        EXPECT_EQ(ae.PropertyWrite(0, 1, 2, milliseconds(5)), -1);
        EXPECT_EQ(ae.PropertyWrite(0, 1, 2, 0), 0);
        std::uint32_t cap = 1;
        EXPECT_EQ(ae.GainCapGet(0, &cap), 0);
        EXPECT_EQ(cap, 0u);
    });
}

TEST(Filters, OfOneChannelTellWhetherTheyAreSuspended) {
    run([] {
        struct ToneCurve : CAFilterBase {
            ToneCurve() : CAFilterBase("TONE", nullptr, 64, 1, 1, 1) {
                Spawn(1024, 0, nullptr, true);
            }
            void CmdUpdateSuspend(const NowHead&) { bUpdateSuspended_ = true; }
            int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                             void* arguments) override {
                static constexpr camera::Handlers<6> handlers{
                    Commands::UpdateSuspend.on<&ToneCurve::CmdUpdateSuspend>()};
                return commands_.Process(true, opcode, size, arguments, handlers[opcode]);
            }
        } tone_curve;
        static_cast<CObject&>(tone_curve).Info(CLogger::Print);
        EXPECT_THAT(log(), testing::HasSubstr("  bUpdateSuspended: NO\n"));
        tone_curve.UpdateSuspend(true);
        static_cast<CObject&>(tone_curve).Info(CLogger::Print);
        EXPECT_THAT(log(), testing::HasSubstr("  bUpdateSuspended: YES\n"));
    });
}

TEST(Filters, AutofocusHoldsABufferForItsResult) {
    run([] {
        struct Focus : CAFBase {
            Focus() : CAFBase("AF", nullptr, 64, 1) { Spawn(1024, 0, nullptr, true); }
            using CAFBase::outBuffer_;
            using CAFBase::pSetting_;
            using CAFBase::ReleaseOutputBuffer;
            using CAFBase::RequestOutputBuffer;
        } focus;
        constexpr std::size_t size = 2048;
        CBufferPoolStatic pool("POOL", nullptr, 1, 1, &size, &size);
        EXPECT_FALSE(focus.RequestOutputBuffer());
        focus.BindBufferPool(0, 0, 0, &pool);
        ASSERT_TRUE(focus.RequestOutputBuffer());
        EXPECT_EQ(focus.outBuffer_->Payload(), 1144u);
        EXPECT_EQ(focus.pSetting_, focus.outBuffer_->DataPointer());
        EXPECT_TRUE(focus.RequestOutputBuffer()) << "in place of the first";
        EXPECT_EQ(pool.BufferInPoolGet(), 0);
        focus.Start();
        focus.Stop();
        EXPECT_EQ(pool.BufferInPoolGet(), 1);
        CBuffer* const taken = pool.Get(0);
        focus.DbgLevelSet(50);
        log().clear();
        EXPECT_FALSE(focus.RequestOutputBuffer());
        EXPECT_EQ(log(), "MSG: : AF: Output buffer unavailalbe.\n");
        taken->Release();
        focus.BindBufferPool(0, 0, 0, nullptr);
    });
}

TEST(Filters, WhiteBalanceGoesToTheChannelsOwnOutputs) {
    run([] {
        struct WhiteBalance : CAWBBase {
            WhiteBalance() : CAWBBase("AWB", nullptr, 64, 4) {
                outMsg_.header = pellumMsgHeader(pellumMsgKind::data, 0, 1);
                Spawn(1024, 0, nullptr, true);
            }
            using CAWBBase::OutputData;
        } awb;
        CPipe pipe("PIPE", nullptr, 1);
        pipe.AttachFilter(&awb);
        awb.Consumers(7, &pipe);
        EXPECT_EQ(awb.OutputData(3, CAWB_OUTPUT_1), 0);
        EXPECT_EQ(awb.OutputData(3, CAWB_OUTPUT_0), -1);
        pellumMsg message;
        EXPECT_EQ(pipe.Pend(&message, 0), 0);
        pipe.AttachFilter(nullptr);
    });
}

/// Serves the camera's channels 2 and 3.
struct Capture : CICBase {
    Capture() : CICBase("IC", nullptr, 64, 2, 2, 1) { Spawn(1024, 0, nullptr, true); }
    void Run() override {}
    void Started() override { trace += "start "; }
    void Stopped() override { trace += "stop "; }
    void ChannelStarted(std::size_t channel) override {
        trace += "+" + std::to_string(channel) + " ";
    }
    void ChannelStopped(std::size_t channel) override {
        trace += "-" + std::to_string(channel) + " ";
    }
    void CmdMetaDataSizeGet(const ChannelHead&, std::uint64_t* size) { *size = 16956; }
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override {
        static constexpr camera::Handlers<214> handlers{
            ic_command::MetaDataSizeGet.on<&Capture::CmdMetaDataSizeGet>()};
        handlers[opcode](this, opcode, size, arguments);
        return 0;
    }
    std::string trace;
};

TEST(Filters, CaptureKnowsItsChannelsByTheCamerasNumbers) {
    run([] {
        Capture ic;
        EXPECT_EQ(ic.Start(), 0);
        EXPECT_EQ(ic.ChannelStop(3), 0);
        EXPECT_EQ(ic.ChannelStart(3), 0);
        EXPECT_EQ(ic.Stop(), 0);
        EXPECT_EQ(ic.trace, "start +0 +1 -1 +1 -0 -1 stop ");
        EXPECT_EQ(ic.MetaDataSizeGet(2), 16956u);
    });
}

const Fault filters_faults[] = {
    {"CommandsLeft", "cmdDelayedQueue->Size() == 0", [] { Exposure().GainCapSet(0, 1, false); }},
    {"NotItsChannel", "channel >= channelBaseNumber", [] { Capture().ChannelStart(1); }},
};
INSTANTIATE_TEST_SUITE_P(Filters, Faults, testing::ValuesIn(filters_faults), fault_name);

} // namespace
