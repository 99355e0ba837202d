/*
 * Turns the symbols of macroblocks into the arithmetic-coded bytes of H.265 slices. write_row goes
 * through blocks of two by two macroblocks, which tree_block splits down to units of 8 by 8; these
 * pass through coding_unit to prediction_unit and transform_unit, and from there to the residual.
 * Bins that have a context adapt contexts_, so the order of the calls is part of the format. Rows
 * must be written from the top down, because each one leaves in wavefront_ what the next starts
 * from.
 */
#include "chip/devices/encoder/coding/hevc_writer.h"

#include "chip/devices/encoder/coding/hevc_coder.h"

namespace chip::video {

namespace context = hevc_contexts;

HevcWriter::HevcWriter(const Settings& settings) : settings_(settings) {
    start_contexts();
    wavefront_ = contexts_;
}

Bytes HevcWriter::write_row(std::span<const Symbols> macroblocks) {
    // This also stands for whether the blocks above may be used as neighbours, as those of another
    // slice may not.
    const bool has_above = macroblocks.front().begins != Symbols::slice;
    const unsigned blocks = (settings_.width + 1) / 2;
    contexts_ = wavefront_;
    // In a picture one block wide there is no second block to take the contexts from, so each row
    // starts afresh.
    if (!has_above || blocks == 1) start_contexts();
    for (unsigned block = 0; block < blocks; ++block) {
        tree_block(macroblocks, 2 * block, has_above);
        if (block == 1) wavefront_ = contexts_;
        // This bin says after a block that the segment goes on. It is left out after a segment's
        // last block, where the closing true bin takes its place.
        if (block + 1 < blocks || !macroblocks.back().ends) coder_.terminate(false);
    }
    coder_.terminate(true); // the end of the segment, or else of the substream
    return out_.take();
}

void HevcWriter::start_contexts() {
    // 0 for I, 1 for P and 2 for B; cabac_init swaps the last two.
    const int kind = settings_.kind == SliceKind::i
                         ? 0
                         : 1 + ((settings_.kind == SliceKind::b) != settings_.cabac_init);
    for (unsigned i = 0; i < context::count; ++i) {
        // The high four bits give the slope over QP, the low four the offset: 154 is 9 and 10,
        // hence slope 0 and offset 64, the same at all QPs.
        const int start = context::starts[kind][i];
        contexts_[i] =
            ArithmeticCoder::initial(start / 16 * 5 - 45, start % 16 * 8 - 16, settings_.qp);
    }
}

void HevcWriter::tree_block(std::span<const Symbols> macroblocks, unsigned x, bool has_above) {
    if (settings_.sao_luma || settings_.sao_chroma) {
        // Merging with the left and the upper block is refused first, since a type is only read
        // when neither is merged.
        if (x > 0) put(context::sao_merge, false);
        if (has_above) put(context::sao_merge, false);
        if (settings_.sao_luma) put(context::sao_type, false);
        if (settings_.sao_chroma) put(context::sao_type, false);
    }

    // Every neighbour is split further. A block that leaves the picture is split without a word.
    const unsigned width = settings_.width, lines = macroblocks.size() / width;
    if (x + 2 <= width && lines == 2) put(context::split_block + (x > 0) + has_above, true);
    for (unsigned quarter = 0; quarter < 4; ++quarter) {
        const unsigned column = x + quarter % 2, line = quarter / 2;
        if (column >= width || line >= lines) continue;
        put(context::split_block + (column > 0) + (has_above || line > 0), true);
        for (int unit = 0; unit < 4; ++unit) {
            // With a qp_delta_depth of 1, unit 0 of each macroblock starts a new debt, and units 1
            // to 3 share it.
            const unsigned depth = unit > 0 ? 2 : quarter > 0; // of the largest block that begins
            if (depth <= settings_.qp_delta_depth) owes_qp_delta_ = settings_.qp_delta;
            coding_unit(macroblocks[line * width + column], unit);
        }
    }
}

void HevcWriter::coding_unit(const Symbols& symbols, int unit) {
    const Prediction& prediction = symbols.units[unit];
    if (settings_.transquant_bypass) put(context::transquant_bypass, false);
    if (settings_.kind != SliceKind::i) {
        // As no unit is skipped, no neighbour is either, and the first skip context fits
        // everywhere.
        put(context::skip, false);
        put(context::prediction_mode, prediction.is_intra());
    }
    put(context::partition, true);
    if (prediction.is_intra()) {
        if (settings_.pcm) coder_.terminate(false);
        // Among neighbours that are all DC, DC is the second of the probable modes.
        put(context::probable_intra_mode, true);
        coder_.bypass(0b10, 2);
        put(context::chroma_mode, false);
    } else {
        prediction_unit(prediction);
    }
    transform_unit(symbols, unit);
}

void HevcWriter::prediction_unit(const Prediction& prediction) {
    const bool both = prediction.uses(0) && prediction.uses(1);
    put(context::merge, false);
    if (settings_.kind == SliceKind::b) {
        put(context::two_lists, both);
        if (!both) put(context::second_list, prediction.uses(1));
    }
    for (const int list : {0, 1}) {
        if (!prediction.uses(list)) continue;
        const unsigned index = prediction.index(list);
        // Ones up to the index, then a zero unless the index is the highest possible. Of three
        // references, index 1 gives 1, 0 and index 2 gives 1, 1; a single reference takes no bins.
        for (unsigned bin = 0; bin <= index && bin + 1 < settings_.references[list]; ++bin) {
            if (bin < 2) put(context::reference_index + bin, bin < index);
            if (bin >= 2) coder_.bypass(bin < index);
        }
        if (!(list == 1 && both && settings_.mvd_l1_zero)) {
            // One flag for x and one for y: the vector is the predicted one, unchanged.
            put(context::vector_difference, false);
            put(context::vector_difference, false);
        }
        put(context::vector_predictor, false);
    }
}

void HevcWriter::transform_unit(const Symbols& symbols, int unit) {
    const auto levels = [&](int plane) {
        return std::span(&symbols.levels[HevcCoder::first_level(unit, plane)],
                         HevcCoder::level_count(plane));
    };
    const bool intra = symbols.units[unit].is_intra();
    const bool coded[] = {any(levels(0)), any(levels(1)), any(levels(2))};
    const bool has_chroma = coded[1] || coded[2], has_any = coded[0] || has_chroma;
    if (!intra) put(context::has_residual, has_any);
    if (!intra && !has_any) return;

    if (intra ? settings_.intra_transform_splits : settings_.inter_transform_splits)
        put(context::split_transform, false);
    put(context::chroma_coded, coded[1]);
    put(context::chroma_coded, coded[2]);
    // An inter unit without chroma levels must have luma ones, as has_residual was true, so the
    // flag is implied.
    if (intra || has_chroma) put(context::luma_coded, coded[0]);
    // Only a unit with levels can carry the delta, so the debt passes over empty ones.
    if (has_any && owes_qp_delta_) {
        put(context::qp_delta, false);
        owes_qp_delta_ = false;
    }

    const std::uint32_t before = out_.bits();
    for (int plane = 0; plane < Samples::planes; ++plane) {
        if (!coded[plane]) continue;
        if (plane > 0 && settings_.transform_skip) put(context::transform_skip, false);
        residual(levels(plane), plane == 0);
    }
    residual_bits_ += out_.bits() - before;
}

} // namespace chip::video
