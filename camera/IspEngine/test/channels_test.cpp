/*
 * Checks which registers the logical DMA manager and its channels write, by comparing the writes
 * as text. Most tests run inside with_manager, which creates a manager within a running engine.
 * They fetch a channel with enabled, fill in its fields and pass it to converted, which appends
 * the channel's writes to the manager's action and prints just those. A channel keeps its settings
 * between fetches, so later steps of a test build on earlier ones.
 */
#include "camera/IspEngine/test/engine_rig.h"
#include "pellum/bundle/CFile.h"

namespace camera::test {
namespace {

struct IspChannels : EngineRig {
    void with_manager(const std::function<void()>& body) {
        with_engine([&] {
            const auto owner = std::make_unique<CISPLogicalDMAManagerFiske>("Manager", nullptr);
            manager = owner.get();
            body();
        });
    }
    CISPLogicalDMAFiske& enabled(unsigned id, bool compressed = false) {
        CISPLogicalDMAFiske& it = *manager->GetDma(id, compressed);
        // Lies above 4 GiB so that the cut shows: the expected texts have 20000080.
        it.addr = 0x1'2000'0080; // the hardware gets 32 bits
        it.Enable(true);
        return it;
    }
    /// Runs of registers as "offset: value value ...", without what the default image has tuned.
    std::string converted(const CISPLogicalDMAFiske& channel) {
        // The action keeps the pairs of earlier conversions, so the old size marks where this
        // channel's begin.
        const std::size_t before = manager->pAction->Pairs().size();
        channel.Convert2HWAction(manager->pAction.get());
        std::ostringstream text;
        std::uint32_t next = 0;
        for (const _sRegActionPair& it : manager->pAction->Pairs().subspan(before)) {
            if (it.offset != next) text << (next == 0 ? "" : " ") << std::hex << it.offset << ":";
            // The XOR leaves the bits that differ from the default image, so a 0 in the text means
            // that the default value was written, not necessarily zero.
            text << " " << (it.value ^ CIspHWRegConfigFiske::Default().Word(it.offset));
            next = it.offset + 4;
        }
        return text.str();
    }

    // Valid only while the body passed to with_manager runs, which owns the object through a local
    // pointer.
    CISPLogicalDMAManagerFiske* manager = nullptr;
};

TEST_F(IspChannels, EachKindHasItsLayout) {
    with_manager([&] {
        const auto picture = [&](unsigned id, bool window) {
            CISPLogicalDMAFiske& it = enabled(id);
            it.width = 0x123, it.height = 0x45, it.stride = 0x280;
            it.offsetX = 6, it.offsetY = 7, it.scale = 8, it.offset = 0x2100;
            it.pixelFormat = DMA_PIXEL_FORMAT_YCC4208_2PLANE, it.packType = 1, it.comp16_10 = true;
            if (window) it.startX = 1, it.startY = 2, it.endX = 3, it.endY = 4;
            return converted(it);
        };
        // The same settings in two layouts: 24 packs y over x and height over width (70006,
        // 450123), while 188 spends a register on each (6 7 123 45).
        EXPECT_EQ(picture(24, false), "78178: 1 0 0 91402 20000080 280 70006 450123 182100");
        EXPECT_EQ(picture(188, false), "784cc: 1 0 0 91402 20000080 280 6 7 123 45 182100");
        EXPECT_EQ(picture(33, true),
                  "78e7c: 1 0 0 0 91402 20000080 280 70006 450123 182100 0 20001 40003");
        // The window differs as well: 33 packs its start and then its end, whereas 189 writes both
        // x before both y, hence 1 3 2 4.
        EXPECT_EQ(picture(189, true),
                  "791e0: 1 0 0 0 91402 20000080 280 6 7 123 45 182100 0 1 3 2 4");
        // This channel counts in words of four bytes, so 4096 bytes become 0x400.
        enabled(31).size = 4096;
        EXPECT_EQ(converted(enabled(31)), "78e44: 1 0 0 0 20000080 400 0");

        // A channel that was not enabled still writes its first register. 182 writes one more
        // elsewhere, and 126 writes nothing even when enabled.
        EXPECT_EQ(converted(*manager->GetDma(20, false)), "780e8: 0");
        EXPECT_EQ(converted(*manager->GetDma(182, false)), "784a8: 0 14568: 8010");
        EXPECT_EQ(converted(enabled(126)), "");

        char text[400];
        CFile script(text, sizeof(text));
        // The size is the sixth register of the run from 78e44, which gives 78e58.
        enabled(31).Dump2(&script, true);
        EXPECT_THAT(text, HasSubstr("mem -32 $ISP_BANK_1_ADDR+0x78e58  0x400 ;\n"));
    });
}

TEST_F(IspChannels, ACompressedPictureHasAHeaderAndAPayload) {
    with_manager([&] {
        const auto block = [&](unsigned id, std::uint16_t width) {
            CISPLogicalDMAFiske& it = enabled(id, true);
            it.width = width, it.height = 3000, it.stride = 100;
            return converted(it);
        };
        // The header has 384,000 bytes and the payload 12,000,000.
        EXPECT_EQ(block(154, 4000), "7c750: 1 0 0 0 2 20000080 0 0 bb80fa0 100000 0 0 0"
                                    " 1 80 2005dc80 20bcf780 2005dc80 0 0 0 0");
        // The addresses are the payload's start, its end and the header's end. The first and last
        // agree here because the payload follows the header directly: 20000080 + 5dc00 = 2005dc80.
        // Unlike 154, this channel has the header's stride behind them.
        EXPECT_THAT(block(20, 4000), EndsWith(" 2005dc80 20bcf780 2005dc80 1 80 0 0 0 0"));
        // The wider picture doubles the header's stride from 0x80 to 0x100, and 3000 x 0x100 =
        // bb800 bytes move its end to 200bb880.
        EXPECT_THAT(block(20, 4097), EndsWith(" 200bb880 1 100 0 0 0 0"));
        enabled(20).DMACompTileModeConfig(2);
        enabled(20).DMACompHdrModeConfig(1, 0, 1);
        // 188 x 0x800 = 5e000 bytes of header.
        EXPECT_THAT(block(20, 4000), EndsWith(" 2005e080 7 800 0 0 0 0")); // 188 rows

        CISPLogicalDMAFiske& given = enabled(154, true);
        given.size = 0x3000;
        // With the payload placed apart from the header, the first and last address differ: addr +
        // 0x1000 and addr + 0x100.
        given.DMACompBfrConfig(0x40, 0x100, given.addr + 0x1000, 0x2000, 5);
        EXPECT_THAT(converted(given), EndsWith(" 1 40 20001080 20003080 20000180 0 0 0 5"));
    });
}

TEST_F(IspChannels, CompanionsBringTheirBlocksAndEachHalfFollowsItsLeader) {
    with_manager([&] {
        const _sCmpnDmaParameterCmpn companion = {0, 1, 94, 3, {1, 2, 3, 4}};
        const _sCmpnDmaParameterComp compression = {0x55, 0};
        enabled(118).DMACmpnConfig(&companion, &compression);
        // 0x55 appears shifted by 8 bits as 5500, and 94 by 6 bits as 1780.
        EXPECT_THAT(converted(enabled(118)), EndsWith(" 5500 7c648: 1 1780 3"));

        Image image;
        CISPRegActionFiske::Contexts contexts = CISPRegActionFiske::firstContexts;
        // Merges the queued companion writes into the image and prints the contexts that follow,
        // one digit for each of the twelve.
        const auto take = [&] {
            manager->pAction->TakeCmpnAction(&image, contexts.data());
            std::string next;
            for (const _sRegActionPair& it : contexts)
                next += std::to_string(it.value);
            return next;
        };
        EXPECT_EQ(take(), "000000000000");
        manager->pAction->AddCmpnAction(0x7C604, 1);
        EXPECT_EQ(take(), "000000111111");
        // 7C648 belongs to the second half but doesn't lead it, so that half stays at 1 while
        // 7C174 moves the first.
        manager->pAction->AddCmpnAction(0x7C648, 1);
        manager->pAction->AddCmpnAction(0x7C174, 1);
        EXPECT_EQ(take(), "111111111111");
        // 7C648 was taken when its half had already moved to context 1 and reads 3 instead of the
        // queued 1. The two leaders were taken while theirs was still 0.
        EXPECT_THAT((std::array{image[0x7C604], image[0x7C648], image[0x7C174]}),
                    ElementsAre(1, 3, 1));
    });
}

TEST_F(IspChannels, ASectionWhoseChannelsWereNeverAskedForStops) {
    EXPECT_THAT(stop_with_engine([&] {
                    CISPLogicalDMAManagerFiske it("Manager", nullptr);
                    it.DisableAllDMAByDestination(eDataDestination{576});
                    it.GetDma(33, false)->Enable(true);
                    EXPECT_EQ(it.GetWholeDMASizeBySection(15), 480u * 640);
                    // Channel 33 is the only one that the test fetches, so section 9 meets an
                    // entry that is still null.
                    it.Convert2HWActionForSection(9);
                }),
                EndsWith("pDmaList[dmaId] !=NULL"));
}

} // namespace
} // namespace camera::test
