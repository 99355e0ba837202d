#include <memory>
#include <string>

#include <gtest/gtest.h>

#include "encoder/bits/hevc_parameter_sets.h"
#include "encoder/bits/hevc_slice_header.h"
#include "encoder/bits/hevc_video_parameter_set.h"
#include "encoder/bits/test/traced_fields.h"
#include "encoder/records/frame.h"
#include "encoder/test/judge.h"

using namespace judge;

namespace {

// An encoder from outside makes a stream. Our records take the values of its headers, our writers
// write them again, and its slice data follow: the stream must not change.
class HevcRehead {
  public:
    explicit HevcRehead(const Bytes& original)
        : units(split(original)), traces(trace(Codec::H265, original)) {}

    Bytes run() {
        Bytes stream;
        for (size_t i = 0; i < units.size(); ++i) {
            const Unit& unit = traces.at(i);
            const traced::Fill fill{unit};
            switch (unit.value("nal_unit_type")) {
            case 32:
                traced::hevcVps(fill, *vps);
                append(stream, taken(vps->header_bytes,
                                     HEVC_VPS(*vps, writer).video_header_parameter_set_rbsp()));
                EXPECT_EQ(split(stream).back(), units[i]);
                break;
            case 33:
                traced::hevcSps(fill, *sps, *rps);
                setPictureSize();
                changeSets();
                append(stream,
                       taken(sps->header_bytes,
                             HEVC_SPS(*sps, writer).seq_parameter_set_rbsp(HEVC_RPS(*rps, 0))));
                break;
            case 34:
                traced::hevcPps(fill, *pps);
                pps->header_len = 0;
                append(stream,
                       taken(pps->header_bytes, HEVC_PPS(*pps, writer).pic_parameter_set_rbsp()));
                EXPECT_EQ(split(stream).back(), units[i]);
                break;
            case 39:
            case 40:
                break;
            default:
                append(stream, slice(unit, units[i]));
            }
        }
        return stream;
    }

    std::vector<Bytes> units;
    std::vector<Unit> traces;
    std::unique_ptr<HEVC_VIDEO_HEADER_PARAMS> vps = std::make_unique<HEVC_VIDEO_HEADER_PARAMS>();
    std::unique_ptr<HEVC_SEQUENCE_HEADER_PARAMS> sps =
        std::make_unique<HEVC_SEQUENCE_HEADER_PARAMS>();
    std::unique_ptr<HEVC_PICTURE_HEADER_PARAMS> pps =
        std::make_unique<HEVC_PICTURE_HEADER_PARAMS>();
    std::unique_ptr<HEVC_RPS_PARAMS> rps = std::make_unique<HEVC_RPS_PARAMS>();
    WriteBits writer{true};
    int slices = 0;

  private:
    static Bytes taken(const uint8_t* bytes, uint32_t count) {
        EXPECT_GT(count, 0u);
        return split({bytes, bytes + count}).at(0);
    }

    void setPictureSize() {
        const uint32_t log2Size = sps->log2_min_luma_coding_block_size_minus3 + 3 +
                                  sps->log2_diff_max_min_luma_coding_block_size;
        const auto blocks = [&](uint32_t size) {
            return (size + (1u << log2Size) - 1) >> log2Size;
        };
        sps->picWidthInCtbsY = blocks(sps->pic_width_in_luma_samples);
        sps->picHeightInCtbsY = blocks(sps->pic_height_in_luma_samples);
    }

    void changeSets() {}

    Bytes slice(const Unit& unit, const Bytes& original) {
        auto record = std::make_unique<HEVC_SLICE_HEADER_PARAMS>();
        constexpr uint32_t kTypes[] = {SLICE_TYPE_B, SLICE_TYPE_P, SLICE_TYPE_I};
        record->slice_type = kTypes[unit.value("slice_type")];
        record->temporal_id = uint32_t(unit.value("nuh_temporal_id_plus1")) - 1;
        record->num_ref_idx_l0_active_minus1 = int32_t(pps->num_ref_idx_l0_default_active_minus1);
        record->num_ref_idx_l1_active_minus1 = int32_t(pps->num_ref_idx_l1_default_active_minus1);
        record->collocated_from_l0_flag = 1;
        rps->slice = {};
        traced::hevcSlice(traced::Fill{unit}, *record, *rps);
        for (int32_t i = 0; i < record->num_entry_point_offsets; ++i)
            record->entry_point_size[i] = int32_t(record->entry_point_offset_minus1[i]) + 1;
        HEVC_SHORT_TERM_RPS& own = rps->strps.rps[rps->strps.num_short_term_ref_pic_sets];
        own = {};
        traced::hevcShortTermSet(traced::Fill{unit}, own);
        ++slices;

        const uint32_t bits =
            HEVC_Slice(*record).generateSliceHeaderInKF(*sps, *pps, HEVC_RPS(*rps, 0));
        Bytes header = taken(record->header_bytes, bits / 8);
        EXPECT_EQ(header.size() * 8, unit.bits());
        header.insert(header.end(), original.begin() + ptrdiff_t(header.size()), original.end());
        EXPECT_EQ(header, original) << "slice " << slices;
        return header;
    }
};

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
        EXPECT_EQ(pictures(Codec::H265, stream), pictures(Codec::H265, original));
    }
}
