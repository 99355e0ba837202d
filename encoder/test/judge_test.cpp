#include "encoder/test/judge.h"

#include <gtest/gtest.h>

using namespace judge;

/// The tool's own check: a stream taken apart and put together is the same, a damaged one is
/// noticed.
TEST(Judge, readsStreamsAndNoticesDamage) {
    for (const Codec codec : {Codec::H264, Codec::H265}) {
        const Bytes original = encode(codec, "testsrc2=size=64x64:rate=10", 4, "keyint=2");
        const std::vector<Bytes> units = split(original);
        Bytes joined;
        for (const Bytes& unit : units)
            append(joined, unit);

        const Report report = inspect(codec, joined), expected = inspect(codec, original);
        EXPECT_EQ(report.pictures.size(), 4u);
        EXPECT_EQ(report.pictures, expected.pictures);
        EXPECT_EQ(report.units.back().elements, expected.units.back().elements);

        // Without the first key picture the others have no reference.
        Bytes damaged;
        for (const Bytes& unit : units)
            if (const bool key = codec == Codec::H264 ? (unit[0] & 31) == 5 : unit[0] >> 1 >= 16;
                !key || unit.size() < 100)
                append(damaged, unit);
        EXPECT_THROW(pictures(codec, damaged), Complaint);
    }
}
