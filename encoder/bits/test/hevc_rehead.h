/*
 * Runs an H.265 stream through the encoder's own header writers. The judge splits it into NAL
 * units and traces their syntax elements; for parameter sets and slices the traced values fill a
 * record, a writer turns that into bytes again, and a slice gets its original data back behind the
 * new header. The records live in the object, so a slice is written with the parameter sets that
 * came before it. Two hooks let a test alter the records between filling and writing.
 */
#pragma once

#include "encoder/bits/hevc_parameter_sets.h"
#include "encoder/bits/hevc_slice_header.h"
#include "encoder/bits/hevc_video_parameter_set.h"
#include "encoder/bits/test/traced_fields.h"
#include "encoder/records/frame.h"
#include "encoder/test/judge.h"

#include <functional>
#include <gtest/gtest.h>
#include <memory>
#include <string>

/// An encoder from outside makes a stream. Our records take the values of its headers, our writers
/// write them again, and its slice data follow: the stream must not change.
class HevcRehead {
  public:
    explicit HevcRehead(const judge::Bytes& original)
        : units(judge::split(original)), report(judge::inspect(judge::Codec::H265, original)) {}

    judge::Bytes run() {
        judge::Bytes stream;
        for (std::size_t i = 0; i < units.size(); ++i) {
            // Both lists come from the same bytes and must run in step: report.units[i] describes
            // units[i].
            const judge::Unit& unit = report.units.at(i);
            const traced::Fill fill{unit};
            switch (unit.value("nal_unit_type")) {
            case 32:
                traced::hevcVps(fill, *vps);
                judge::append(stream,
                              taken(vps->header_bytes,
                                    HEVC_VPS(*vps, writer).video_header_parameter_set_rbsp()));
                EXPECT_EQ(judge::split(stream).back(), units[i]);
                break;
            case 33:
                traced::hevcSps(fill, *sps, *rps);
                setPictureSize();
                // The hook runs after the trace has filled the records, or its changes would be
                // overwritten.
                if (changeSequence) changeSequence();
                judge::append(
                    stream,
                    taken(sps->header_bytes,
                          HEVC_SPS(*sps, writer).seq_parameter_set_rbsp(HEVC_RPS(*rps, 0))));
                break;
            case 34:
                traced::hevcPps(fill, *pps);
                pps->header_len = 0;
                judge::append(stream, taken(pps->header_bytes,
                                            HEVC_PPS(*pps, writer).pic_parameter_set_rbsp()));
                EXPECT_EQ(judge::split(stream).back(), units[i]);
                break;
            // Prefix and suffix SEI units are left out of the new stream.
            case 39:
            case 40:
                break;
            default:
                judge::append(stream, slice(unit, units[i]));
            }
        }
        return stream;
    }

    std::vector<judge::Bytes> units;
    judge::Report report;
    std::unique_ptr<HEVC_VIDEO_HEADER_PARAMS> vps = std::make_unique<HEVC_VIDEO_HEADER_PARAMS>();
    std::unique_ptr<HEVC_SEQUENCE_HEADER_PARAMS> sps =
        std::make_unique<HEVC_SEQUENCE_HEADER_PARAMS>();
    std::unique_ptr<HEVC_PICTURE_HEADER_PARAMS> pps =
        std::make_unique<HEVC_PICTURE_HEADER_PARAMS>();
    std::unique_ptr<HEVC_RPS_PARAMS> rps = std::make_unique<HEVC_RPS_PARAMS>();
    WriteBits writer{true};
    // Adds up over repeated calls of run, which does not reset it.
    int slices = 0;

    /// What a test says differently than the original. Slice headers may then have other bits.
    std::function<void()> changeSequence;
    std::function<void()> changeSlice;

  private:
    static judge::Bytes taken(const std::uint8_t* bytes, std::uint32_t count) {
        EXPECT_GT(count, 0u);
        return judge::split({bytes, bytes + count}).at(0);
    }

    // Rounds the size up to whole coding tree blocks: with log2Size 4, 136x72 samples give (136 +
    // 15) >> 4 = 9 by (72 + 15) >> 4 = 5 blocks.
    void setPictureSize() {
        const std::uint32_t log2Size = sps->log2_min_luma_coding_block_size_minus3 + 3 +
                                       sps->log2_diff_max_min_luma_coding_block_size;
        const auto blocks = [&](std::uint32_t size) {
            return (size + (1u << log2Size) - 1) >> log2Size;
        };
        sps->picWidthInCtbsY = blocks(sps->pic_width_in_luma_samples);
        sps->picHeightInCtbsY = blocks(sps->pic_height_in_luma_samples);
    }

    judge::Bytes slice(const judge::Unit& unit, const judge::Bytes& original) {
        auto record = std::make_unique<HEVC_SLICE_HEADER_PARAMS>();
        // The coded slice types 0, 1 and 2 stand for B, P and I.
        constexpr std::uint32_t kTypes[] = {SLICE_TYPE_B, SLICE_TYPE_P, SLICE_TYPE_I};
        record->slice_type = kTypes[unit.value("slice_type")];
        record->temporal_id = std::uint32_t(unit.value("nuh_temporal_id_plus1")) - 1;
        // A slice without an override does not code its reference counts, so the defaults of the
        // picture set go in before the trace may replace them.
        record->num_ref_idx_l0_active_minus1 =
            std::int32_t(pps->num_ref_idx_l0_default_active_minus1);
        record->num_ref_idx_l1_active_minus1 =
            std::int32_t(pps->num_ref_idx_l1_default_active_minus1);
        record->collocated_from_l0_flag = 1;
        // The slices share this part, and filling skips absent elements, so values of the previous
        // slice would survive without the reset.
        rps->slice = {};
        traced::hevcSlice(traced::Fill{unit}, *record, *rps);
        for (std::int32_t i = 0; i < record->num_entry_point_offsets; ++i)
            record->entry_point_size[i] = std::int32_t(record->entry_point_offset_minus1[i]) + 1;
        // A slice's own set stands right behind those of the sequence: with none there, it is
        // rps[0].
        HEVC_SHORT_TERM_RPS& own = rps->strps.rps[rps->strps.num_short_term_ref_pic_sets];
        own = {};
        traced::hevcShortTermSet(traced::Fill{unit}, own);
        if (changeSlice) changeSlice();
        ++slices;

        const std::uint32_t bits =
            HEVC_Slice(*record).generateSliceHeaderInKF(*sps, *pps, HEVC_RPS(*rps, 0));
        judge::Bytes result = taken(record->header_bytes, bits / 8);
        // The original bytes are kept from the end of the traced header on.
        result.insert(result.end(), original.begin() + std::ptrdiff_t(unit.bits() / 8),
                      original.end());
        if (changeSlice) return result;
        EXPECT_EQ(result, original) << "slice " << slices;
        return result;
    }
};
