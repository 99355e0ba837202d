// The coders alone, between headers of the firmware's writers, with ffmpeg as their judge.

#include "chip/devices/encoder/coding/h264_coder.h"
#include "chip/devices/encoder/coding/h264_writer.h"
#include "chip/devices/encoder/coding/hevc_coder.h"
#include "chip/devices/encoder/coding/hevc_writer.h"
#include "chip/devices/encoder/coding/row_coder.h"
#include "encoder/avc/parameter_sets.h"
#include "encoder/bits/h264_slice_header.h"
#include "encoder/bits/hevc_slice_header.h"
#include "encoder/bits/zigzag.h"
#include "encoder/hevc/parameter_sets.h"
#include "encoder/hevc/quantisation_matrices.h"
#include "encoder/test/judge.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <functional>
#include <random>

namespace chip::video {
namespace {

using Rows = std::vector<Row>;
constexpr unsigned columns = 11, lines = 7; // odd: H.265's blocks leave the picture
constexpr SliceKind kinds[] = {SliceKind::i, SliceKind::p, SliceKind::p, SliceKind::b};
constexpr int qps[] = {0, 7, 14, 21, 26, 31, 38, 44, 51};

// Noise of any strength in some of the blocks, so that they have every number of levels and every
// pattern, beside neighbours of every kind.
void disturb(std::mt19937& random, Samples& samples) {
    // `quarters` has a bit for each 8 by 8 block of luma and one, bit 4, for both chroma planes;
    // `blocks` has one for each 4 by 4 block. Noise needs both bits, so whole quarters can stay
    // still beside others that are disturbed in part or throughout.
    const unsigned quarters = random(), blocks = random() % 2 ? ~0u : random();
    const unsigned kind = random() % 4;
    // The strength is a power of two from 1 to 256. At 1 the random noise is always 0, at 256 it
    // runs from -128 to 127. `tint` moves chroma by half the strength or not at all, whether a
    // block is noisy or not.
    const int strength = 1 << random() % 9, tint = random() % 2 * (strength / 2);
    const double wave = random() % 300 / 100.0;
    for (int plane = 0; plane < Samples::planes; ++plane)
        for (int y = 0; y < Samples::side(plane); ++y)
            for (int x = 0; x < Samples::side(plane); ++x) {
                // Luma uses bits 0 to 15 of `blocks`; the chroma planes start at bits 2 and 4, so
                // that their patterns can differ.
                const bool is_noisy = quarters >> (plane ? 4 : y / 8 * 2 + x / 8) & 1 &&
                                      blocks >> (y / 4 * 4 + x / 4 + 2 * plane) & 1;
                const int noise = kind == 0 ? int(strength * std::cos((x + 5 * y) * wave))
                                            : int(random() % strength) - strength / 2;
                std::uint8_t& sample = samples.at(plane, x, y);
                sample = clip_sample(sample + is_noisy * noise + (plane ? tint : 0));
            }
}

// Each macroblock is flat, or like the one in an earlier picture; most are disturbed.
Rows invent(std::mt19937& random, std::span<const Rows> earlier) {
    Rows picture(lines, Row(columns));
    for (unsigned i = 0; i < columns * lines; ++i) {
        Samples& samples = picture[i / columns][i % columns];
        samples.all.fill(random() % 2 ? 128 : static_cast<std::uint8_t>(random()));
        // Three in four are copied from an earlier reconstruction at the same place, so prediction
        // without movement matches exactly wherever disturb() leaves the samples alone.
        if (!earlier.empty() && random() % 4)
            samples = earlier[random() % earlier.size()][i / columns][i % columns];
        if (random() % 5) disturb(random, samples);
    }
    return picture;
}

// Writes plane after plane, each line running across the macroblocks of its row. The decoder's
// output must have this layout, since expect_decoded() compares byte for byte.
void append_planar(Bytes& bytes, const Rows& picture) {
    for (int plane = 0; plane < Samples::planes; ++plane)
        for (const Row& row : picture)
            for (int y = 0; y < Samples::side(plane); ++y)
                for (const Samples& samples : row)
                    std::copy_n(&samples.at(plane, 0, y), Samples::side(plane),
                                std::back_inserter(bytes));
}

// Streams of several sequences, and what they should decode to.
struct Film {
    // Codes the next picture of a sequence. `references` count back from it.
    std::vector<Symbols> code(const MacroblockCoder& coder, std::span<const unsigned> references,
                              const std::function<Symbols::Begins(unsigned)>& begins) {
        const Rows source = invent(random, coded);
        std::vector<Symbols> symbols(columns * lines);
        for (unsigned i = 0; i < symbols.size(); ++i) {
            // A macroblock ends its slice where the next one begins another, so `begins` must give
            // the same answer each time it is asked about an index.
            symbols[i].begins = begins(i);
            symbols[i].ends = i + 1 == symbols.size() || begins(i + 1);
        }
        RowCoder rows(coder, columns);
        Rows picture;
        for (unsigned y = 0; y < lines; ++y) {
            // The coder gets just the row of each reference at the current height. A `back` of 1
            // is the newest picture, since this one joins `coded` only at the end.
            std::vector<Row> others;
            for (const unsigned back : references)
                others.push_back(coded[coded.size() - back][y]);
            picture.push_back(rows.code(source[y], others, {&symbols[y * columns], columns}));
        }
        append_planar(sources, source);
        append_planar(reconstructions, picture);
        // Later pictures refer to the reconstruction and not to the source, as a decoder does;
        // otherwise the two would drift apart.
        coded.push_back(picture);
        return symbols;
    }
    void add(std::span<const std::uint8_t> bytes) {
        stream.insert(stream.end(), bytes.begin(), bytes.end());
    }
    void expect_decoded(const Bytes& decoded) const {
        constexpr std::size_t size = 384 * columns * lines;
        // The sizes must be compared first: mismatch() stops at the end of the shorter range, so a
        // stream that lost its last pictures would pass the check below.
        ASSERT_EQ(decoded.size(), reconstructions.size());
        const auto at = std::ranges::mismatch(decoded, reconstructions).in1 - decoded.begin();
        ASSERT_EQ(std::size_t(at), decoded.size())
            << "picture " << at / size << " at " << at % size;
    }
    // For flat scaling.
    void expect_within_a_step() const {
        // Needs a film with one sequence for each of `qps`, in that order and of equal size.
        const std::size_t size = sources.size() / std::size(qps);
        for (std::size_t i = 0; i < std::size(qps); ++i) {
            double squares = 0;
            for (std::size_t k = i * size; k < (i + 1) * size; ++k)
                squares += std::pow(sources[k] - reconstructions[k], 2);
            // CAVLC's largest level doesn't reach far at the lowest QPs.
            if (qps[i] < 12) continue;
            // The quantiser's step is 2^((QP - 4) / 6), and the root mean square error must stay
            // below half of it: at QP 26 the step is about 12.7 and the bound 6.35.
            EXPECT_LT(std::sqrt(squares / size), std::exp2((qps[i] - 4) / 6.0) / 2) << qps[i];
        }
    }

    std::mt19937 random{1};
    std::vector<Rows> coded{};
    Bytes stream{}, sources{}, reconstructions{};
};

struct H264Case {
    const char* name;
    bool cabac = false, high = false, pcm = false;
    unsigned slice = columns * lines; // macroblocks
};

// Appends one sequence at one QP to the film: parameter sets, then a picture for each of `kinds`.
// The header structures, the coder's settings and the writer's must describe the same stream; a
// value changed in one of them alone gives a mismatch or a stream that can't be decoded.
void code_h264_sequence(Film& film, const H264Case& test, int qp) {
    H264_SEQUENCE_HEADER_PARAMS sps{};
    sps.profile_idc = test.high ? 100 : 77;
    sps.level_idc = 30;
    sps.chroma_format_idc = sps.frame_mbs_only_flag = sps.direct_8x8_inference_flag = 1;
    sps.max_num_ref_frames = 3;
    sps.pic_width_in_mbs_minus1 = columns - 1;
    sps.pic_height_in_map_units_minus1 = lines - 1;
    H264_PICTURE_HEADER_PARAMS pps{};
    pps.entropy_coding_mode_flag = test.cabac;
    pps.deblocking_filter_control_present_flag = sps.bFWCreatesHeader = pps.bFWCreatesHeader = 1;
    pps.transform_8x8_mode_flag = sps.seq_scaling_matrix_present_flag = test.high;

    H264Coder::Settings settings{.qp = qp, .intra = !test.pcm};
    // The offsets are unequal, so that exchanged chroma planes would show.
    if (test.high) settings.chroma_qp_offsets = {-5, 7};
    pps.chroma_qp_index_offset[0] = settings.chroma_qp_offsets[0];
    pps.second_chroma_qp_index_offset[0] = settings.chroma_qp_offsets[1];
    for (unsigned list = 0; list < 6; ++list) {
        sps.seq_scaling_list_present_flag[list] = 1;
        // The parameter set lists the weights in zigzag order, the coder keeps them line by line.
        // In the scaled cases list, x and y count with different factors, so that a swapped list
        // or a transposed matrix would show: list 4 at x = 1, y = 2 has 9 + 4 + 3 + 14 = 30.
        for (unsigned i = 0; const auto [x, y] : zigzag<4>())
            sps.ScalingList4x4[list][i++] = settings.scaling[list / 3][list % 3][4 * y + x] =
                test.high ? 9 + list + 3 * x + 7 * y : 16;
    }
    SessionHeaders headers;
    ASSERT_EQ(prepareH264ParameterSets(sps, pps, headers), MIREL_STATUS_SUCCESS);
    film.add({sps.header_bytes, sps.header_len / 8});
    film.add({pps.header_bytes, pps.header_len / 8});

    // The IDR picture that comes next ends the use of earlier ones as references, so none may be
    // left to invent() or code().
    film.coded.clear();
    for (unsigned n = 0; n < std::size(kinds); ++n) {
        H264_SLICE_HEADER_PARAMS slice{};
        slice.IdrPicFlag = n == 0;
        slice.idr_pic_id = qp;
        slice.slice_type = static_cast<unsigned>(settings.kind = kinds[n]);
        slice.frame_num = n;
        slice.pic_order_cnt_lsb = 2 * n;
        // Each picture may be referred to, the B picture too. Deblocking is off, so that the
        // decoder puts out the bare reconstruction.
        slice.nal_ref_idc = slice.disable_deblocking_filter_idc = 1;
        slice.nal_unit_type = n == 0 ? 5 : 1;
        slice.num_ref_idx_l0_active_minus1 = int(n) - 1;
        slice.slice_qp_delta = qp - 26;
        const unsigned bits = Slice(slice).generateSliceHeaderInKF(sps, pps);

        std::vector<unsigned> back;
        settings.references.clear();
        for (int i = 0; i < int(n); ++i) {
            // Where both lists would be the same, the second begins with its second picture.
            const bool in_second = kinds[n] == SliceKind::b && i == 1;
            settings.references.push_back({.list = in_second, .index = in_second ? 0 : i});
            back.push_back(i + 1);
        }
        // Slices of 10 in rows of 11 begin at macroblocks 0, 10, 20 and 30, so at columns 0, 10, 9
        // and 8.
        const auto symbols = film.code(H264Coder(settings), back, [&](unsigned i) {
            return i % test.slice == 0 ? Symbols::slice : Symbols::nothing;
        });
        const auto writer =
            H264Writer::create({test.cabac, columns, kinds[n], qp, {n, 1}, test.high});
        for (unsigned i = 0; i < symbols.size(); ++i) {
            if (symbols[i].begins) {
                H264SliceHeader header;
                // The generated bits begin behind the NAL header and the macroblock address, so
                // one set serves all slices of the picture. The address is in Exp-Golomb code,
                // appended as one number: macroblock 10 gives 11 in 2 * 4 - 1 = 7 bits, 0001011.
                header.append(0x20 | slice.nal_unit_type, 8);
                header.append(i + 1, 2 * std::bit_width(i + 1) - 1);
                for (unsigned bit = 0; bit < bits; ++bit)
                    header.append(slice.header_bytes[bit / 8] >> (7 - bit % 8), 1);
                writer->begin_slice(header, i % columns);
            }
            writer->write(symbols[i]);
        }
        film.add(writer->take());
    }
}

TEST(H264Coder, DecodesToItsReconstruction) {
    const H264Case cases[] = {
        {.name = "CAVLC"},
        {.name = "CABAC", .cabac = true},
        {.name = "CAVLC, scaled, slices within rows", .high = true, .slice = 10},
        {.name = "CABAC, scaled, slices within rows", .cabac = true, .high = true, .slice = 10},
        {.name = "CAVLC, I_PCM", .pcm = true},
        {.name = "CABAC, I_PCM", .cabac = true, .pcm = true, .slice = 16},
    };
    for (const H264Case& test : cases) {
        SCOPED_TRACE(test.name);
        // The seed is the case's index, so cases added at the end leave the pictures of the others
        // as they are.
        Film film{.random = std::mt19937(&test - cases)};
        for (const int qp : qps)
            code_h264_sequence(film, test, qp);
        film.expect_decoded(judge::samples(judge::Codec::H264, film.stream));
        if (!test.high) film.expect_within_a_step();
    }
}

struct HevcCase {
    const char* name;
    bool tools = false, weighted = false;
    // What begins at the second row of 32 by 32 blocks: nothing, a slice or a dependent segment.
    Symbols::Begins second_row = Symbols::nothing;
};

struct HevcSets {
    HevcSets(const HevcCase& test) {
        vps.vps_base_layer_internal_flag = vps.vps_base_layer_available_flag = 1;
        vps.vps_temporal_id_nesting_flag = sps.sps_temporal_id_nesting_flag = 1;
        vps.PTL.general_profile_idc = vps.PTL.general_profile_compatibility_flag[1] = 1;
        vps.PTL.general_level_idc = 93;
        sps.PTL = vps.PTL;
        vps.vps_max_dec_pic_buffering_minus1[0] = sps.sps_max_dec_pic_buffering_minus1[0] = 3;
        sps.chroma_format_idc = sps.max_transform_hierarchy_depth_inter = 1;
        sps.pic_width_in_luma_samples = 16 * columns;
        sps.pic_height_in_luma_samples = 16 * lines;
        // A coding tree block is 32 by 32, two macroblocks a side, so 11 by 7 macroblocks round up
        // to 6 by 4 blocks.
        sps.picWidthInCtbsY = (columns + 1) / 2;
        sps.picHeightInCtbsY = (lines + 1) / 2;
        sps.log2_diff_max_min_luma_coding_block_size = 2;
        sps.log2_diff_max_min_transform_block_size = 3;
        sps.bFWCreatesHeader = pps.bFWCreatesHeader = 1;
        // With wavefronts each row of blocks is a substream of its own, which is how
        // write_hevc_picture() writes them.
        pps.entropy_coding_sync_enabled_flag = pps.dependent_slice_segments_enabled_flag = 1;
        pps.deblocking_filter_control_present_flag = pps.pps_deblocking_filter_disabled_flag = 1;
        pps.weighted_pred_flag = pps.weighted_bipred_flag = test.weighted;
        // What follows is set for the case with tools alone; the flags given to HevcWriter in
        // code_hevc_sequence() must agree with it.
        if (!test.tools) return;
        sps.sample_adaptive_offset_enabled_flag = sps.pcm_enabled_flag = 1;
        sps.pcm_sample_bit_depth_luma_minus1 = sps.pcm_sample_bit_depth_chroma_minus1 = 7;
        sps.max_transform_hierarchy_depth_intra = sps.scaling_list_enabled_flag = 1;
        pps.cabac_init_present_flag = pps.transform_skip_enabled_flag = 1;
        pps.cu_qp_delta_enabled_flag = pps.diff_cu_qp_delta_depth = 1;
        pps.transquant_bypass_enabled_flag = 1;
        std::ranges::fill(pps.pps_cb_qp_offset, -5);
        std::ranges::fill(pps.pps_cr_qp_offset, 7);
    }

    HEVC_VIDEO_HEADER_PARAMS vps{};
    HEVC_SEQUENCE_HEADER_PARAMS sps{};
    HEVC_PICTURE_HEADER_PARAMS pps{};
    HEVC_RPS_PARAMS rps{};
    HEVC_SLICE_HEADER_PARAMS slice{};
};

// All earlier pictures are references. Returns how far back each of the coder's is.
std::vector<unsigned> refer(HevcSets& sets, HevcCoder::Settings& settings, unsigned n) {
    HEVC_SHORT_TERM_RPS& set = sets.rps.slice.own = {};
    set.num_negative_pics = set.NumNegativePics = set.NumDeltaPocs = n;
    for (unsigned i = 0; i < n; ++i) {
        set.used_by_curr_pic_s0_flag[i] = set.UsedByCurrPicS0[i] = 1;
        // Pictures count by 1 here, not by 2 as in the H.264 sequence: for picture 3 the
        // references are at -1, -2 and -3.
        set.DeltaPocS0[i] = -1 - int(i);
    }
    sets.rps.strps.rps[0] = set;
    sets.slice.num_ref_idx_active_override_flag = 1;
    sets.slice.num_ref_idx_l0_active_minus1 = int(n) - 1;

    std::vector<unsigned> back;
    settings.references.clear();
    for (int i = 0; i < int(n); ++i) {
        settings.references.push_back({.list = 0, .index = i});
        back.push_back(i + 1);
    }
    // With no later pictures H.265 begins both lists with the nearest one and doesn't exchange
    // entries as H.264 does, so the picture 1 back is given twice, once for each list.
    if (kinds[n] == SliceKind::b) {
        settings.references.push_back({.list = 1, .index = 0});
        back.push_back(1);
    }
    if (!sets.pps.weighted_pred_flag) return back;

    settings.weight_shifts = {5, 5, 5};
    MIREL_PRED_WEIGHT_TABLE& table = sets.slice.wp;
    table.luma_log2_weight_denom = table.chroma_log2_weight_denom = 5;
    for (Reference& reference : settings.references) {
        // With a shift of 5 the neutral weight is 32. Luma gets 31, 32 and 33 by index, which the
        // table holds as differences of -1, 0 and 1, and an offset of 2 in list 0 and -3 in list
        // 1, so that the same picture predicts differently from each list. Chroma stays neutral.
        reference.weight = {31 + reference.index, 32, 32};
        reference.offset[0] = 2 - 5 * reference.list;
        const int i = reference.index, delta = reference.weight[0] - 32;
        (reference.list ? table.luma_weight_l1_flag : table.luma_weight_l0_flag)[i] = 1;
        (reference.list ? table.delta_luma_weight_l1 : table.delta_luma_weight_l0)[i] = delta;
        (reference.list ? table.luma_offset_l1 : table.luma_offset_l0)[i] = reference.offset[0];
    }
    return back;
}

void write_hevc_picture(Film& film, HevcSets& sets, HevcWriter& writer,
                        std::span<const Symbols> symbols) {
    HEVC_RPS rps(sets.rps, 0);
    rps.updateNumPocTotalCurr();
    HEVC_SLICE_HEADER_PARAMS& slice = sets.slice;
    Bytes data;
    // Two lines of macroblocks make a row of blocks; the last row has one line, since there are
    // seven.
    for (unsigned y = 0; y < lines; y += 2) {
        const auto row = symbols.subspan(y * columns, std::min(2u, lines - y) * columns);
        if (row.front().begins) {
            slice.first_slice_segment_in_pic_flag = y == 0;
            slice.dependent_slice_segment_flag = row.front().begins == Symbols::segment;
            slice.slice_segment_address = y / 2 * sets.sps.picWidthInCtbsY;
            slice.num_entry_point_offsets = 0;
            slice.offset_len_minus1 = 15;
            data.clear();
        }
        const Bytes substream = writer.write_row(row);
        data.insert(data.end(), substream.begin(), substream.end());
        if (!row.back().ends) {
            // The header stands before the data but holds the sizes of the substreams, so the data
            // waits until the segment ends. The last substream's size isn't listed, as the end of
            // the segment gives it.
            slice.entry_point_size[slice.num_entry_point_offsets++] = substream.size();
            continue;
        }
        const unsigned bits = HEVC_Slice(slice).generateSliceHeaderInKF(sets.sps, sets.pps, rps);
        film.add({slice.header_bytes, bits / 8});
        film.add(data);
    }
}

void code_hevc_sequence(Film& film, const HevcCase& test, int qp) {
    const auto sets = std::make_unique<HevcSets>(test);
    HevcParameterSets written;
    ASSERT_EQ(
        written.prepare(sets->vps, sets->sps, sets->pps, sets->rps, {0, 1}, 1 + test.tools, true),
        MIREL_STATUS_SUCCESS);
    Bytes headers(written.headers().bits() / 8);
    written.headers().copy(headers);
    film.add(headers);

    HevcCoder::Settings settings{.qp = qp};
    if (test.tools) settings.chroma_qp_offsets = {-5, 7};
    for (const unsigned inter : {0, 1}) {
        for (auto& weights : settings.scaling[inter])
            weights.fill(16);
        if (!test.tools) continue;
        std::memcpy(settings.scaling[inter][0].data(), inter ? kInterMatrix8x8 : kIntraMatrix8x8,
                    64);
        std::memcpy(settings.scaling[inter][1].data(), inter ? kInterMatrix4x4 : kIntraMatrix4x4,
                    16);
    }

    film.coded.clear();
    for (unsigned n = 0; n < std::size(kinds); ++n) {
        HEVC_SLICE_HEADER_PARAMS& slice = sets->slice;
        // Type 19 is an IDR picture, type 1 a trailing picture that others may refer to.
        slice.nal_unit_type = n == 0 ? 19 : 1;
        slice.slice_type = static_cast<unsigned>(kinds[n]);
        slice.slice_pic_order_cnt_lsb = n;
        slice.slice_qp_delta = qp - 26;
        slice.slice_deblocking_filter_disabled_flag = 1;
        slice.slice_pic_parameter_set_id = slice.cabac_init_flag = test.tools;
        slice.slice_sao_luma_flag = slice.slice_sao_chroma_flag = test.tools;
        slice.mvd_l1_zero_flag = test.tools;
        const auto back = refer(*sets, settings, n);
        const auto symbols = film.code(HevcCoder(settings), back, [&](unsigned i) {
            return i == 0 ? Symbols::slice : i == 2 * columns ? test.second_row : Symbols::nothing;
        });
        const bool on = test.tools;
        HevcWriter writer(
            {columns, kinds[n], qp, {n, 1}, on, on, on, on, on, on, on, on, on, on, true});
        write_hevc_picture(film, *sets, writer, symbols);
    }
}

TEST(HevcCoder, DecodesToItsReconstruction) {
    const HevcCase cases[] = {
        {.name = "plain"},
        {.name = "weighted, two slices", .weighted = true, .second_row = Symbols::slice},
        {.name = "every tool, a dependent segment", .tools = true, .second_row = Symbols::segment},
    };
    for (const HevcCase& test : cases) {
        SCOPED_TRACE(test.name);
        Film film;
        for (const int qp : qps)
            code_hevc_sequence(film, test, qp);
        // A decoder needs the entry points only to start rows in parallel, so wrong substream
        // sizes could pass the first time and fail the second.
        for (const bool in_wavefronts : {false, true})
            film.expect_decoded(judge::samples(judge::Codec::H265, film.stream, in_wavefronts));
        if (!test.tools) film.expect_within_a_step();
    }
}

} // namespace
} // namespace chip::video
