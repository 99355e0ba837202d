#include "encoder/target/test/firmware.h"

TEST_F(EncoderFirmware, First) {
    Recording r(system, small());
    ASSERT_TRUE(r.record(5)) << machine.stop_text() << system.log;
    r.expectRight();
}
