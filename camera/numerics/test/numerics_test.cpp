// What closed_forms.cpp doesn't reach: refusals, and values out of range.

#include "camera/numerics/filter_design.h"
#include "camera/numerics/heapsort.h"
#include "camera/numerics/matrix.h"
#include "camera/numerics/noise_curve.h"
#include "pellum/test/firmware.h"

#include <cmath>
#include <gmock/gmock.h>

namespace {

using testing::Each;
using testing::ElementsAre;
using testing::FieldsAre;

TEST(Numerics, MatricesThatDontFitAreLoggedAndLeftAlone) {
    pellum::test::run([] {
        float in[6] = {1, 2, 3, 4, 5, 6}, out[6] = {};
        // 2 x 3 times 3 x 2 is a valid product, but of size 2 x 2, so what doesn't fit in the
        // first call is the result.
        sMatrix wide{2, 3, in}, tall{3, 2, in}, square{2, 2, in}, result{3, 2, out};
        MatrixMult(&wide, &tall, &result);
        MatrixAdd(&tall, &wide, &result, 1);
        // The row numbers agree here, which lets the check reach the columns. The result is the
        // first operand: an addition carried out anyway would make in[0] 2, which the last
        // expectation would notice.
        MatrixAdd(&wide, &square, &wide, 1);
        EXPECT_EQ(pellum::test::log(), "ERROR: Matrix size not match! 2 x 3, 3 x 2, 3 x 2\n"
                                       "MatrixAdd: ERROR unbalanced row number!\n"
                                       "MatrixAdd: ERROR unbalanced col number!\n");
        MatrixMult(&tall, nullptr, &result);
        EXPECT_THAT(pellum::test::log(), testing::HasSubstr("ERROR: NULL input!"));
        EXPECT_THAT(out, Each(0));
        EXPECT_EQ(in[0], 1);
    });
}

/// Sorts by the first byte, and knows each record by its last.
template <std::size_t size>
void expect_sorted(std::size_t count, bool stable) {
    using Record = std::array<std::uint8_t, size>;
    std::vector<Record> records(count);
    for (std::size_t i = 0; i < count; ++i) {
        // The keys run 0, 2, 4, 1, 3 and repeat after five records.
        records[i].front() = static_cast<std::uint8_t>(i * 37 % 5);
        records[i].back() = static_cast<std::uint8_t>(i);
    }
    std::vector<Record> expected = records;
    const auto key = [](const Record& record) { return record.front(); };
    std::ranges::stable_sort(expected, {}, key);
    EXPECT_EQ(bmHeapsort(records.data(), static_cast<std::int64_t>(count), size,
                         [](const void* a, const void* b) {
                             return *static_cast<const std::uint8_t*>(a) -
                                    *static_cast<const std::uint8_t*>(b);
                         }),
              0);
    EXPECT_TRUE(std::ranges::is_sorted(records, {}, key));
    // Equal keys may come out in any order when many are sorted. Sorting whole records puts them
    // in order of their last byte, as the stable sort left them, so a lost or doubled record still
    // shows. The last bytes are distinct up to 256 records.
    if (!stable) std::ranges::sort(records);
    EXPECT_EQ(records, expected) << count << " records of " << size;
}

TEST(Numerics, HeapsortKeepsEveryRecordAndTheOrderOfAFew) {
    // Up to 5 records the keys all differ. With 6, records 0 and 5 share key 0, so that count is
    // the one that tests the kept order.
    for (std::size_t count = 0; count < 60; ++count) {
        expect_sorted<2>(count, count < 7);
        expect_sorted<12>(count, count < 7);
    }
    int one = 1;
    // A record size of 0 is refused.
    EXPECT_EQ(bmHeapsort(&one, 5, 0, nullptr), -1);
}

TEST(Numerics, NoiseCurveOfGoodAndOfSenselessModels) {
    const auto curve = [](sSensorNoiseModel model, std::uint16_t gain, std::uint8_t shift) {
        const std::uint16_t levels[] = {0, 100};
        std::array<std::uint32_t, 2> out;
        computeNoiseModelCurve(&model, gain, shift, levels, 2, out.data());
        return out;
    };
    const sSensorNoiseModel good{0, 65536, 65536, 524288};
    EXPECT_THAT(curve(good, 256, 8), ElementsAre(2049, 3279));
    // A shift this large ends at the greatest value instead of wrapping.
    EXPECT_THAT(curve(good, 256, 200), Each(UINT32_MAX));
    EXPECT_THAT(curve(good, 0, 8), Each(0));
    // No noise at gain 8, but some at gain 1: the share before the amplifier would be negative.
    EXPECT_THAT(curve({0, 65536, 0, 65536}, 256, 8), ElementsAre(258, 2573));
}

TEST(Numerics, BiquadsFromTransferFunctionsKeepTheirCoefficientsOverAReset) {
    const float numerator[] = {2, 4, 6}, second[] = {2, 1, -1}, first[] = {0, 4, 2};
    const float constant[] = {0, 0, 1};
    sBiquadFilter filter{};
    const sBiquadCoeff& coefficients = filter;
    CopyBiquadCoeffsFromTFNumDen(numerator, first, &filter);
    // The leading 0 makes this first order, (4 z + 6) / (4 z + 2), divided through by 4. Feedback
    // coefficients are kept negated.
    EXPECT_THAT(coefficients, FieldsAre(1, 1.5, 0, -0.5, 0));
    CopyBiquadCoeffsFromTFNumDen(numerator, second, &filter);
    // A denominator without z or z^2 changes nothing: the coefficients are still those of the call
    // before.
    CopyBiquadCoeffsFromTFNumDen(numerator, constant, &filter);
    EXPECT_THAT(coefficients, FieldsAre(1, 2, 3, -0.5, 0.5));
    // The answer to a step: 1, then 1 + 2 - 0.5 * 1 = 2.5, then 6 - 0.5 * 2.5 + 0.5 * 1 = 5.25.
    // The second round repeats it only if the reset clears the memory and keeps the coefficients.
    for (int round = 0; round < 2; ++round, ResetBiquadFilter(&filter))
        for (const float expected : {1.0f, 2.5f, 5.25f})
            EXPECT_EQ(CalculateBiquadFilter(1, &filter), expected);
}

} // namespace
