// The register DMA's driver against its model.

#include "camera/IspEngine/test/engine_rig.h"
#include "camera/drivers/PIODMA/CPIODMA.h"

#include <numeric>

namespace camera::test {
namespace {

using RegisterDma = EngineRig;

// The callback is a plain function that gets nothing but its context, so its notes have to go to a
// variable outside the test.
std::vector<std::uintptr_t> dma_callbacks;
void note_callback(void* context) {
    dma_callbacks.push_back(reinterpret_cast<std::uintptr_t>(context));
}
unsigned long address_of(const std::uint32_t* words) {
    return reinterpret_cast<unsigned long>(words);
}

TEST_F(RegisterDma, ASlowEngineNeverRunsOutOfSlotsAndKeepsTheOrder) {
    with_engine([&] {
        constexpr unsigned commands = 200, first = 0x10000;
        model.register_dma(0).latency = 2400;
        const RawPicture memory(512, 8);
        auto* const lists = reinterpret_cast<std::uint32_t*>(memory.bytes);
        for (unsigned i = 0; i < commands; ++i) {
            const std::uint32_t value = 1000 + i;
            // Each command is a program of two words, so command i starts at word 2 * i and no two
            // share memory while they wait in the queue.
            CPIODMA::GenPIOOneWrite(lists + 2 * i, 2, &value, 1, QISP_BASE_ADDR(1) + first + 4 * i);
            CPIODMA::pInstance->UpdatePIO(address_of(lists + 2 * i), 2,
                                          reinterpret_cast<void*>(std::uintptr_t{i}), note_callback,
                                          true);
        }
        // Behind the 400 words of the commands come the request's one word and then the answer,
        // which takes 201: the header again and the 200 values.
        std::uint32_t *const request = lists + 2 * commands, *const answer = request + 1;
        *request = PIODMA_PacketHeader_u::of(commands, first, 1, true, false).word;
        CPIODMA::pInstance->ReadbackPIO(address_of(request), 1, address_of(answer), commands + 1,
                                        reinterpret_cast<void*>(commands), note_callback, true,
                                        true);
        // Gives the callbacks that are still due time to arrive. The readback's context is 200, so
        // the notes have to run from 0 to 200 without a gap.
        pellum::port::sleep(5);

        std::vector<std::uintptr_t> in_order(commands + 1);
        std::iota(in_order.begin(), in_order.end(), 0);
        EXPECT_EQ(dma_callbacks, in_order);
        EXPECT_GE(model.register_dma(0).most_queued(), model.register_dma(0).slots - 1);
        EXPECT_EQ(answer[0], *request);
        for (unsigned i = 0; i < commands; ++i)
            ASSERT_EQ(answer[1 + i], 1000 + i);
    });
}

TEST_F(RegisterDma, AWaitingCopyComesBackWhenItsOwnWordsHaveArrived) {
    with_engine([&] {
        model.register_dma(1).latency = 2400;
        const RawPicture memory(512, 8);
        auto* const words = reinterpret_cast<std::uint32_t*>(memory.bytes);
        words[0] = 77;
        // The 77 has to pass through 40 copies to reach word 40, which fails if one of them starts
        // before the previous one has ended. Copies 15 and 39 are waited for, and the second wait
        // is needed because word 40 is read right after the loop.
        for (unsigned i = 0; i < 40; ++i) // each copies what the one before it has brought
            CPIODMA::pInstance2->Memcpy(address_of(words + i), address_of(words + i + 1), 1,
                                        nullptr, nullptr, false, false, i == 15 || i == 39);
        EXPECT_EQ(words[40], 77u);
        EXPECT_EQ(words[41], 0u);
    });
}

} // namespace
} // namespace camera::test
