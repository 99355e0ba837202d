/*
 * Feeds records of random words to the writers of H.264 and H.265 headers and checks that the
 * lengths they report stay within the limits of the records' byte areas. Noise keeps one record
 * and alters some of its words per round, so a round builds on the state the last one left; Tally
 * makes sure that both outcomes came up often. The seeds are fixed, so the same noise comes again
 * in the next run.
 */
#include "encoder/avc/parameter_sets.h"
#include "encoder/bits/h264_slice_header.h"
#include "encoder/bits/hevc_slice_header.h"
#include "encoder/hevc/parameter_sets.h"

#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <random>

namespace {

/// A record of noise whose words change a few at a time. Most new words are small, so that counts
/// and flags lead everywhere.
template <typename Record>
class Noise {
  public:
    // Positions are drawn with repeats, so some words may keep the value make_unique gave them.
    explicit Noise(std::uint32_t seed) : random_(seed) { change(sizeof(Record) / 4); }

    void change(std::size_t words = 24) {
        for (std::size_t i = 0; i < words; ++i) {
            // On average, of eight words one is any 32-bit value, one is below 300 and six are 0,
            // 1 or 2.
            const std::uint32_t kind = random_() % 8;
            const std::uint32_t word = kind == 0   ? random_()
                                       : kind == 1 ? random_() % 300
                                                   : random_() % 3;
            // The position is a multiple of 4 within the record, so the copy cannot run past its
            // end.
            std::memcpy(bytes() + random_() % (sizeof(Record) / 4) * 4, &word, 4);
        }
    }

    Record& operator*() { return *record_; }
    Record* operator->() { return record_.get(); }

  private:
    char* bytes() { return reinterpret_cast<char*>(record_.get()); }

    std::unique_ptr<Record> record_ = std::make_unique<Record>();
    std::minstd_rand random_;
};

/// The areas are in the middle of their records, where the sanitizers don't watch: what follows
/// them is.
struct Tally {
    int written = 0, refused = 0;

    void count(bool ok) { ++(ok ? written : refused); }
    // A writer that refuses nearly everything, or nearly nothing, would prove little, so either
    // fails here.
    void expectBoth() const {
        EXPECT_GT(written, 1000);
        EXPECT_GT(refused, 1000);
    }
};

} // namespace

TEST(RandomRecords, ofH264AreRefusedOrFitTheirAreas) {
    Noise<H264_SEQUENCE_HEADER_PARAMS> sps(1);
    Noise<H264_PICTURE_HEADER_PARAMS> pps(2);
    Noise<H264_SLICE_HEADER_PARAMS> slice(3);
    Tally sets, slices;
    for (int i = 0; i < 300'000; ++i) {
        sps.change();
        pps.change();
        slice.change();
        SessionHeaders headers;
        const bool ok = prepareH264ParameterSets(*sps, *pps, headers) == MIREL_STATUS_SUCCESS;
        sets.count(ok);
        if (ok) {
            ASSERT_LE(sps->header_len, sizeof(sps->header_bytes) * 8 + 7);
            ASSERT_LE(pps->header_len, sizeof(pps->header_bytes) * 8 + 7);
        }
        // Slices are written even after refused parameter sets, so this writer meets raw noise; 0
        // bits counts as a refusal.
        const std::uint32_t bits = Slice(*slice).generateSliceHeaderInKF(*sps, *pps);
        ASSERT_LE(bits, sizeof(slice->header_bytes) * 8);
        slices.count(bits != 0);
    }
    sets.expectBoth();
    slices.expectBoth();
}

TEST(RandomRecords, ofH265AreRefusedOrFitTheirAreas) {
    Noise<HEVC_VIDEO_HEADER_PARAMS> vps(1);
    Noise<HEVC_SEQUENCE_HEADER_PARAMS> sps(2);
    Noise<HEVC_PICTURE_HEADER_PARAMS> pps(3);
    Noise<HEVC_SLICE_HEADER_PARAMS> slice(4);
    Noise<HEVC_RPS_PARAMS> rps(5);
    Tally sets, slices;
    auto parameterSets = std::make_unique<HevcParameterSets>();
    const std::uint32_t ids[HevcParameterSets::kMaxPps] = {0, 1, 2, 3, 4, 5, 6, 7, 8};
    for (int i = 0; i < 100'000; ++i) {
        vps.change();
        sps.change();
        pps.change();
        slice.change();
        rps.change();
        // The last two arguments cycle through 1 to 3 and through false and true: i = 5 passes 3
        // and true.
        const bool ok =
            parameterSets->prepare(*vps, *sps, *pps, *rps, ids, std::uint32_t(i) % 3 + 1,
                                   i % 2 != 0) == MIREL_STATUS_SUCCESS;
        sets.count(ok);
        // The index runs from 0 to 65 and starts over at round 66.
        HEVC_RPS sliceSets(*rps, std::uint32_t(i) % 66);
        sliceSets.updateNumPocTotalCurr();
        const std::uint32_t bits =
            HEVC_Slice(*slice).generateSliceHeaderInKF(*sps, *pps, sliceSets);
        ASSERT_LE(bits, sizeof(slice->header_bytes) * 8);
        slices.count(bits != 0);
    }
    sets.expectBoth();
    slices.expectBoth();
}
