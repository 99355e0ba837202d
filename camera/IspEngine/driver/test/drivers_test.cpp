/*
 * Checks the ISP block drivers by the register words and tables they leave in one shared image, on
 * an emulated board. The fixture powers the board, creates the engine and hands each test body a
 * fresh set of drivers over that image. A table of setter calls proves which bits each call
 * changes. The other tests compare calculated values with known ones, feed random input to the
 * processing calls, and follow the block's small cores through suspend and resume. Calls that must
 * be refused are recognised by the text of the stop or the log.
 */
#include "camera/IspEngine/driver/Fiske/CISPBEIFDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPBESProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPCLRProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPFEStatsDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPMSProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPNOIProcDrvFiske.h"
#include "camera/IspEngine/driver/Fiske/CISPRawProcDrvFiske.h"
#include "camera/common/services/CNoiseModel.h"
#include "camera/common/services/CPowerControlServiceFiske.h"
#include "camera/common/services/CTuningParamService.h"
#include "camera/records/metadata.h"
#include "camera/records/pipeline/outputs.h"
#include "camera/system/test/board.h"

#include <cstring>
#include <numeric>
#include <random>

namespace camera::test {
namespace {

using testing::ElementsAre;
using u8 = std::uint8_t;
using u16 = std::uint16_t;
using u32 = std::uint32_t;

// Members are constructed in declaration order, and that order matters: the noise and tuning
// services come first, and the image exists before the drivers that take its address. The drivers
// share this one image, so a test can see what any of them wrote through operator[].
struct Drivers {
    Drivers() {
        // Static storage keeps the model's address valid after this constructor has returned.
        static constexpr sSensorNoiseModel model = {{0, 1 << 16, 2 << 16, 2 << 16}};
        noise.SensorNoiseModelSet(0, 0, &model, 0, false);
    }
    // Offsets are in bytes, like the register addresses in the tests, although a whole 32-bit word
    // is returned.
    u32 operator[](u32 offset) const { return image.Word(offset); }
    std::vector<u32> table(unsigned id, unsigned size) {
        std::vector<u32> entries(size);
        // With these arguments the call copies the table out of the image into entries. The size
        // passed has to match the vector, which is the only room the call has to write to.
        image.AccessTable(id, entries.data(), size, 0, 0, false);
        return entries;
    }

    CNoiseModel noise{"Noise", nullptr, 4};
    CTuningParamService tunings{"Tunings", nullptr};
    CIspHWRegConfigFiske image{"Image", nullptr, 0, false};
    CISPRawProcDrvFiske raw{"Raw", nullptr, &image};
    CISPMSProcDrvFiske ms{"Ms", nullptr, &image};
    CISPNOIProcDrvFiske noi{"Noi", nullptr, &image};
    CISPCLRProcDrvFiske clr{"Clr", nullptr, &image};
    CISPBESProcDrvFiske bes{"Bes", nullptr, &image, nullptr};
    CISPBEIFDrvFiske beif{"Beif", nullptr, &image};
};

struct BlockDrivers : PoweredBoard {
    using Body = std::function<void(Drivers&)>;
    // An empty text from stop_with_drivers means that the body ran to its end. Messages in the log
    // do not fail the test by themselves; they are only printed when the comparison fails.
    void with_drivers(const Body& body) { EXPECT_EQ(stop_with_drivers(body), "") << log; }
    // Returns the text of whatever stopped the body, for tests that expect a stop. The order
    // inside is needed: the power service gets its base address before it is enabled, and the
    // engine is created before any driver is constructed.
    std::string stop_with_drivers(const Body& body) {
        return stop_of([&] {
            CPowerControlServiceFiske power{"PowerControl", nullptr};
            const auto system = std::make_unique<Configurator>();
            power.SetPMUBaseAddress(reinterpret_cast<void*>(chip::IspPowerManager::address));
            power.PowerServiceEnable(true);
            system->CreateISPEngine(20);
            // The temporary pointer lives until the end of this statement, so the drivers last for
            // the whole body and are destroyed before the configurator and the power service,
            // which are locals declared earlier.
            body(*std::make_unique<Drivers>());
        });
    }
};

// The mask pair covers two 13-bit halves of a word, the first value low and the second high. A
// frame of 4032 by 3024 is therefore 0x0BD00FC0, as 3024 is 0xBD0 and 4032 is 0xFC0.
constexpr u32 all = ~0u, pair = 0x1FFF1FFF;
// These probe signed 17-bit fields. In such a field -1 is stored as 0x1FFFF and -65536, the lowest
// value it can hold, as 0x10000, with no sign bits spilling into the rest of the word.
constexpr std::int32_t negative[] = {-1, -1, -1, -1, -1, -1, -1, -1, -1},
                       lowest[] = {-65536, -65536, -65536};
// One bit too wide for a 16-bit field: the setters that take it are expected to store 0x2345,
// dropping the top bit instead of limiting the value to 0xFFFF.
constexpr u32 wide[] = {0x12345, 0x12345, 0x12345};
// As a 16-bit coefficient -2 is 0xFFFE. The upper half of each word has to stay zero, which the
// full mask in the table checks.
constexpr std::int16_t nine[] = {-2, -2, -2, -2, -2, -2, -2, -2, -2};
constexpr sRawProcDPCCreskConfig every_flag = {all};
// Each curve has seven values, but eight words are expected in the image: seven fives from 0x38484
// and a zero at 0x384A0, then seven sixes from 0x384A4 and a zero at 0x384C0.
constexpr sHRDConfig curves_only = {true, false, {5, 5, 5, 5, 5, 5, 5}, {6, 6, 6, 6, 6, 6, 6}};
// Eight different numbers show where each one lands. The second group goes to 0x5F0 and 0x5F4, the
// first to 0x5F8 and 0x5FC, and the second number of each couple takes the upper half, so {5, 6}
// becomes 0x60005.
constexpr sDualRsclMergeConfigInfo halves = {{{1, 2}, {3, 4}}, {{5, 6}, {7, 8}}};

// Expects the bits under mask to equal value in count consecutive words from offset. The value
// must lie inside the mask, because it is ORed onto the untouched background. LTMRegionSet with a
// width of 4096 expects 0xFFF there, the most that its 12 bits hold.
struct Bits {
    u32 offset, mask, value, count = 1;
};
struct Setter {
    const char* call;
    void (*run)(Drivers&);
    // List a word only once per setter, since checking it also restores it. An empty list claims
    // that the call changes nothing in the image, as for LTMSelMixSet(2).
    std::vector<Bits> bits;
};
// Expands to two initialisers, the text of the call for failure messages and a lambda that makes
// it. It is variadic because the commas inside braced arguments would otherwise split the call.
// The lambda captures nothing, so it converts to the plain function pointer in Setter.
#define CALL(...) #__VA_ARGS__, [](Drivers & it) { it.__VA_ARGS__; }

// clang-format off
const Setter setters[] = {
    {CALL(raw.SetFirstPixel(FE_FIRST_PIXEL_B)), {{0x30008, 3, 2}, {0x34008, 3, 2}, {0x38008, 3, 2}, {0x3C008, 3, 2}}},
    {CALL(raw.SrcFrameSizeSet(4032, 3024, 256, 128, 1)), {{0x34000, pair, 0x0BD00FC0}, {0x5FC, pair, 0x0BD00FC0}, {0x38000, pair, 0x800100}, {0x3C000, pair, 0x800100}}},
    {CALL(raw.DualRsclMergeConfig(true, &halves)), {{0x5EC, all, 0x5D}, {0x5F0, all, 0x60005}, {0x5F4, all, 0x80007}, {0x5F8, all, 0x20001}, {0x5FC, all, 0x40003}}},
    {CALL(raw.DualRsclMergeConfig(false, nullptr)), {{0x5EC, all, 0xF0}}},
    {CALL(raw.SlinEnable(true)), {{0x3002C, 1, 0}}},
    {CALL(raw.SLinOffsetInSet(COLOR_CHANNEL_B, -1)), {{0x30040, all, 0x1FFFF}}},
    {CALL(raw.FPNRBypass(true)), {{0x3006C, 1, 1}}},
    {CALL(raw.ZeroBiasSet(7)), {{0x30004, 0xFFFF, 7}}},
    {CALL(raw.PDPSetBlackLevel(64)), {{0x30110, 0x1FFFF, 0x1FFC0}, {0x30114, 0x1FFFF, 0x40}}},
    {CALL(raw.PDPBypass(true, 1)), {{0x340EC, 1, 1}}},
    {CALL(raw.PDCBypass(true, 7)), {{0x34288, 1, 1}}},
    {CALL(raw.DPCDisable()), {{0x30288, 0x100E32, 0}}},
    {CALL(raw.DPCConfig(&every_flag)), {{0x30288, 0x380FFD, 0x380FFD}}},
    {CALL(raw.DPCInputStaticTableConfig(4096)), {{0x30294, 0x0FFFFFFC, 4096}, {0x30288, 6, 6}}},
    {CALL(raw.DynamicDPCOutputConfig(false, 512)), {{0x30288, 8, 0}, {0x30298, all, 512}}},
    {CALL(raw.BLCGet(1)->GainSet(COLOR_CHANNEL_B, 0x1234)), {{0x3421C, all, 0x1234}}},
    {CALL(raw.WBGDrvGet()->GainShiftSet(COLOR_CHANNEL_R, 5)), {{0x38570, 0x700000, 0x500000}}},
    {CALL(raw.WBGDrvGet()->OffsetsSet(COLOR_CHANNEL_GR, all, 2)), {{0x3857C, all, 0x1FFFF}, {0x3858C, all, 2}}},
    {CALL(raw.WBGDrvGet()->ClipsSet(COLOR_CHANNEL_GB, 122624, all)), {{0x385A8, all, 122624}, {0x385B8, all, 0xFFFF}}},
    {CALL(raw.WBGDrvGet()->RegionSet(1, 2, 3, 4)), {{0x38564, pair, 0x20001}, {0x38568, pair, 0x40003}}},
    {CALL(raw.LSCDrvGet()->RegionSet(1, 2, 3, 4)), {{0x384E4, all, 0x20001}, {0x384E8, all, 0x40003}}},
    {CALL(raw.LSCDrvGet()->GridSpacingSet(5, 6)), {{0x384F8, all, 0x20001}}},
    {CALL(raw.LSCDrvGet()->GridOffsetSet(all, all)), {{0x384FC, all, 0x1FFFFFFF, 2}}},
    {CALL(raw.RNFConfig(true, false, false, true)), {{0x3802C, 0x701E, 0x1012}}},
    {CALL(raw.RNFBypassThresholdSet(1, 2, 3, 4)), {{0x38038, 0xFFFF, 2}, {0x3803C, 0xFFFF, 1}, {0x38040, 0xFFFF, 4}, {0x38044, 0xFFFF, 3}}},
    {CALL(raw.RNFRadiusScaleSet(5)), {{0x3802C, 0x700, 0x500}, {0x38054, all, 0x3F003F}}},
    {CALL(raw.RNFCoefficientsSet(1, negative)), {{0x3807C, all, 0x1FFFF, 9}}},
    {CALL(raw.HRDConfig(&curves_only, nullptr, FE_FIRST_PIXEL_R, false, false, false)), {{0x38268, 0x7F83E, 0x2201C}, {0x38404, 0x7F7F, 0x4040}, {0x38410, 0x0FFF0FFF, 0x180020}, {0x38414, 0x0FFF0FFF, 0x10001}, {0x38484, all, 5, 7}, {0x384A0, all, 0}, {0x384A4, all, 6, 7}, {0x384C0, all, 0}}},
    {CALL(raw.DemosaicInit()), {{0x3C04C, ~0xFF400002, 0xFF00}, {0x3C050, 0x8FF, 0xFF}, {0x3C154, all, 0x80008000}, {0x3C158, all, 0xC0}, {0x3C15C, all, 0xFF40}, {0x3C160, all, 0x04040010}, {0x3C164, all, 0x800080}}},
    {CALL(raw.DemosaicOptCenterSet(0x4001, 2)), {{0x3C12C, 0x3FFF3FFF, 0x20001}}},
    {CALL(raw.CSCCoefficientsSet(nine)), {{0x3C210, all, 0xFFFE, 9}}},
    {CALL(raw.SetFsclCCGray(1, 2)), {{0x3CC78, all, 0x10002}}},
    {CALL(raw.MBNRBypass(true)), {{0x3CCF8, 1, 1}, {0x3CD44, 2, 0}}},
    {CALL(raw.MBNRSetup(9, false, false)), {{0x3CCF8, 0x3F, 0xE}}},
    {CALL(raw.SBSBypass(true)), {{0x3CD44, 1, 1}, {0x3CCD0, 1, 1}}},
    {CALL(ms.SetMsProcSrcFrame(64, 65)), {{0x44000, all, 0x410040}, {0x48000, all, 0x410040}}},
    {CALL(ms.SetMsProcMsPYRConfig({{3, 0, 0, 1}}, true)), {{0x44028, all, 0x183}}},
    {CALL(ms.SetMsProcMsMBNRConfig({{1}, 5, 1, {1}}, false)), {{0x440B0, all, 0x6160}}},
    {CALL(noi.SetSrcSize(128, 64)), {{0x40004, pair, 0x400080}}},
    {CALL(noi.CSCOffsetSet(NOI_PROC_CSC4, lowest, negative)), {{0x406A4, all, 0x10000, 3}, {0x406D4, all, 0x1FFFF, 3}}},
    {CALL(noi.CSCClipSet(NOI_PROC_CSC2, negative, wide)), {{0x40128, all, 0x1FFFF, 3}, {0x40134, all, 0x2345, 3}}},
    {CALL(noi.CSCCoefficientsSet(NOI_PROC_CSC3, nine)), {{0x40624, all, 0xFFFE, 9}}},
    {CALL(noi.GammaBypass(NOI_PROC_GAMMA2, true)), {{0x40688, 1, 1}}},
    {CALL(noi.CTFConfig(0, 1, false, false, {})), {{0x4015C, 0x303F806, 0x200C004}}},
    {CALL(noi.CTFDataFormatConfig(10, 1, true, true, false, false)), {{0x40024, all, 0x50900}, {0x40034, all, 0x50900}, {0x4002C, all, 0x50A00}, {0x4003C, all, 0x50A00}}},
    {CALL(noi.EnableCNF(true)), {{0x40460, 0x1E4, 0x1E4}}},
    {CALL(clr.GOC1GainsSet(wide)), {{0x50248, 0xFFFF, 0x2345, 3}}},
    {CALL(clr.GOC2OffsetSet(lowest, negative)), {{0x5037C, all, 0x10000, 3}, {0x50388, all, 0x1FFFF, 3}}},
    {CALL(clr.GOC2Bypass(true)), {{0x50364, 1, 1}}},
    {CALL(clr.CCMClipSet(negative, wide)), {{0x502E8, all, 0x1FFFF, 3}, {0x502F4, all, 0x2345, 3}}},
    {CALL(clr.CSCCoefficientsSet(nine)), {{0x504F4, all, 0xFFFE, 9}}},
    {CALL(clr.TileBypass(false)), {{0x5D8, 0x30, 0x10}, {0x5425C, 1, 0}}},
    {CALL(clr.HPPBypass(true)), {{0x54048, 1, 0}}},
    {CALL(clr.BEConfig(true, false)), {{0x54008, all, 2}}},
    {CALL(clr.LTMCCMEnable(true)), {{0x50030, 0xC, 0xC}}},
    {CALL(clr.LTMSelMixSet(2)), {}},
    {CALL(clr.LTMRegionSet(10, 20, 100, 300)), {{0x50038, 0x1FFF0FFF, 0x14000A}, {0x5003C, 0x1FFF0FFF, 0x12C0064}}},
    {CALL(clr.LTMRegionSet(0, 0, 4096, 3072)), {{0x50038, 0x1FFF0FFF, 0}, {0x5003C, 0x1FFF0FFF, 0xC000FFF}}},
    {CALL(clr.LTMGridConfig(-1, 2, 256, 0)), {{0x50088, 0x3FFFFFF, 0x3FFFFFF}, {0x5008C, 0x3FFFFFF, 2}, {0x50090, all, 1 << 24}, {0x50094, all, 0}}},
    {CALL(clr.HistRegionSet(1, 1, 10, 10)), {{0x503FC, pair, 0x40004}, {0x50400, pair, 0x80008}}},
    {CALL(clr.ThumbnailConfig(5, 1, 2)), {{0x501D0, 0x30700, 0x10200}}},
    {CALL(clr.ThumbnailDownsampleFactorSet(17, 3)), {{0x501E0, all, 0x20010}, {0x501DC, all, 0x20008}, {0x501E4, all, 0x08000000}}},
    {CALL(clr.LocalHistogramBlockSizeSet(64, 2, 32, 1)), {{0x501F4, pair, 0x20040}, {0x501F8, all, 0x10020}}},
    {CALL(bes.SetScalerCropStart(3, 4, 1)), {{0x5800C, 0x3FFFFFFF, 0x30000}, {0x58014, 0x3FFFFFFF, 0x40000}}},
    {CALL(bes.SetDDAStep(all, 1, 0)), {{0x4C4D8, 0xFFFFFF, 0xFFFFFF}, {0x4C4E0, 0xFFFFFF, 1}}},
    {CALL(bes.SetScalerVertNumTap(3, 1)), {{0x58000, 0xFC0, 0x480}}},
    {CALL(bes.SetAuxSclPyrConfig(true, true, 3)), {{0x58000, 0xE006, 0x4004}, {0x584AC, 1, 0}}},
    {CALL(bes.SetBesProcTileConfig(0, true, false, true)), {{0x4C4EC, all, 5}}},
    {CALL(bes.SetupWarpConfig(0, 0, 0, 7, 2, 0, 0, 0, 1, 0, 1, 1)), {{0x4C000, 0x3FE0, 0x37E0}, {0x4C4D0, 7, 5}}},
    {CALL(bes.SetOutputPictureSizeFormat(256, 128, 128, 64, 2, BES_PROC_OUTPUT_YCC420, 0, 1, 1, false, 0, DMA_PIXEL_FORMAT_YCC4228_1PLANE, false)), {{0x58000, 0x3E, 0x22}, {0x58008, pair, 0x420080}}},
    {CALL(bes.SetOutputPictureSizeFormat(256, 128, 128, 64, 2, BES_PROC_OUTPUT_YCC420, 0, 1, 3, true, 0, DMA_PIXEL_FORMAT_YCC4228_1PLANE, false)), {}},
    {CALL(beif.SrcFrameSizeSet(4096, 3072)), {{0x70000, 0x1FFF0FFF, 0xC000000}}},
    {CALL(beif.BEIFConfig(0, 5, true)), {{0x70004, 0x610, 0x200}}},
};
// clang-format on

TEST_F(BlockDrivers, ASetterChangesItsBitsAndNoOthers) {
    with_drivers([](Drivers& it) {
        u32* const words = &it.image.Word(0);
        // Both backgrounds are needed: on zeros a bit that is wrongly set shows up, and on ones a
        // bit that is wrongly cleared.
        for (const u32 background : {0u, all}) {
            const std::vector<u32> clean(it.image.regSize / 4, background);
            std::ranges::copy(clean, words);
            // The same drivers serve all setters and both backgrounds, so only the image is
            // restored between calls, not what a driver may remember.
            for (const Setter& setter : setters) {
                setter.run(it);
                // The exchange reads a word and puts the background back in one step. For
                // GainShiftSet with 5 on a background of ones, the mask 0x700000 leaves
                // 0xFF8FFFFF, and ORing in 0x500000 gives the expected 0xFFDFFFFF.
                for (const auto& [offset, mask, value, count] : setter.bits)
                    for (u32 at = offset; at < offset + 4 * count; at += 4)
                        EXPECT_EQ(std::exchange(words[at / 4], background),
                                  (background & ~mask) | value)
                            << setter.call << " at " << std::hex << at;
                // The listed words have been restored by now, so any difference left is a write
                // that the setter did not declare. It is an assertion because a stray word would
                // make the following setters fail as well.
                ASSERT_EQ(std::memcmp(words, clean.data(), it.image.regSize), 0) << setter.call;
            }
        }
    });
}

TEST_F(BlockDrivers, ANewImageHasTheBlocksDefaultsAndTheCoresRun) {
    with_drivers([&](Drivers& it) {
        // These words are read before the test calls any driver method. For example, 0xFC1 at
        // 0x58000 is the bypass bit plus 7 in both vertical tap fields, which hold the number of
        // taps less 1.
        const std::pair<u32, u32> rows[] = {
            {0x3002C, 0x80001},  {0x30288, 0x80178}, {0x34288, 0x39}, {0x3802C, 0x141E},
            {0x3CB88, 0xF00140}, {0x40060, 0x1DF00}, {0x40074, 5743}, {0x4015C, 0x80001},
            {0x40460, 0x1C1E4},  {0x405A4, 0x10010}, {0x440A4, 0x7C}, {0x58000, 0xFC1}};
        for (const auto& [offset, value] : rows)
            EXPECT_EQ(it[offset], value) << std::hex << offset;
        const auto encoding = it.table(69, 257), decoding = it.table(77, 257);
        EXPECT_THAT(
            (std::array{encoding[5], encoding[9], encoding[256], decoding[5], decoding[256]}),
            ElementsAre(5707, 9147, 61107, 284, 65536));
        // Fills the highlight tables that are read next. The sizes 129, 289 and 325 are the full
        // lengths that the bayer section declares for tables 60, 62 and 65.
        it.raw.HRBlockInit();
        EXPECT_THAT(
            (std::array{it.table(60, 129)[119], it.table(62, 289)[28], it.table(65, 325)[5]}),
            ElementsAre(253, 392, 938));

        // The program is 2608 bytes, or 652 words, which fits in the 1023 words given for the warp
        // core's memory.
        EXPECT_EQ(board.isp().warp_core().program_words(), 2608 / 4);
        EXPECT_TRUE(board.isp().warp_core().runs() && board.isp().sensor_core().runs());
        // A static call, not tied to one driver object: it has to stop both the warp core and the
        // sensor core.
        CISPBESProcDrv::suspendFunc();
        EXPECT_FALSE(board.isp().warp_core().runs() || board.isp().sensor_core().runs());
    });
}

TEST_F(BlockDrivers, TheWarpCoreRunsAfterASleepWithTheBackEndOff) {
    with_drivers([&](Drivers&) {
        CPowerControlService& power = *CPowerControlService::instance;
        // The domain stays off through both suspend and resume and comes back only afterwards. The
        // test asks just for the end state, a running warp core once the power has returned.
        power.PowerControl(PowerDomain_Id_Fiske_BACK_END, false);
        CISPBESProcDrv::suspendFunc();
        CISPBESProcDrv::resumeFunc();
        power.PowerControl(PowerDomain_Id_Fiske_BACK_END, true);
        EXPECT_TRUE(board.isp().warp_core().runs());
    });
}

// Pairs the calculation with the step that applies it, so that the image is read only after both.
// Gains count 256 as 1, and the one gain argument is passed for two parameters.
void process_raw_noise(Drivers& it, u8 strength, u16 gain, u32 ispGain, const u16* wb) {
    it.raw.RNFProcess(0, false, strength, gain, gain, 256, ispGain, 0, wb, 256, false, false, 0,
                      false);
    it.raw.RNFApply(true, 128);
}

TEST_F(BlockDrivers, CalculationsGiveKnownValues) {
    with_drivers([](Drivers& it) {
        // Four telling gains around 4096, which stands for 1; resize fills the rest of the 257
        // entries with zeros.
        std::vector<u16> radial = {3096, 5096, 1000, 60000};
        radial.resize(257);
        it.raw.RNFRadialGainsInit(radial.data());
        const u16 grey[] = {4096, 4096, 4096};
        process_raw_noise(it, 128, 256, 256, grey);
        // The first three words are a corner, an edge and the centre of a 3 x 3 kernel. Four
        // corners, four edges and the centre, 4920 + 8116 + 3348, add up to 16384, the same total
        // as the centre-only kernel set at reset.
        EXPECT_THAT((std::array{it[0x38058], it[0x3805C], it[0x38068], it[0x380F0], it[0x3821C]}),
                    ElementsAre(1230, 2029, 3348, 0x310031, 256 << 16 | 23));
        // At this strength the distance from 4096 is multiplied by 1.375: 3096 gives 4096 - 1375 =
        // 2721 and 5096 gives 5471. For 1000 the result would be negative and becomes 0, and 60000
        // is limited to 65535.
        EXPECT_THAT(it.table(56, 4), ElementsAre(2721, 5471, 0, 65535));
        process_raw_noise(it, 128, 256, 252, grey);
        EXPECT_EQ(it[0x3821C], 256 << 16 | 23) << "a gain below 1 counts as 1";

        // Going from 4032 x 3024 to 1008 x 756 is a factor of 4 both ways, and the steps have 16
        // fractional bits, hence 0x40000.
        it.raw.SetPictureSize(0, 0, 4032, 3024, 1008, 756, 0, false);
        EXPECT_THAT((std::array{it[0x3CB94], it[0x3CB98], it[0x3C274] & 6}),
                    ElementsAre(0x40000, 0x40000, 2));
        std::int16_t bank[144];
        it.raw.ScalerCoeffYHorzAccess(bank, false);
        // The 144 coefficients are 16 phases of 9, and each phase should sum to 8192. Only the
        // grand total is checked here.
        EXPECT_EQ(std::accumulate(bank, bank + 144, 0), 16 * 8192);

        sHRout out = {};
        out.enable = 1;
        out.imageWidth = 4032;
        const float clips[] = {1.2f, 0.5f, 0.25f};
        it.raw.HRParamSet(&out, 1, clips, 1, 1023, 0.99f, 7, 0);
        // The clips are scaled by the white level 1023 and limited to it: 0.5 rounds to 512, 0.25
        // to 256, and 1.2 becomes 1023. The second clip fills both the first and the last place.
        EXPECT_THAT(out.clipLevels, ElementsAre(512, 1023, 256, 512));
        EXPECT_THAT((std::array{it[0x38610], it[0x38614], it[0x385E0] >> 16}),
                    ElementsAre(305718158, 0, 0xBE));

        it.clr.YSHProcess(128, 256, 128, 0, false);
        EXPECT_THAT((std::array{it[0x540B0], it[0x540B4], it[0x54150]}),
                    ElementsAre(0x5C, 25600, 256 + 9));
        it.clr.LCEProcess(128, 36 * 256, 256, 256, 1, 1, false, false, false);
        EXPECT_EQ(it[0x505C8], 20 << 16);
    });
}

TEST_F(BlockDrivers, TheWarpBufferHasTheStripsThatWereGiven) {
    with_drivers([](Drivers& it) {
        const float identity[][9] = {{1, 0, 0, 0, 1, 0, 0, 0, 1}};
        std::int32_t buffer[14];
        u32 words;
        // The buffer of 14 words is an exact fit: two words that are not compared, then twelve for
        // one strip. Sizes appear in sixteenths, so 64 becomes 1024 and 16 becomes 256.
        it.bes.SetWarperM3DmaBuffer(identity, 1, 16, 64, 16, 64, 16, 0, 0, 0, buffer, 14, &words);
        EXPECT_THAT(std::vector(buffer + 2, buffer + words),
                    ElementsAre(0, 0, 0, 1024, 0, 0, 0, 256, 0, 1024, 256, 0));
        // With no matrices nothing is described and the count must be set to 0, not left at the 14
        // of the call before.
        it.bes.SetWarperM3DmaBuffer(nullptr, 0, 32, 64, 16, 64, 16, 0, 0, 0, buffer, 14, &words);
        EXPECT_EQ(words, 0);
    });
}

// The sanitizers are the judges here.
TEST_F(BlockDrivers, EachStatisticsEngineDescribesItsOwnSettingsAndReadsResultsElsewhere) {
    const auto body = [](Drivers& it) {
        CISPFEStatsDrvFiske first("First", nullptr, &it.image, 0x1C000),
            second("Second", nullptr, &it.image, 0x28000);
        // The window runs from 5 to 321 and from 6 to 243, so it is 316 wide and 237 high. The
        // header gives the height first, and for this kind of window it is rounded down to an even
        // 236, while the focus window keeps 237.
        first.AWBAEWindowCongfig(0, 5, 6, 321, 243);
        first.AWBAEWindowCongfig(1, 0, 0, 64, 64);
        first.AWBAECongfig(0, true);
        first.AFWindowCongfig(15, 5, 6, 321, 243);
        first.AFCongfig(15, true);
        first.TileRegisonSet(0, 0, 100, 64);
        first.TileIntervalSet(16, 32);
        second.TileRegisonSet(0, 0, 100, 64);
        second.TileIntervalSet(4, 4);

        const auto header = std::make_unique<_FE_3A_Stats_Fiske>();
        first.StatsHdrGet(header.get());
        EXPECT_EQ(header->aeWindowSize[0], (sStatSize{236, 316}));
        EXPECT_FALSE(header->aeWindowSize[1]) << "it is off";
        EXPECT_EQ(header->afWindowSize[15], (sStatSize{237, 316}));
        EXPECT_THAT((std::array{header->numTilesX, header->numTilesY}), ElementsAre(4, 4));
        // The header is reused on purpose: the second engine has no window on, so it must clear
        // the size that the first one left there.
        second.StatsHdrGet(header.get());
        EXPECT_FALSE(header->aeWindowSize[0]);
        EXPECT_THAT((std::array{header->numTilesX, header->numTilesY}), ElementsAre(13, 16));

        const std::int32_t in[] = {-1, 0, 1};
        std::int32_t back[3], out[3];
        first.CCMOffsetSet(in, in);
        first.CCMOffsetGet(back, out);
        // The offsets come back as 16 bits without a sign, so -1 reads as 65535.
        EXPECT_THAT(back, ElementsAre(65535, 0, 1));

        _AEAWB_Stat_Elem window;
        // This call is expected to stop the run with a failed check, so it has to be the last one
        // in the body.
        first.AWBAEStatsGet(&window, 0);
    };
    EXPECT_THAT(stop_with_drivers(body) + log, HasSubstr("pReadCfg != 0"));
}

TEST_F(BlockDrivers, CalculationsSurviveRandomGainsKnobsAndZeros) {
    with_drivers([](Drivers& it) {
        CSensorTuningParam tuning("Tuning", nullptr);
        it.tunings.TuningParamRegister(0, &tuning);
        const auto md = std::make_unique<sMetaData>();
        // The fixed seed repeats the same sequence on every run, so a reported round can be
        // reproduced.
        std::mt19937 random(1);
        // A quarter of the draws are zero, to reach divisions and logarithms at their edge. The
        // rest are shifted right by 0 to 31 bits, which spreads them over all magnitudes instead
        // of mostly huge ones.
        const auto any = [&]() -> u32 { return random() % 4 == 0 ? 0 : random() >> random() % 32; };
        const auto half = [&] { return static_cast<u16>(any()); };
        const auto knob = [&] { return static_cast<u8>(any()); };
        const auto real = [&] { return static_cast<float>(any()) / 256; };
        for (int round = 0; round < 300; ++round) {
            const u16 gains[] = {half(), half(), half(), half(), half()};
            const sBTRGGB16 wb = {half(), half(), half(), half()};
            std::int16_t matrix[9];
            std::ranges::generate(matrix, half);
            // The last two levels are zero, and norm has no value until CTFProcess writes it in
            // the same round.
            float levels[5] = {real(), real(), real()}, norm;
            sHRout out = {};
            out.enable = 1;
            out.imageWidth = half();
            md->ae.gainAnalog = half();
            md->ae.gainSensor = half();
            md->ae.hdrRatio = 256;

            process_raw_noise(it, knob(), half(), any(), gains);
            it.raw.HRDProcess(md.get(), knob());
            it.raw.HRParamSet(&out, real(), levels, real(), half(), real(), any(), any());
            it.raw.FsclProcess(0, 0, 0, 0, 0, half(), any());
            it.raw.MBNRConfig(md.get(), knob(), 0, gains, matrix, real(), real(), 63, 63, false);
            it.ms.MsMBNRSetup(md.get(), half(), gains, gains, real(), real(), 0, 63, 63, false,
                              true);
            it.noi.NFProcess(0, false, knob(), knob(), half(), 0, half(), 0, false, false, 0, 256,
                             any(), false, &wb, matrix);
            it.noi.NFApply();
            it.noi.CTFProcess(0, true, half(), half(), any(), 0, false, false, 0, 256, any(), true,
                              levels, &norm, real(), knob());
            it.clr.YSHProcess(knob(), any(), half(), real(), true);
            it.clr.LCEProcess(knob(), half(), half(), half(), real(), 1, false, false, false);
            // The upper limit is 307.2. A NaN fails both comparisons, so it is caught here too.
            ASSERT_TRUE(norm > 0 && norm <= 9830.4f / 32) << round;
            ASSERT_EQ(it.table(88, 289)[1], it.table(89, 289)[17]) << round;
        }
        // The tuning object is local to this body while the service belongs to Drivers and
        // outlives it, so the registration is removed first.
        it.tunings.TuningParamUnregister(0);
    });
}

TEST_F(BlockDrivers, ThereIsNoThirdScaler) {
    // Scalers are numbered 0 and 1. Number 2 is only reported in the log and the run goes on,
    // unlike the thumbnail index in the next test, which stops it.
    with_drivers([](Drivers& it) { it.bes.ConfigInputSource(2, 0); });
    EXPECT_THAT(log, HasSubstr("Scaler 2 is not supported"));
}

TEST_F(BlockDrivers, ThereIsNoSeventhThumbnail) {
    EXPECT_THAT(stop_with_drivers([](Drivers& it) { it.clr.ThumbnailEnable(6, true); }),
                HasSubstr("index < FESTATS_THUMBNAIL_INPUT_TOTAL"));
}

} // namespace
} // namespace camera::test
