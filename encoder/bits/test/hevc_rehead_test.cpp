#include "encoder/bits/test/hevc_rehead.h"

#include <cstdlib>
#include <gtest/gtest.h>
#include <map>
#include <string>

using namespace judge;

namespace {

/// A reference set as a decoder has it: distances in picture order count, with whether the current
/// picture refers to them.
using Pictures = std::map<std::int32_t, bool>;

Pictures decoded(const HEVC_SHORT_TERM_RPS& set) {
    Pictures pictures;
    std::int32_t delta = 0;
    for (std::uint32_t i = 0; i < set.num_negative_pics; ++i)
        pictures[delta -= std::int32_t(set.delta_poc_s0_minus1[i]) + 1] =
            set.used_by_curr_pic_s0_flag[i];
    delta = 0;
    for (std::uint32_t i = 0; i < set.num_positive_pics; ++i)
        pictures[delta += std::int32_t(set.delta_poc_s1_minus1[i]) + 1] =
            set.used_by_curr_pic_s1_flag[i];
    return pictures;
}

/// Says a set as the changes to another one, if it can be said so. The other's pictures come in
/// coded order, nearest first, and the picture itself last.
bool predict(HEVC_SHORT_TERM_RPS& set, const Pictures& pictures, const Pictures& from) {
    std::vector<std::int32_t> order;
    for (auto it = from.rbegin(); it != from.rend(); ++it)
        if (it->first < 0) order.push_back(it->first);
    for (const auto& [delta, used] : from)
        if (delta > 0) order.push_back(delta);
    order.push_back(0);
    for (std::int32_t shift = -8; shift <= 8; ++shift) {
        std::size_t found = 0;
        for (std::size_t i = 0; i < order.size(); ++i) {
            const auto picture = pictures.find(order[i] + shift);
            set.use_delta_flag[i] = picture != pictures.end();
            set.used_by_curr_pic_flag[i] = set.use_delta_flag[i] && picture->second;
            found += set.use_delta_flag[i];
        }
        if (shift == 0 || found != pictures.size()) continue;
        set.inter_ref_pic_set_prediction_flag = 1;
        set.delta_rps_sign = shift < 0;
        set.abs_delta_rps_minus1 = std::uint32_t(std::abs(shift)) - 1;
        return true;
    }
    return false;
}

} // namespace

TEST(HevcHeaders, aReheadedStreamIsTheSame) {
    struct Case {
        const char* format;
        const char* options;
    };
    const Case cases[] = {
        {"yuv420p", "ref=4:bframes=3:weightp=1:weightb=1:slices=2:ctu=16:wpp=1:keyint=6"},
        {"yuv420p10",
         "temporal-layers=1:scaling-list=default:deblock=2,-2:amp=1:rect=1:cbqpoffs=3"},
        {"yuv422p", "no-sao=1:tskip=1:no-deblock=1:bframes=0:range=full:colorprim=bt709:overscan=0:"
                    "chromaloc=1"},
        {"yuv444p", "lossless=1:open-gop=1:keyint=5:bframes=2:sar=1"},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.options);
        const Bytes original =
            encode(Codec::H265,
                   std::string("testsrc2=size=136x72:rate=10,fade=in:0:8,format=") + test.format,
                   10, test.options);
        HevcRehead rehead(original);
        const Bytes stream = rehead.run();
        EXPECT_GE(rehead.slices, 10);
        EXPECT_EQ(pictures(Codec::H265, stream), rehead.report.pictures);
    }
}

/// The slices' own reference sets move to the sequence, there partly as changes to one another, and
/// the slices name them. The pictures must stay the same.
TEST(HevcHeaders, referenceSetsMayStandInTheSequence) {
    const Bytes original = encode(Codec::H265, "testsrc2=size=136x72:rate=10", 16,
                                  "bframes=4:b-adapt=0:ref=4:keyint=12");
    HevcRehead stream(original);
    std::vector<HEVC_SHORT_TERM_RPS> sets;
    std::vector<Pictures> meanings;
    const auto own = [&]() -> HEVC_SHORT_TERM_RPS& {
        return stream.rps->strps.rps[stream.rps->strps.num_short_term_ref_pic_sets];
    };
    stream.changeSlice = [&] {
        const Pictures pictures = decoded(own());
        if (std::ranges::find(meanings, pictures) != meanings.end()) return;
        sets.push_back(own());
        meanings.push_back(pictures);
    };
    stream.run();

    std::size_t predicted = 0;
    for (std::size_t i = 1; i < sets.size(); ++i)
        predicted += predict(sets[i], meanings[i], meanings[i - 1]);
    EXPECT_GT(predicted, 2u);

    stream.changeSequence = [&] {
        stream.rps->strps.num_short_term_ref_pic_sets = std::uint32_t(sets.size());
        for (std::size_t i = 0; i < sets.size(); ++i) {
            stream.rps->strps.rps[i] = sets[i];
            stream.rps->strps.rps[i].NumDeltaPocs = std::uint32_t(meanings[i].size());
        }
    };
    int slice = 0;
    stream.changeSlice = [&] {
        const auto found = std::ranges::find(meanings, decoded(own()));
        const std::size_t index = std::size_t(found - meanings.begin());
        // Now and then a slice brings its own set after all, as a change to one of the sequence's.
        HEVC_SHORT_TERM_RPS set{};
        if (++slice % 3 == 0 && predict(set, *found, meanings[1])) {
            set.delta_idx_minus1 = std::uint32_t(sets.size()) - 2;
            own() = set;
            return;
        }
        stream.rps->slice.strps = {1, std::uint32_t(index)};
    };
    EXPECT_EQ(pictures(Codec::H265, stream.run()), stream.report.pictures);
}
