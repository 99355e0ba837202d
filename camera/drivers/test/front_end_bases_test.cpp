/*
 * Checks the edges of two front-end drivers: how CConfigDrv hands out, refuses and takes back
 * interrupt ids, and what CDMADrv answers for pixel formats with and without a definition.
 */
#include "camera/drivers/FE/CConfigDrv.h"
#include "camera/drivers/FE/CDMADrv.h"
#include "camera/system/test/board.h"

namespace camera::test {
namespace {

TEST_F(PoweredBoard, AnInterruptSourceHasSixteenIdsAndReusesThem) {
    run([] {
        CConfigDrv& driver = *CConfigDrv::Instance(nullptr);
        const auto add = [&] {
            return driver.InterruptRegister(
                eQispInterruptSource{1}, [](void*, unsigned, eQispInterruptSource) { return 0; },
                nullptr);
        };
        // Ids run from 0x110 down to 0x101, sixteen in all; a seventeenth request gets 0.
        for (int id = 0x110; id > 0x100; --id)
            EXPECT_EQ(add(), id);
        EXPECT_EQ(add(), 0);
        // Freeing 0x107 twice must not hand it out twice, and 0x100 was never given out, so just
        // two ids come free.
        for (const int id : {0x110, 0x107, 0x107, 0x100})
            driver.InterruptUnregister(id);
        for (const int id : {0x107, 0x110, 0})
            EXPECT_EQ(add(), id);
    });
}

TEST(DmaFormats, GapsAreUnknown) {
    EXPECT_STREQ(CDMADrv::GetDMAPixelFormatString(eDMAPixelFormat{5}), "UNKNOWN");
    EXPECT_EQ(CDMADrv::GetBitsPerPixel(eDMAPixelFormat{5}), 0u);
    EXPECT_STREQ(CDMADrv::GetDMAPixelFormatString(eDMAPixelFormat{40}), "Stats_AFCamYF1");
    EXPECT_EQ(CDMADrv::GetBitsPerPixel(eDMAPixelFormat{21}), 24u);
}

} // namespace
} // namespace camera::test
