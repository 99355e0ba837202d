/*
 * Takes streams from an outside encoder apart, rebuilds their H.264 headers through the records
 * and writers, and joins them with the original slice data. Parameter sets go into records that
 * later slices depend on, so units are handled in stream order. The first test compares header
 * bits, syntax elements and decoded pictures. The second changes the scaling lists of a sequence
 * set and compares pictures, to show that the record ends up with the lists a decoder uses.
 */
#include "encoder/bits/h264_parameter_sets.h"
#include "encoder/bits/h264_slice_header.h"
#include "encoder/bits/test/traced_fields.h"
#include "encoder/test/judge.h"

#include <cstring>
#include <gtest/gtest.h>
#include <memory>
#include <string>

using namespace judge;

namespace {

/// An encoder from outside makes a stream. Our records take the values of its headers, our writers
/// write them again, and its slice data follow: the stream must not change.
class H264Rehead {
  public:
    // Initialization follows the order of declaration, so original has to stay declared ahead of
    // units and report, which are made from it.
    explicit H264Rehead(const Bytes& original_)
        : original(original_), units(split(original)), report(inspect(Codec::H264, original)) {}

    Bytes run() {
        Bytes stream;
        for (std::size_t i = 0; i < units.size(); ++i) {
            // The same index serves the raw units and the traced ones, so both must list the same
            // units in the same order.
            const Unit& traced = report.units.at(i);
            // The low five bits are the unit's type. Types without a case, such as supplemental
            // information, are left out of the result.
            switch (units[i][0] & 31) {
            case 1:
            case 5:
                append(stream, slice(traced, toBits(units[i])));
                break;
            case 7:
                append(stream, sequence(traced));
                break;
            case 8:
                append(stream, picture(traced));
                break;
            }
        }
        return stream;
    }

    H264_SEQUENCE_HEADER_PARAMS sps{};
    H264_PICTURE_HEADER_PARAMS pps{};
    WriteBits writer{true};
    SPS spsWriter{sps, writer};
    PPS ppsWriter{pps, writer};
    Bytes original;
    std::vector<Bytes> units;
    Report report;
    int slices = 0;

  private:
    /// The decoder's way from coded differences to a list.
    static void readScalingLists(const Unit& unit, std::uint8_t (&useDefault)[12],
                                 std::int16_t (&small)[6][16], std::int16_t (&large)[6][64]) {
        // A decoder starts each list from 8 as the value before the first.
        int list = -1, last = 8;
        for (const Element& element : unit.elements) {
            if (element.name.find("scaling_list_present_flag[") != std::string::npos) {
                // Counted for absent lists too, so that the index stays that of the flag.
                ++list;
                last = 8;
            }
            if (!element.name.starts_with("delta_scale[")) continue;
            // The index follows the 12 characters of the prefix.
            const int i = std::stoi(element.name.substr(12));
            // After 8 a difference of 8 gives 16, and -8 gives 0. Adding 256 keeps the sum from
            // being negative.
            const int next = (last + int(element.value) + 256) % 256;
            // A first value of 0 means the default list. No more differences follow in that list,
            // so a later element can't clear the mark.
            useDefault[list] = std::uint8_t(i == 0 && next == 0);
            const std::span<std::int16_t> entries = list < 6
                                                        ? std::span<std::int16_t>(small[list])
                                                        : std::span<std::int16_t>(large[list - 6]);
            // Entries behind a 0 repeat the last one.
            std::ranges::fill(entries.subspan(std::size_t(i)), std::int16_t(next ? next : last));
            last = next ? next : last;
        }
    }

    Bytes sequence(const Unit& unit) {
        traced::h264Sps(traced::Fill{unit}, sps, spsWriter);
        readScalingLists(unit, sps.UseDefaultScalingMatrixFlag, sps.ScalingList4x4,
                         sps.ScalingList8x8);
        const std::uint32_t bytes = spsWriter.seq_parameter_set_rbsp();
        EXPECT_EQ(sps.header_len, bytes * 8);
        return split({sps.header_bytes, sps.header_bytes + bytes}).at(0);
    }

    Bytes picture(const Unit& unit) {
        traced::h264Pps(traced::Fill{unit}, pps, ppsWriter);
        // The picture set's lists live in the writer, those of the sequence set in the record.
        readScalingLists(unit, ppsWriter.UseDefaultScalingMatrixFlag, ppsWriter.ScalingList4x4,
                         ppsWriter.ScalingList8x8);
        const std::uint32_t bytes = ppsWriter.pic_parameter_set_rbsp(spsWriter);
        EXPECT_EQ(pps.header_len, bytes * 8);
        return split({pps.header_bytes, pps.header_bytes + bytes}).at(0);
    }

    Bytes slice(const Unit& unit, const std::string& bits) {
        auto record = std::make_unique<H264_SLICE_HEADER_PARAMS>();
        // A slice without an override uses the picture set's counts. They must be set before Fill,
        // which replaces them where the stream has its own.
        record->num_ref_idx_l0_active_minus1 =
            std::int32_t(pps.num_ref_idx_l0_default_active_minus1);
        record->num_ref_idx_l1_active_minus1 =
            std::int32_t(pps.num_ref_idx_l1_default_active_minus1);
        traced::h264Slice(traced::Fill{unit}, *record);
        record->IdrPicFlag = record->nal_unit_type == 5;
        readOperations(unit, *record);
        ++slices;

        // The generated header starts behind the first macroblock's address, so the unit's header
        // byte and that address are written here. The three bits are the forbidden zero bit and
        // the two of the importance.
        WriteBits start;
        start.putbits(record->nal_ref_idc, 3);
        start.putbits(record->nal_unit_type, 5);
        start.write_ue(record->first_mb_in_slice);
        // Taken before the alignment, so that the padding can be cut off again. An address of 0
        // makes 8 + 1 = 9 bits, padded to 16.
        const std::uint64_t startBits = start.totalBits();
        start.align();
        std::string header =
            toBits({start.bytes().begin(), start.bytes().end()}).substr(0, startBits);

        const std::uint32_t length = Slice(*record).generateSliceHeaderInKF(sps, pps);
        EXPECT_GT(length, 0u);
        // The length is in bits: the last byte is taken whole and its unused bits are cut off.
        header += toBits({record->header_bytes, record->header_bytes + (length + 7) / 8})
                      .substr(0, length);
        EXPECT_EQ(header, bits.substr(0, header.size())) << "slice " << slices;
        // The original's bits go on where the new header ends, which fits only if both headers
        // have the same length.
        return toBytes(header + bits.substr(header.size()));
    }

    static void readOperations(const Unit& unit, H264_SLICE_HEADER_PARAMS& record) {
        H264_REF_PIC_LIST_MODIFICATION* list = nullptr;
        H264_DEC_REF_PIC_MARKING& marking = record.dec_ref_pic_marking;
        std::size_t i = 0, mark = 0;
        for (const auto& [name, position, bits, signedValue] : unit.elements) {
            const std::uint32_t value = std::uint32_t(signedValue);
            if (name.starts_with("ref_pic_list_modification_flag_l")) {
                list = name.ends_with("0") ? &record.ref_pic_list_modification_l0
                                           : &record.ref_pic_list_modification_l1;
                list->ref_pic_list_modification_flag = std::uint8_t(value);
                // Each list counts its operations from 0.
                i = 0;
            }
            if (name == "modification_of_pic_nums_idc")
                list->modification_of_pic_nums_idc[i++] = value;
            // The operation comes before its operand and has already moved the index on, hence i -
            // 1. The marking operations below work alike.
            if (name == "abs_diff_pic_num_minus1") list->abs_diff_pic_num_minus1[i - 1] = value;
            if (name == "memory_management_control_operation")
                marking.memory_management_control_operation[mark++] = value;
            if (name == "difference_of_pic_nums_minus1")
                marking.difference_of_pic_nums_minus1[mark - 1] = value;
        }
    }
};

/// A unit's elements without those that may differ: these writers give parameter sets the lowest
/// importance and no timing, and spell out the ends of scaling lists.
std::vector<std::string> comparable(const Unit& unit) {
    // Keeps the coded bits and not the value, so a field with the right value in a wrong length is
    // noticed too.
    std::vector<std::string> elements;
    for (const Element& element : unit.elements)
        if (element.name != "nal_ref_idc" && element.name.find("timing") == std::string::npos &&
            element.name != "num_units_in_tick" && element.name != "time_scale" &&
            element.name != "fixed_frame_rate_flag" && !element.name.starts_with("rbsp_") &&
            !element.name.starts_with("delta_scale"))
            elements.push_back(element.name + " " + element.bits);
    return elements;
}

} // namespace

TEST(H264Headers, aReheadedStreamIsTheSame) {
    struct Case {
        const char* format;
        const char* options;
    };
    // setsar takes the aspect ratio away, which these writers don't write.
    const Case cases[] = {
        {"yuv420p", "ref=4:bframes=3:b-pyramid=strict:weightp=2:weightb=1:slices=2:keyint=6"},
        {"yuv420p", "profile=baseline:cabac=0:bframes=0:ref=2:deblock=1,-2:8x8dct=0"},
        {"yuv420p", "profile=main:8x8dct=0:interlaced=1:bframes=1:ref=3:no-deblock=1:"
                    "constrained-intra=1:fullrange=on:colorprim=bt709:transfer=bt709:"
                    "colormatrix=bt709:chromaloc=2"},
        {"yuv444p", "bframes=2:chroma-qp-offset=-3:crop-rect=2,2,4,6:cqm4=16,17,18,19,17,18,19,"
                    "20,18,19,20,21,19,20,21,40"},
        {"gray", "bframes=1:8x8dct=1"},
    };
    // The fade changes the brightness over the first eight frames, which gives weighted prediction
    // something to do.
    for (const Case& test : cases) {
        SCOPED_TRACE(test.options);
        const Bytes original = encode(
            Codec::H264,
            std::string("testsrc2=size=96x80:rate=10,fade=in:0:8,setsar=0,format=") + test.format,
            10, test.options);
        H264Rehead rehead(original);
        const Bytes stream = rehead.run();
        // Ten pictures have at least one slice each. This shows that the rebuilding did take
        // place.
        EXPECT_GE(rehead.slices, 10);
        const Report written = inspect(Codec::H264, stream);
        EXPECT_EQ(written.pictures, rehead.report.pictures);

        const std::vector<Unit>& ours = written.units;
        std::vector<Unit> theirs = rehead.report.units;
        // Type 6 is supplemental information, which run leaves out.
        std::erase_if(theirs, [](const Unit& unit) { return unit.value("nal_unit_type") == 6; });
        // The loop indexes both lists, so a difference in size has to end the test here.
        ASSERT_EQ(ours.size(), theirs.size());
        for (std::size_t i = 0; i < ours.size(); ++i)
            EXPECT_EQ(comparable(ours[i]), comparable(theirs[i])) << ours[i].title;
    }
}

/// The decoder knows by itself which lists a stream means that doesn't spell them out: it must look
/// like one that spells out what the writer left in the record.
TEST(H264Headers, theRecordKeepsTheScalingListsThatADecoderTakes) {
    const Bytes original = encode(Codec::H264, "testsrc2=size=96x80:rate=10,format=yuv444p", 4);
    H264Rehead rehead(original);
    // Its result isn't needed: it fills the records from the stream's own parameter sets.
    rehead.run();
    // The writer changes the lists in the record, so each variant starts from this copy.
    const H264_SEQUENCE_HEADER_PARAMS plain = rehead.sps;
    // Writes a changed sequence set, puts the original's other units behind it, and returns the
    // decoded pictures with the record as the writer left it.
    const auto write = [&](auto change) {
        rehead.sps = plain;
        rehead.sps.seq_scaling_matrix_present_flag = 1;
        std::ranges::fill(rehead.sps.seq_scaling_list_present_flag, 1);
        change(rehead.sps);
        const std::uint32_t bytes = rehead.spsWriter.seq_parameter_set_rbsp();
        Bytes stream(rehead.sps.header_bytes, rehead.sps.header_bytes + bytes);
        for (const Bytes& unit : split(original))
            if ((unit[0] & 31) != 7) append(stream, unit);
        return std::pair(pictures(Codec::H264, stream), rehead.sps);
    };

    const auto [marked, afterMarked] = write([](H264_SEQUENCE_HEADER_PARAMS& sps) {
        std::ranges::fill(sps.UseDefaultScalingMatrixFlag, 1);
        // Values that must not survive, since the list is marked as default.
        std::ranges::fill(sps.ScalingList4x4[0], std::int16_t(99));
    });
    const auto [zero, afterZero] = write([](H264_SEQUENCE_HEADER_PARAMS& sps) {
        for (auto& list : sps.ScalingList4x4)
            list[0] = 0;
        for (auto& list : sps.ScalingList8x8)
            list[0] = 0;
    });
    // Lists without a flag fall back on others: 2 takes the 30 of list 1, 5 the 50 of list 4, 9
    // and 11 the 70 of list 7, and 10 the 90 of list 8. Lists 0, 3 and 6 take defaults. The 8x8
    // array starts at list 6, so its index 1 is list 7.
    const auto [absent, afterAbsent] = write([](H264_SEQUENCE_HEADER_PARAMS& sps) {
        std::ranges::fill(sps.seq_scaling_list_present_flag, 0);
        for (const unsigned coded : {1, 4, 7, 8})
            sps.seq_scaling_list_present_flag[coded] = 1;
        std::ranges::fill(sps.ScalingList4x4[1], std::int16_t(30));
        std::ranges::fill(sps.ScalingList4x4[4], std::int16_t(50));
        std::ranges::fill(sps.ScalingList8x8[1], std::int16_t(70));
        std::ranges::fill(sps.ScalingList8x8[2], std::int16_t(90));
    });
    // Sends the lists of a finished record in full, with each flag set, so the decoder has nothing
    // to derive.
    const auto spell = [&](const H264_SEQUENCE_HEADER_PARAMS& from) {
        return write([&](H264_SEQUENCE_HEADER_PARAMS& sps) {
            std::memcpy(sps.ScalingList4x4, from.ScalingList4x4, sizeof(sps.ScalingList4x4));
            std::memcpy(sps.ScalingList8x8, from.ScalingList8x8, sizeof(sps.ScalingList8x8));
        });
    };
    const auto [spelled, afterSpelled] = spell(afterZero);
    EXPECT_EQ(marked, zero);
    EXPECT_EQ(spelled, zero);
    // The lists must have an effect on the pictures, or the equalities above would prove nothing.
    EXPECT_NE(rehead.report.pictures, zero);
    // Shows that the lists were really spelled out: 6 * 16 + 6 * 64 = 480 entries take at least a
    // bit each.
    EXPECT_GT(afterSpelled.header_len, afterZero.header_len + 500);
    // 42 ends the standard's default 4x4 intra list, so the 99 is gone.
    EXPECT_EQ(afterMarked.ScalingList4x4[0][15], 42);
    EXPECT_EQ(spell(afterAbsent).first, absent);
    EXPECT_NE(absent, zero);
}
