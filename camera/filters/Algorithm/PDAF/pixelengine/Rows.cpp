/*
 * Finds each row of cells in the engine's planes, for one or two inputs that lie side by side. The
 * constructor checks the geometry and keeps, for each input with cells, where its part of the
 * region begins; row() adds the offset of a row, which afe_row() gets from the layout's storage
 * order, and works out the phase of its first record. A Rows object refers to the context's
 * geometry, so the context has to outlive it.
 */
#include "camera/filters/Algorithm/PDAF/pixelengine/Rows.h"

#include "pellum/check.h"

namespace PDAF::PixelEngine {
namespace {

/// Horizontal and vertical rows alternate in the plane, but the collector is some rows late with
/// the vertical ones: the plane begins with horizontal rows only, and ends with vertical ones.
std::uint32_t interleaved(std::uint32_t type, std::uint32_t row) {
    // With 3 rows ahead, rows 0 to 5 lie at 0, 1, 2, 3, 5 and 7; with 2 ahead, at 0, 1, 2, 4, 6
    // and 8. The vertical rows fill the gaps.
    const std::uint32_t ahead = type == PAIRS_CROSS ? 2 : 3;
    return row < ahead ? row : 2 * row - ahead;
}

void check(const Geometry& geometry, const Geometry::AFE& afeGeom, const std::uint8_t* fpc,
           const std::uint8_t* afe, bool needsFpc) {
    struct {
        std::uint32_t cellCountY;
    } inputs[] = {{afeGeom.cellEndY - afeGeom.cellStartY}};
    PELLUM_CHECK_TEXT(ASSERT, "inputs[k].cellCountY == (signed)geometry.roi.cellCountY",
                      inputs[0].cellCountY == geometry.roi.cellCountY);
    switch (geometry.type) {
    case PAIRS_TURN:
        PELLUM_CHECK(ASSERT, afeGeom.initH == 0 || afeGeom.initH == 1);
        PELLUM_CHECK(ASSERT, afeGeom.initV == -1);
        break;
    case PAIRS_TOUCH:
        PELLUM_CHECK(ASSERT, afeGeom.initH == 0);
        PELLUM_CHECK(ASSERT, afeGeom.initV == -1);
        break;
    case PAIRS_CROSS:
    case PAIRS_CROSS_LOW:
        PELLUM_CHECK(ASSERT, afeGeom.initH == 0 || afeGeom.initH == 1);
        PELLUM_CHECK(ASSERT, afeGeom.initV == 2 || afeGeom.initV == 3);
        PELLUM_CHECK(ASSERT, afeGeom.cellCountY >= 4);
        PELLUM_CHECK(ASSERT, afeGeom.cellStartY < afeGeom.cellCountY);
        break;
    default:
        PELLUM_CHECK_TEXT(ASSERT, "false", false);
    }
    PELLUM_CHECK(ASSERT, afe != nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "input.afeStride > 0", afeGeom.cellCountX > 0);
    if (!needsFpc) return;
    PELLUM_CHECK(ASSERT, fpc != nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "input.fpcStrides[0] > 0", afeGeom.fpcStrides[0] > 0);
    PELLUM_CHECK_TEXT(ASSERT, "input.fpcStrides[1] > 0", afeGeom.fpcStrides[1] > 0);
}

} // namespace

Rows::Rows(const Context& context, const std::uint8_t* const (&fpc)[2],
           const std::uint8_t* const (&afe)[2])
    : geometry_(context.geometry), type_(context.geometry.type),
      recordSize_(context.inputMode <= FPC_AFE_DUAL ? 6 : 8),
      rowsPerCell(type_ == PAIRS_TOUCH ? 1 : 2), recordsPerCell(type_ == PAIRS_TOUCH ? 2 : 1) {
    PELLUM_CHECK_TEXT(ASSERT, "false", context.inputMode <= AFE_DUAL);
    std::uint32_t cellCountX = 0;
    for (int k = 0; k < 2; ++k) {
        const Geometry::AFE& input = geometry_.afe[k];
        if (!input.exists()) continue;
        check(geometry_, input, fpc[k], afe[k], has_fpc());
        const std::uint32_t cellBytes = static_cast<std::uint32_t>(recordsPerCell) * recordSize_;
        inputs_[k] = {afe[k] + input.cellStartX * cellBytes,
                      has_fpc() ? fpc[k] + input.fpcOffset : nullptr,
                      static_cast<int>(input.cellEndX - input.cellStartX) * recordsPerCell,
                      input.cellCountX * cellBytes};
        cellCountX += input.cellEndX - input.cellStartX;
    }
    // Together the inputs have to span the region exactly, as the records of the second are
    // counted on from those of the first.
    PELLUM_CHECK_TEXT(ASSERT,
                      "(cellCountXH == 0) || (cellCountXH == (signed)geometry.roi.cellCountX)",
                      cellCountX == 0 || cellCountX == geometry_.roi.cellCountX);
}

std::uint32_t Rows::afe_row(const Geometry::AFE& input, int row) const {
    const auto r = static_cast<std::uint32_t>(row);
    const std::uint32_t y = input.cellStartY + (rowsPerCell == 1 ? r : r / 2);
    switch (type_) {
    case PAIRS_TURN:
        return 2 * input.cellStartY + r;
    case PAIRS_TOUCH:
        return y;
    default:
        // Vertical rows mirror the horizontal ones from the end of the plane. For PAIRS_CROSS and
        // a plane 8 cells high, horizontal row y = 3 lies at 4, and the vertical one at 15 -
        // interleaved(4) = 15 - 6 = 9.
        return is_vertical(row)
                   ? 2 * input.cellCountY - 1 - interleaved(type_, input.cellCountY - 1 - y)
                   : interleaved(type_, y);
    }
}

Row Rows::row(int row, int input) const {
    const auto& [afe, fpc, records, rowBytes] = inputs_[input];
    if (records == 0) return {};
    const Geometry::AFE& it = geometry_.afe[input];
    const auto r = static_cast<std::uint32_t>(row);
    const auto& [first, second] = it.fpcStrides;
    const bool vertical = is_vertical(row);
    // The phase flips from each row to the next for PAIRS_TURN, and from each vertical row to the
    // next in the cross layouts. Only the lowest bit changes, so a horizontal phase stays 0 or 1
    // and a vertical one 2 or 3.
    const std::uint32_t turned = type_ == PAIRS_TURN ? r % 2 : vertical ? r / 2 % 2 : 0;
    // FPC rows alternate between two strides: row 3 begins at first + second + first.
    return {afe + std::size_t{afe_row(it, row)} * rowBytes,
            fpc != nullptr ? fpc + r / 2 * (first + second) + r % 2 * first : nullptr, records,
            (vertical ? it.initV : it.initH) ^ static_cast<int>(turned), !vertical};
}

} // namespace PDAF::PixelEngine
