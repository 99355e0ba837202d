// The register DMA's packets, and its driver against the model.

#include "camera/drivers/PIODMA/CPIODMA.h"
#include "camera/system/test/board.h"

#include <numeric>

namespace camera::test {
namespace {

TEST(Packets, HeadersHaveTheirFields) {
    PIODMA_PacketHeader_u header;
    // A count is stored less one: 4096 registers give 0xFFF from bit 18 on in the second header,
    // and one register gives 0 in the first. The two flags take bits 0 and 1.
    CPIODMA::GeneratebackPIO(CPIODMA::PIODMA_BASE_QISP, 1, 0x100004, true, false, header);
    EXPECT_EQ(header.word, 0x40000005u);
    CPIODMA::GeneratebackPIO(CPIODMA::PIODMA_BASE_QISP, 4096, 0, false, true, header);
    CPIODMA::PacketPIOUpdateBank(1, header);
    EXPECT_EQ(header.word, 0x7FFC0002u);

    PIODMA_Generic_PacketHeader_u generic;
    // The long address is split: its low byte 0x12 opens the first word and the rest, 0x9ABCDEF,
    // goes into the second, whose top digit is the 8 that ends 0x145678.
    CPIODMA::GeneratebackGenericPIO(&generic, true, false, false, true, 0x9ABCDEF12, 0x145678, 64);
    EXPECT_THAT(generic.words, testing::ElementsAre(0x12324007, 0x89ABCDEF, 0x4567, 64));
    EXPECT_EQ(piodma::table_write_size(4097, 3), 3u * (4097 + 2 + 2) * 4);
}

TEST(Packets, ALongRunGoesOnWhereItsFirstPacketEnds) {
    std::vector<unsigned> values(5000), list(5002);
    std::iota(values.begin(), values.end(), 0);
    // 5000 values need two packets, of 4096 and 904, and so two headers: 5002 words. The second
    // header stands at index 4097, behind the first one and its 4096 values.
    EXPECT_EQ(CPIODMA::GenPIOOneWrite(list.data(), 5002, values.data(), 5000, 0x22B901000), 5002u);
    const PIODMA_PacketHeader_u second{list[4097]};
    EXPECT_EQ(second.count(), 904u);
    EXPECT_EQ(second.offset(), 0x1000u + 4 * 4096);
    EXPECT_EQ(second.bank(), 1u);
    EXPECT_EQ(list[4098], 4096u);
}

struct RegisterDma : PoweredBoard {
    // Runs the body against a short and slow queue, so that commands pile up. The body gets the
    // driver through pInstance2, which the construction has to have set. The result is the text of
    // a failed check, or empty.
    std::string stop_with_dma(const std::function<void(CPIODMA&)>& body) {
        engine.slots = 6;
        engine.latency = 2400;
        return stop_of([&] {
            CPIODMA dma("myPIODMA2", nullptr, reinterpret_cast<void*>(ISP_PIODMA_BASE_ADDR_2));
            body(*CPIODMA::pInstance2);
        });
    }
    // The engine's address of the word that the test itself reaches as words[word].
    unsigned long at(std::size_t word) const { return memory.address + 4 * word; }

    chip::isp::RegisterDma& engine = board.isp().register_dma(1);
    chip::SharedMemory memory = machine.lend(0x4000);
    std::uint32_t* const words = reinterpret_cast<std::uint32_t*>(memory.data);
};

TEST_F(RegisterDma, ASlowEngineNeverRunsOutOfSlotsAndReportsInOrder) {
    // Layout in words: command lists from 0, collected headers from 1000, what is read back from
    // 2000, and its copy from 3000 to 3399, within the 4096 that are lent.
    constexpr unsigned commands = 200, first_register = 0x103000, headers = 1000, back = 2000;
    // Static, as a callback that is a plain function pointer can capture nothing.
    static std::vector<std::uintptr_t> order;
    const auto done = [](void* number) {
        order.push_back(reinterpret_cast<std::uintptr_t>(number));
    };
    const std::string stop = stop_with_dma([&](CPIODMA& dma) {
        for (unsigned n = 0; n < commands; ++n) {
            const unsigned value = 7 * n + 1;
            dma.GenPIOOneWrite(&words[2 * n], 2, &value, 1,
                               piodma::isp_block + first_register + 4 * n);
            // The readback takes the headers in a row, without values between them, and puts each
            // value behind its header again, so the result can be compared with the lists.
            words[headers + n] = words[2 * n];
            dma.UpdatePIO(at(2 * n), 2, reinterpret_cast<void*>(n), n % 5 != 0 ? +done : nullptr,
                          true);
        }
        dma.ReadbackPIO(at(headers), commands, at(back), 2 * commands, nullptr, nullptr, true,
                        true);
        dma.Memcpy(at(back), at(3000), 2 * commands, nullptr, nullptr, true, true, true);
        EXPECT_TRUE(std::equal(words, words + 2 * commands, words + 3000));
    });
    EXPECT_EQ(stop, "") << log;
    EXPECT_EQ(order.size(), commands / 5 * 4);
    EXPECT_TRUE(std::ranges::is_sorted(order));
    // The queue was full at some time, so the wait for a free slot was really exercised.
    EXPECT_EQ(engine.most_queued(), engine.slots);
}

TEST_F(RegisterDma, AWaitingCopyIsDoneWhateverWasAnnouncedBeforeIt) {
    const std::string stop = stop_with_dma([&](CPIODMA& dma) {
        // Up to eight copies go ahead, more than the six slots. With the nine waiting ones that
        // makes 36 + 9 = 45 commands; the oversized one at the end is stopped by the check and
        // doesn't count.
        for (std::uint32_t before = 0; before < 9; ++before) {
            for (std::uint32_t n = 0; n < before; ++n)
                dma.Memcpy(at(0), at(1), 1, nullptr, nullptr, false, false, false);
            // A new value each time, so that the word left by the previous turn can't pass.
            words[2] = before + 1;
            dma.Memcpy(at(2), at(3), 1, nullptr, nullptr, true, true, true);
            EXPECT_EQ(words[3], before + 1);
        }
        dma.Memcpy(at(0), at(1), 1 << 20, nullptr, nullptr, false, false, false);
    });
    EXPECT_EQ(stop, "PIODMA_CMD_SIZE_MAX_VALUE >= size");
    EXPECT_EQ(engine.commands(), 45u);
}

} // namespace
} // namespace camera::test
