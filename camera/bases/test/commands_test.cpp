// The bytes of every command, against a table that was written down apart from the commands.

#include "camera/bases/CAEBase.h"
#include "camera/bases/CAFBase.h"
#include "camera/bases/CAFilterBase.h"
#include "camera/bases/CAWBBase.h"
#include "camera/bases/CICBase.h"
#include "camera/bases/test/command_table.h"
#include "pellum/test/faults.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>

namespace {

using namespace camera::test;
using pellum::test::Fault;
using pellum::test::fault_name;
using pellum::test::Faults;
using pellum::test::run;

const Row rows[] = {
#include "camera/bases/test/commands.inc"
};

/// All filters, as probes.
void with_filters(const std::function<void()>& body) {
    Probe<CAEBase> ae("AE", nullptr, 64, 4);
    Probe<CAFBase> af("AF", nullptr, 64, 4);
    Probe<CAWBBase> awb("AWB", nullptr, 64, 4);
    Probe<CICBase> ic("IC", nullptr, 64, 2, 2, 1);
    Probe<CAMFBase> mf("MF", nullptr, 64, 4, 4, 1, 1, 1, 1, 1);
    probe<CAMFBase> = &mf;
    probe<CAEBase> = &ae;
    probe<CAFBase> = &af;
    probe<CAWBBase> = &awb;
    probe<CICBase> = &ic;
    body();
}

TEST(Commands, AreWhatTheTableSays) {
    run([] {
        with_filters([] {
            for (const Row& row : rows)
                for (const bool odd : {false, true})
                    check(row, odd);
        });
    });
}

// Filters may start their commands in other ways.
struct OnlyChannel {
    std::uint64_t channel;
};
using ToLens = camera::Command<OnlyChannel, std::uint16_t, std::uint32_t>;
static_assert(ToLens::layout.place[0] == 8 && ToLens::layout.place[1] == 12 && ToLens::size == 16);

TEST(Commands, WithoutAChannelStartWithTheFlag) {
    run([] {
        Probe<CAFilterBase> filter("FILTER", nullptr, 64, 1, 1, 1);
        EXPECT_EQ(filter.Reset(true), 0);
        expect_sent(filter, 0, 5, {{4, 1, 1}});
        EXPECT_EQ(filter.UpdateSuspend(false), 0);
        expect_sent(filter, 1, 5, {{4, 1, 0}});
        EXPECT_EQ(filter.UpdateResume(true), 0);
        expect_sent(filter, 2, 5, {{4, 1, 1}});
        EXPECT_EQ(filter.PropertyWrite(0x11223344, 0x55667788, 7), 0);
        expect_sent(filter, 3, 16, {{4, 1, 1}, {8, 4, 0x11223344}, {12, 4, 0x55667788}});
        EXPECT_EQ(filter.timeout, 7);
        std::uint32_t value = 0;
        EXPECT_EQ(filter.PropertyRead(0x11223344, &value), 0);
        expect_sent(filter, 4, 16, {{4, 1, 1}, {8, 4, 0x11223344}});
        EXPECT_EQ(value & 0xff, Sent::answer(12));
        EXPECT_EQ(filter.ProcessFreqSet(0x1234, false), 0);
        expect_sent(filter, 5, 8, {{4, 1, 0}, {6, 2, 0x1234}});

        with_filters([] {
            CICBase& ic = *probe<CICBase>;
            const Sent& sent = *probe<CICBase>;
            ic.StatusLEDBrightnessManSet(0x0140);
            expect_sent(sent, 156, 8, {{4, 1, 1}, {6, 2, 0x0140}});
            std::uint16_t brightness;
            ic.StatusLEDBrightnessManGet(&brightness);
            expect_sent(sent, 157, 20, {{4, 1, 1}, {12, 8, std::uintptr_t(&brightness)}});
            ic.StatusLEDDebugSet(1, 0x1122, 0x3344);
            expect_sent(sent, 158, 10, {{4, 1, 1}, {5, 1, 1}, {6, 2, 0x1122}, {8, 2, 0x3344}});
            auto* const info = reinterpret_cast<sCICNVStorageInfo*>(&brightness);
            ic.NVStorageInfoGet(info);
            expect_sent(sent, 159, 20, {{4, 1, 1}, {12, 8, std::uintptr_t(info)}});
        });
    });
}

TEST(Commands, OutOfTheOrdinary) {
    run([] {
        with_filters([] {
            CAEBase& ae = *probe<CAEBase>;
            const Sent& ae_sent = *probe<CAEBase>;
            const std::uint8_t groups[] = {3, 5};
            ae.MultiCamSessionSet(1, 2, groups);
            expect_sent(ae_sent, 75, 28, {{4, 8, 1}, {12, 1, 1}, {20, 6, 0xffffffff0503}});
            ae.MultiCamSessionSet(1, 2, nullptr);
            expect_sent(ae_sent, 75, 28, {{20, 6, 0xffffffffffff}});
            probe<CAWBBase>->MultiCamSessionSet(1, 1, groups);
            expect_sent(*probe<CAWBBase>, 29, 28, {{4, 8, 1}, {12, 1, 1}, {20, 6, 0xffffffffff03}});
            ae.StageDetectEnableSet(1, 0x80);
            expect_sent(ae_sent, 69, 28, {{20, 1, 1}});
            const sCAEExpGainEntry table[EXP_GAIN_LUT_MAX_COUNT] = {};
            ae.ExpGainTableSet(1, eCAETableType(14), 16, table, 9, false);
            expect_sent(
                ae_sent, 60, 36,
                {{12, 1, 1}, {20, 4, 14}, {24, 2, 16}, {26, 1, 9}, {28, 8, std::uintptr_t(table)}});
            probe<CAFBase>->PropertyWrite(1, 2, 3, 4);
            expect_sent(*probe<CAFBase>, 3, 28, {{4, 8, 1}, {12, 1, 1}, {20, 4, 2}, {24, 4, 3}});
            EXPECT_EQ(probe<CAFBase>->timeout, 4);
            probe<CAMFBase>->PropertyWrite(1, 2, 3, 4);
            expect_sent(*probe<CAMFBase>, 3, 28, {{4, 8, 1}, {12, 1, 1}, {20, 4, 2}, {24, 4, 3}});
            EXPECT_EQ(probe<CAMFBase>->timeout, 4);

            CICBase& ic = *probe<CICBase>;
            const Sent& sent = *probe<CICBase>;
            ic.SensorEnableSideband(2, 3, 4);
            expect_sent(sent, 137, 28, {{12, 1, 1}, {20, 1, 3}});
            ic.SensorEnableSideband(2, 3, 0);
            expect_sent(sent, 137, 28, {{12, 1, 0}, {20, 1, 3}});
            constexpr struct {
                std::uint32_t format;
                bool compressed;
                std::uint32_t sent;
            } compressions[] = {{1, false, 0}, {1, true, 1}, {2, true, 2}};
            for (const auto& [format, compressed, word] : compressions) {
                ic.SensorInterfaceConfig(2, eFEPixelFormat(format), eFEPixelPackType(1), true,
                                         compressed);
                expect_sent(sent, 42, 36, {{20, 4, format}, {24, 4, 1}, {28, 4, word}, {32, 1, 1}});
            }
            EXPECT_EQ(ic.MetaDataSizeGet(2), 0u);
            expect_sent(sent, 87, 28, {{4, 8, 2}, {12, 1, 1}});
            char params;
            ic.MultiCamZoomUpdate(4, reinterpret_cast<sMultiCamZoomCmdParam*>(&params));
            expect_sent(sent, 96, 36,
                        {{4, 8, 0}, {12, 1, 1}, {20, 1, 4}, {28, 8, std::uintptr_t(&params)}});
            std::uint8_t properties[12] = {1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
            sAWBReflowParam reflow[12] = {{1, 2}, {3, 4}, {5, 6}};
            ic.UBCaptureFramePropertySet(2, properties, reflow, 2);
            expect_sent(sent, 202, 60, {{20, 8, 0x0201}, {32, 8, 0x04030201}, {56, 1, 2}});
            ic.UBCaptureFramePropertySet(2, properties, nullptr, 12);
            expect_sent(sent, 202, 60, {{24, 8, 0x0c0b0a0908070605}, {32, 8, 0}, {56, 1, 12}});
            std::uint32_t size[] = {5, 0xdeadbeef}; // only the first is the size
            ic.DeviceNVMGet(2, CIC_DEVICE_SENSOR, properties, 4, size);
            expect_sent(sent, 28, 52, {{36, 8, 4}, {44, 8, 5}});
            EXPECT_EQ(size[1], 0xdeadbeef);

            ic.PostStreamingStart(2);
            expect_sent(sent, 195, 20, {{4, 8, 2}, {12, 1, 1}});
            EXPECT_EQ(sent.timeout, 0);
            ic.CaptureStop(2, 9);
            expect_sent(sent, 9, 20, {{4, 8, 2}, {12, 1, 1}});
            EXPECT_EQ(sent.timeout, 9);
            pellum::test::log().clear();
            probe<CICBase>->result = -1;
            EXPECT_EQ(ic.CaptureStop(2, 9), -1);
            EXPECT_THAT(pellum::test::log(), testing::HasSubstr("]: Stop timed out!\n"));
        });
    });
}

template <typename Filter>
void with(void (*ask)(Filter&)) {
    with_filters([=] { ask(*probe<Filter>); });
}

const Fault commands_faults[] = {
    {"NoPlaceForAnAnswer", "bias != 0",
     [] { with<CAEBase>([](CAEBase& ae) { ae.ExposureBiasGet(0, nullptr); }); }},
    {"TooLongATable", "count <= EXP_GAIN_LUT_MAX_COUNT",
     [] { with<CAEBase>([](CAEBase& ae) { ae.ExpGainTableSet(0, {}, 17, nullptr, 0, true); }); }},
    {"NoSuchTable", "tableType < CAE_TABLE_TOT",
     [] {
         with<CAEBase>(
             [](CAEBase& ae) { ae.ExpGainTableSet(0, CAE_TABLE_TOT, 1, nullptr, 0, true); });
     }},
    {"TooManyCameras", "maxNumCh <= CAWB_MAX_CAM_TOT",
     [] { with<CAWBBase>([](CAWBBase& awb) { awb.MultiCamSessionSet(0, 7, nullptr); }); }},
    {"NoSuchDevice", "device < CIC_DEVICE_TOT && size",
     [] {
         with<CICBase>(
             [](CICBase& ic) { ic.DeviceNVMGet(2, CIC_DEVICE_TOT, nullptr, 0, nullptr); });
     }},
    {"TooManyFrames", "count <= AE_BRACKETING_CAPTURE_MAX",
     [] {
         with<CICBase>([](CICBase& ic) { ic.UBCaptureFramePropertySet(2, nullptr, nullptr, 13); });
     }},
    {"SomebodyElsesChannel", "ChannelInMF(ch)",
     [] {
         CAWBBase awb("AWB", nullptr, 64, 2);
         awb.CurrentCCTGet(2, nullptr);
     }},
    {"SomebodyElsesSlave", "ChannelInMF(slave_ch)",
     [] {
         CAEBase ae("AE", nullptr, 64, 2);
         ae.UpdateSuspendAutoResume(0, 1, 2, true);
     }},
};
INSTANTIATE_TEST_SUITE_P(Commands, Faults, testing::ValuesIn(commands_faults), fault_name);

} // namespace
