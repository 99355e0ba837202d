// The front end's block drivers, on blocks in memory and on the board's banks.

#include "camera/common/services/CHostMetaDataService.h"
#include "camera/drivers/FE/CDMADrvFiske.h"
#include "camera/drivers/FE/CGOCDrvFiske.h"
#include "camera/drivers/FE/CLSCDrvFiske.h"
#include "camera/drivers/FE/CSensorInterfaceFiske.h"
#include "camera/drivers/FE/CSideBandDrvFiske.h"
#include "camera/drivers/FE/lsc_grid.h"
#include "camera/system/test/board.h"

namespace {

using fe::as_base;

// Holds four register blocks in ordinary memory for drivers that take plain addresses. The first
// expect_words takes an address, so it serves these blocks and the board's banks alike, and it
// compares just the listed words.
struct FrontEndBlocks : camera::test::PoweredBoard {
    using Block = std::array<std::uint32_t, 0x28>;
    using Words = std::initializer_list<std::pair<std::uintptr_t, std::uint32_t>>;
    // Static, so that lambdas without captures can reach them. They outlive a test, which is why
    // the constructor clears them.
    static inline Block blocks[4];

    FrontEndBlocks() { std::ranges::fill(blocks, Block{}); }
    static void expect_words(std::uintptr_t base, Words words) {
        for (const auto& [offset, value] : words)
            EXPECT_EQ(arch::read32(base + offset), value) << std::hex << offset;
    }
    static void expect_words(const Block& block, Words words) {
        expect_words(reinterpret_cast<std::uintptr_t>(&block), words);
    }
};

TEST_F(FrontEndBlocks, ADestinationChannelChangesOnlyItsFieldsInTheBankInUse) {
    run([] {
        // The top bit plays the part of a neighbouring field. Registers changed field by field
        // must keep it, while words written whole, such as the address at 0x14, lose it.
        blocks[1].fill(0x80000000);
        CDMADrvFiskeDst dma("Out", nullptr, &blocks[0], &blocks[1]);
        // Chosen before the writes, because it decides which block gets them. The first block must
        // still be all zero at the end.
        dma.RegisterBankSelect(REGISTER_BANK_SELECTION_1);
        dma.Config(4032, 3024, DMA_PIXEL_FORMAT_RAW10, FE_PIXEL_UNPACKED, DMA_COMPAND_BY_FORMAT);
        dma.DMAConfig(as_base(0x12345640), 8064, 2, 3);
        // The low bits of 0x210 are dropped: 0x1000 + 0x200 gives the 0x1200 at 0x3C and 0x44, and
        // 0x100 further on is the 0x1300 at 0x40.
        dma.DMACmpConfig(as_base(0x1000), 0x210, 0x100, 64);
        dma.CmpEnable(true);
        expect_words(blocks[1], {{0x00, 0x80000001},
                                 {0x10, 0x800D0100},
                                 {0x14, 0x12345640},
                                 {0x18, 0x80001F80},
                                 {0x1C, 0x80030002},
                                 {0x20, 0x8BD00FC0},
                                 {0x34, 0x80000001},
                                 {0x38, 0x80000040},
                                 {0x3C, 0x1200},
                                 {0x40, 0x1300},
                                 {0x44, 0x1200}});
        // The old format must be cleared before the new one goes in. Merely setting bits over
        // 0x800D0100 would leave 0x800D0300 here.
        dma.ConfigFormat(DMA_PIXEL_FORMAT_RAW12, FE_PIXEL_PACKED, DMA_COMPAND_BY_FORMAT);
        expect_words(blocks[1], {{0x10, 0x80040200}});
        EXPECT_EQ(blocks[0], Block{});
    });
}

TEST_F(FrontEndBlocks, AChannelRefusesAnAddressThatItWouldCut) {
    // 0x20 is a multiple of 32 but not of 64, so the address check stops the run, and its text is
    // the reason returned.
    EXPECT_EQ(stop_of([] {
                  CDMADrvFiskeSrc("In", nullptr, &blocks[0], &blocks[1])
                      .DMAConfigBaseStride(as_base(0x20), 64);
              }),
              "((size_t)addr & 0x3F) == 0");
}

TEST_F(FrontEndBlocks, EnabledChannelsDescribeThemselvesUntilTheSectionIsFull) {
    run([] {
        static struct {
            sCIspMetaDataShared header;
            sDMAConfigSection dma;
        } memory = {};
        const HostBlock block(&memory, sizeof(memory));
        CHostMetaDataService service("Host", nullptr);
        CDMADrvFiskeSrc dma("In", nullptr, &blocks[0], &blocks[1]);
        dma.Config(640, 480, DMA_PIXEL_FORMAT_RAW12, FE_PIXEL_UNPACKED, DMA_COMPAND_NONE);
        memory.header.count = CISP_META_DATA_TOT;
        // The header says where the section lies, counted from the start of the block. Here it
        // comes straight after the header.
        memory.header.offsets[23] = sizeof(memory.header);
        dma.DMAConfigInfoGet(0, block);
        // A channel that is not enabled adds no entry.
        EXPECT_EQ(memory.dma.count, 0u);
        dma.Enable(true);
        // One call more than the section has room for. The last must be dropped, not written past
        // the sixteenth entry.
        for (int i = 0; i < 17; ++i)
            dma.DMAConfigInfoGet(0, block);
        EXPECT_EQ(memory.dma.count, 16u);
        const sDMAConfigInfo& last = memory.dma.entries[15];
        EXPECT_EQ(std::tuple(last.enabled, last.packed, last.pixelFormat, last.bitsPerPixel,
                             last.width, last.height),
                  std::tuple(1, 1, 2, 12, 640, 480));
        EXPECT_STREQ(last.description, "In");

        // Emptied first, so that a full section cannot be the reason for the null results below.
        memory.dma.count = 0;
        // The largest offset is within 256 bytes of 2^32, so adding a larger size to it in 32 bits
        // would wrap to a small number and seem to fit.
        for (const std::uint32_t offset : {0u, 272u, 0xFFFFFF00u}) { // none, or beyond the block
            memory.header.offsets[23] = offset;
            EXPECT_EQ(service.DMAConfigOneSectionGet(0, block), nullptr);
        }
    });
}

TEST_F(FrontEndBlocks, GainOffsetAndClipGoByColour) {
    run([] {
        CGOCDrvFiske stage("BLC", nullptr, &blocks[0], &blocks[1]);
        // Switching the stage off sets its bypass bit, hence the 1 in word 0.
        stage.Enable(false);
        // The last two arguments are the end corner, not a size. The registers drop the low two
        // bits, so (6, 9) becomes (4, 8) and (103, 50) becomes (100, 48), which reads back as 96
        // by 40.
        stage.RegionSet(6, 9, 103, 50);
        // Colours lie a word apart. Blue has index 2, so its gain is at 0x14 + 8 = 0x1C, and the
        // word before it must stay 0.
        stage.GainSet(COLOR_CHANNEL_B, 0x4000);
        // A negative offset is kept as two's complement in 17 bits: 0x20000 - 0x40 = 0x1FFC0.
        stage.OffsetsSet(COLOR_CHANNEL_R, -64u, 7);
        // Both are cut to their fields, 17 bits for the low clip but 16 for the high one.
        stage.ClipsSet(COLOR_CHANNEL_GB, -1u, -1u);
        expect_words(blocks[0], {{0, 1},
                                 {0x18, 0},
                                 {0x1C, 0x4000},
                                 {0x28, 0x1FFC0},
                                 {0x38, 7},
                                 {0x50, 0x1FFFF},
                                 {0x60, 0xFFFF}});
        sBTRect region;
        stage.RegionGet(&region);
        EXPECT_EQ(std::tuple(region.x, region.y, region.width, region.height),
                  std::tuple(4, 8, 96u, 40u));
        // Sets bits above the 22-bit counter too, which the getter has to mask off.
        blocks[0][0x78 / 4] = ~0u;
        EXPECT_EQ(stage.GetHighCount(COLOR_CHANNEL_R), 0x3FFFFFu);
    });
}

TEST_F(FrontEndBlocks, LensShadingFetchesTheNodesAroundItsRegion) {
    run([] {
        CLSCDrvFiske stage("LSC", nullptr, &blocks[0], &blocks[1], &blocks[2], &blocks[3]);
        stage.RegisterBankSelect(REGISTER_BANK_SELECTION_1);
        stage.GridIntervalSet(63, 63, 0);
        stage.GridSpacingSet(2, 2);
        // One node more is fetched on either side where there is one. Across, that is 3 to 11, so
        // 9 nodes from node 3. Down, it cannot start before 0, so it is 0 to 3, or 4 nodes. The
        // first node goes to 0x18 and the counts to 0x1C, as 0x40009.
        stage.RegionSet(256, 0, 640, 128); // nodes 4 to 9.98, and 0 to 1.98
        // Takes no arguments: it works from the interval, spacing and region, which must therefore
        // be set before it.
        stage.LSCDMASizeConfig();
        stage.LSCTableSet(as_base(0x4000), 128);
        expect_words(blocks[3], {{0, 1}, {0x10, 0x4000}, {0x14, 128}, {0x18, 3}, {0x1C, 0x40009}});
        stage.Enable(false);
        expect_words(blocks[3], {{0, 0}});
        // With no table there is nothing to fetch, so the channel must stay off.
        stage.LSCTableSet(nullptr, 0);
        expect_words(blocks[3], {{0, 0}});
    });
    std::uint16_t sizeX, sizeY, firstX, firstY;
    // The same region given straight to the calculation. An interval of 63 makes the step 2^32 /
    // 64 = 2^26, and the end corner is packed with y in the upper 32 bits.
    GetLSCDMASetting(1 << 26, 1 << 26, 2, 2, 0, 0, 256, 0, 128ull << 32 | 640, &sizeX, &sizeY,
                     &firstX, &firstY);
    EXPECT_EQ(std::tuple(sizeX, sizeY, firstX, firstY), std::tuple(9, 4, 3, 0));
}

TEST_F(FrontEndBlocks, AnInterfaceInTheSecondBankHasItsStagesThere) {
    constexpr std::uintptr_t a = 0x22B800000, b = 0x22B900000;
    powered([&](auto&) {
        // The banks are given in reverse order, so the interface starts out in b and the second
        // selection leads to a. The offset 0x8078 is that of interface 1, whose FEP is at 0x10000.
        CSensorInterfaceFiske sif("SIF", nullptr, as_base(b + 0x8078), as_base(a + 0x8078));
        sif.Config(4224, 3024, FE_PIXEL_FORMAT_RAW10);
        // Rates are kept in hundreds and rounded up: 150 becomes 2 in the low field and 100
        // becomes 1 in the next, together 0x102.
        sif.UpdateBandwidth(150, 100);
        sif.InputSet(eImageSensorInterface{1}, 0);
        sif.Crop(96, 1, 4128, 3023);
        sif.BinConfig(true, 2016, 1511);
        // The register takes twice the scale, so 4 and 64 are stored as 8 and 128, or 0x800008.
        sif.ThumbDownScaleSet(4, 64);
        sif.Enable(true, true);
        sif.OutputDMAGet()->Enable(true);
        expect_words(b + 0x8078,
                     {{0, 0x11}, {4, 1}, {0x2C, 0x102}, {0x30, 0x100}, {0x34, 0x0BD01080}});
        expect_words(
            b + 0x10000,
            {{0, 0x10C}, {8, 0x10060}, {0xC, 0x0BCF1020}, {0xF8, 0x05E707E0}, {0x124, 0x800008}});
        constexpr std::uint32_t after_reset = 0x5C4010E0;
        // The roles are swapped here: the channel's place is the base and the banks are the
        // offsets. Bank a must keep its reset value while b gains the enable bit.
        expect_words(0x78708, {{a, after_reset}, {b, after_reset | 1}});
        sif.RegisterBankSelect(REGISTER_BANK_SELECTION_1);
        sif.SifDMAPacked(true);
        expect_words(a + 0x10000, {{0, 0x401}});

        unsigned low, high;
        wrapper.isp_config().set_time_code(0x5'0000'0000);
        // Stamping a frame latches the time for interface 1, so it comes after the time is set and
        // before it is read.
        wrapper.isp_config().stamp_frame(1);
        sif.TimeCodeGet(&low, &high);
        EXPECT_EQ(high, 5u);
    });
}

TEST_F(FrontEndBlocks, TheEarlierRevisionHasItsInterfacesCloserTogether) {
    // Set before the drivers are built, since the revision decides the stride and the offsets
    // within an interface.
    wrapper.isp_config().identification = 0x901d4;
    EXPECT_EQ(stop_of([] {
                  CSensorInterfaceFiske("SIF", nullptr, as_base(0x22B808074), nullptr)
                      .Config(2, 1, FE_PIXEL_FORMAT_RAW12);
                  expect_words(0x22B808074, {{0x2C, 0x200}, {0x30, 0x10002}});
                  // With a stride of 0x74 interface 1 is at 0x8074. No interface starts at 0x8078,
                  // so the constructor stops.
                  CSensorInterfaceFiske("SIF", nullptr, as_base(0x22B808078), nullptr);
              }),
              "0");
}

TEST_F(FrontEndBlocks, ASideBandGoesFromItsInputToAnOutputAndToMemory) {
    run([] {
        CSideBandInDrvFiske in("In", nullptr, 1);
        // The word is made of on (1), valid (4), destination 2 << 3 and stream 0x12 << 5, which
        // gives 0x255. Without a destination the on bit and the destination stay clear, leaving
        // 0x244.
        in.StreamIDSelect(true, 0, 0x12, eSBDataDestination{2});
        in.StreamIDSelect(true, 7, 0x12, SB_DATA_DST_NONE);
        in.Destination(eSBDataDestination{2});
        in.Go();
        in.Enable(true);
        expect_words(0x22B81825C, {{0, 1}, {4, 0x255}, {0x20, 0x244}});

        CSideBandOutDrvFiske out("Out", nullptr, eSBDataDestination{2});
        // Queue 33 is bit 1 of the second chain word.
        out.QChainSet(33);
        // The same 4096 bytes are counted in sixteens by the output (256) and in eights by its DMA
        // channel (512).
        out.StreamSize(4096);
        out.OutputDMAConfig(as_base(0x8000), 4096);
        out.Enable(true);
        expect_words(0x22B818298, {{4, 0}, {8, 2}, {0x30, 256}});
        expect_words(0x22B878870, {{0x10, 0x8000}, {0x14, 512}});
        expect_words(0x22B800000, {{0x2CC, 0x41}, {0x444, 0xFF}, {0x46C, 0x1F}});
        in.Destination(SB_DATA_DST_NONE);
        expect_words(0x22B800000, {{0x2CC, 0}});
    });
}

} // namespace
