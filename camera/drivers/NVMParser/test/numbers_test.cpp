// The encodings, the checksum and the coordinate models, before judges that aren't ours.

#include "camera/drivers/NVMParser/blocks/colour.h"
#include "camera/drivers/NVMParser/blocks/coordinates.h"
#include "camera/drivers/NVMParser/test/rig.h"

#include <random>

namespace camera::test {

// Checks number decoding, checksum and rotation models by piping inputs and results to a Python
// script, whose exit status is the verdict.
TEST_F(Calibration, NumPySciPyAndCrcmodAgreeWithOurNumbers) {
    EXPECT_EQ(nvm::Float24ToFloat32(0x408000), 3.0f);
    FILE* const judge = popen("/usr/bin/python3 " CALIBRATION_JUDGE, "w");
    // All 65536 half-precision patterns go out, in hexadecimal notation so that no digits are lost
    // to decimal rounding.
    for (unsigned half = 0; half <= 0xFFFF; ++half)
        std::fprintf(judge, "half %u %a\n", half, double{nvm::Float16ToFloat32(half)});
    check([&] {
        // The fixed seed makes each run send the same bytes and angles.
        std::mt19937 random(1);
        std::vector<std::uint8_t> bytes = {'1', '2', '3', '4', '5', '6', '7', '8', '9'};
        EXPECT_EQ(nvm::section_crc(std::span(bytes)), 0xBC);
        const CObject owner("Owner", nullptr);
        for (int round = 0; round < 100; ++round) {
            bytes.push_back(random());
            std::fprintf(judge, "crc %u ", nvm::section_crc(std::span(bytes)));
            for (const std::uint8_t byte : bytes)
                std::fprintf(judge, "%02x", byte);

            // Angles run from -60 to 59.99 degrees in steps of 0.01.
            const auto angle = [&] { return random() % 12000 / 100.0 - 60; };
            nvm::Coordinate3D shift = {}, turn = {angle(), angle(), angle()};
            std::fprintf(judge, "\nturn %d %f %f %f", 1 + round % 2, turn.x, turn.y, turn.z);
            CoordinateConvertByModel(owner, 1 + round % 2, shift, turn);
            std::fprintf(judge, " %f %f %f\n", turn.x, turn.y, turn.z);
        }
    });
    // pclose waits for the script to end, so its verdict covers everything sent.
    EXPECT_EQ(pclose(judge), 0);
}

} // namespace camera::test
