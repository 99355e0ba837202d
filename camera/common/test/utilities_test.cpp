// Pixels, texts, check values, the chip's identity and its time.

#include "camera/common/MemUtil.h"
#include "camera/common/SysUtil.h"
#include "camera/common/trace.h"
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/drivers/FE/config_registers.h"
#include "camera/test/rig.h"
#include "pellum/port/port.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;

TEST(SysUtil, NumbersFromTexts) {
    const std::pair<const char*, std::int32_t> cases[] = {
        {"+-12", 12}, {"-+12", -12},      {"--0x1f", -31},   {"0x", 0},
        {"007", 7},   {"x1", 0},          {" 1", 0},         {"0XaFg", 0xaf},
        {"12ab", 12}, {"0xffffffff", -1}, {"4294967297", 1}, {"-2147483648", INT32_MIN},
    };
    for (const auto& [text, number] : cases)
        EXPECT_EQ(NewAtoi(text), number) << text;
}

TEST(SysUtil, PixelsAndBuffers) {
    EXPECT_EQ(RawImageBufferSizeGet(100, 2, FE_PIXEL_FORMAT_RAW10, FE_PIXEL_PACKED), 256u);
    EXPECT_EQ(RawImageBufferSizeGet(100, 2, FE_PIXEL_FORMAT_RAW10, FE_PIXEL_UNPACKED), 512u);
    EXPECT_EQ(RawImageBufferSizeGet(43, 1, FE_PIXEL_FORMAT_RAW12, FE_PIXEL_PACKED), 128u); // 64.5
    EXPECT_EQ(RawImageBufferSizeGet(32, 3, FE_PIXEL_FORMAT_RAW16, FE_PIXEL_PACKED), 192u);
    const std::pair<unsigned, unsigned> bits[] = {{0, 8},   {3, 14}, {4, 16}, {16, 8},
                                                  {17, 10}, {20, 8}, {21, 10}};
    for (const auto& [format, count] : bits)
        EXPECT_EQ(DMAPixelCountGet(eDMAPixelFormat(format)), count) << format;
    const unsigned first_pixels[] = {1, 0, 3, 2};
    for (unsigned type = 0; type < 4; ++type)
        EXPECT_EQ(BayerFirstPixelConvert(eFEFirstPixelType(type)), first_pixels[type]);
}

TEST(SysUtil, SensorModes) {
    const struct {
        std::uint16_t a, b;
        std::uint8_t binning;
        bool hdr, nonQuadra;
        unsigned mode;
    } cases[] = {{1, 1, 2, 1, 1, 10}, {0, 0, 2, 0, 1, 11}, {0, 0, 9, 0, 0, 0},
                 {1, 1, 2, 0, 0, 1},  {1, 0, 2, 0, 0, 2},  {0, 1, 2, 0, 0, 3},
                 {1, 1, 1, 0, 0, 4},  {0, 1, 1, 0, 0, 6},  {1, 0, 4, 0, 0, 8},
                 {0, 1, 4, 0, 0, 9},  {2, 2, 2, 0, 0, 12}, {1, 1, 3, 0, 0, 12}};
    for (const auto& it : cases)
        EXPECT_EQ(GetSensorConfigMode(it.a, it.b, it.binning, it.hdr, it.nonQuadra, false),
                  it.mode);
}

TEST(SysUtil, SerialNumbers) {
    const struct {
        std::uint8_t code[11];
        const char* text;
        bool right;
    } cases[] = {
        {{}, "00000000000000000", true},
        {{0, 0, 0, 1}, "00000100000000000", false},
        {{0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0x1f}, "0000010000000000X", true},
        {{0, 0, 0, 0, 0, 0x04, 0x96, 0, 0, 0, 0x0f}, "0000000010J00000F", true}, // 1 + 18 + 15
        {{0xff, 0xff, 0xff, 0xff}, "?HZKMH00000000000", false},
    };
    for (const auto& it : cases) {
        char text[20] = "...................";
        EXPECT_EQ(Base34SNString(it.code, text, sizeof(text)), it.right) << it.text;
        EXPECT_STREQ(text, it.text);
    }
}

TEST(MemUtil, OnlyTheStartOfABufferCounts) {
    const std::uint32_t words[] = {0x12345678, 0, 0x00010000};
    EXPECT_EQ(CRC16Truncated(words, 8, 512), 0x444c);
    EXPECT_EQ(CRC16Truncated(words, 12, 512), 0x444d);
    EXPECT_EQ(CRC16Truncated(words, 1001, 4), 0x444c);
}

TEST(TraceEvents, HaveTheirNumbers) {
    EXPECT_EQ(GetString_eKTraceEventLog(255), nullptr);
    EXPECT_STREQ(GetString_eKTraceEventLog(256), "KTRACE_EVENT_B_FD");
    EXPECT_STREQ(GetString_eKTraceEventLog(330), "KTRACE_EVENT_CH_STARTED");
    EXPECT_STREQ(GetString_eKTraceEventLog(443), "KTRACE_EVENT_IMAGEFLOW_SETUPAWBEND");
    EXPECT_EQ(GetString_eKTraceEventLog(444), nullptr);
}

struct Chip : camera::test::Rig {
    chip::IspConfig& isp = wrapper.isp_config();
};

TEST_F(Chip, SaysWhichItIs) {
    const auto known = [&](std::uint32_t word) {
        isp.identification = word;
        return std::pair(ChipIDGet(), ChipRevGet());
    };
    const std::string stop = stop_of([&] {
        EXPECT_EQ(known(0x801c9), std::pair(9u, 1u));
        EXPECT_EQ(known(0x801d4), std::pair(9u, 0u));
        EXPECT_EQ(known(0x901c9), std::pair(10u, 1u));
        EXPECT_EQ(known(0x901d4), std::pair(10u, 0u));
        known(0x70000);
    });
    EXPECT_EQ(stop, "0");
}

TEST_F(Chip, TheTimeCodeCountsAtSixMegahertzUntilItsClockIsOff) {
    run([&] {
        CConfigDrv* const driver = CConfigDrv::Instance(nullptr);
        EXPECT_EQ(driver->IspTimestampFrequency(), 6'000'000u);
        EXPECT_EQ(driver->ClockToMicroSecondConvert(60'003), 10'000u);
        const std::uint64_t code = IspTimeCodeGet(), time = IspCounterMicrosecondsGet();
        pellum::port::sleep(10);
        EXPECT_NEAR(IspTimeCodeGet() - code, 6 * (IspCounterMicrosecondsGet() - time), 60);

        driver->IspClockOff();
        const std::uint64_t last = IspTimeCodeGet();
        pellum::port::sleep(1);
        EXPECT_EQ(IspTimeCodeGet(), last);

        driver->TimerConfig(true, 15);
        EXPECT_EQ(driver->ClockToMicroSecondConvert(~0u), ~0u);
        EXPECT_EQ(IspTimeCodeGet(), last);
        const std::size_t writes = isp.front_end().writes();
        delete driver;
        EXPECT_EQ(isp.front_end().writes() - writes, 2u); // a pulse
        EXPECT_EQ(isp.read(isp_config::timer_config, 4), 1u);
        EXPECT_EQ(CConfigDrv::Instance(nullptr)->IspTimestampFrequency(), 6'000'000u);
    });
    EXPECT_THAT(log, HasSubstr("Isp TimerConfig invalid! f\n"));
}

TEST_F(Chip, TheTimeCodeIsWholeWhenItsLowWordRunsOver) {
    run([&] {
        IspTimeCodeGet();
        for (std::uint64_t start = 0xffffffe0; start <= 0xffffffff; ++start) {
            isp.set_time_code(start);
            EXPECT_LT(IspTimeCodeGet() - start, 100u);
        }
    });
}

TEST_F(Chip, ADelayIsNeverShortByMoreThanATenthOfAMillisecond) {
    run([&] {
        for (const std::uint64_t into_the_tick : {0, 3000, 5500}) {
            for (const std::uint64_t tick = IspTimeCodeGet();
                 IspTimeCodeGet() - tick < into_the_tick;) {
            }
            const std::uint64_t start = IspTimeCodeGet();
            ISP_delay(0, 2);
            EXPECT_THAT(IspTimeCodeGet() - start,
                        testing::AllOf(testing::Ge(11'400u), testing::Lt(18'000u)));
        }
    });
}

TEST_F(Chip, WithoutAConfiguratorThereAreNoClocks) {
    run([] {
        IspClockOff();
        EXPECT_EQ(IspTimestampFrequency(), 0u);
        EXPECT_EQ(ClockToSecondConvert(6'000'000), 0);
    });
}

} // namespace
