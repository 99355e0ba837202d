/*
 * Solves the assignment problem by the Hungarian method, in place on the caller's cost matrix.
 * Costs are first reduced until each line has a zero; then matching columns to zeros alternates
 * with shifting costs to make new zeros, until every column has a row. A last pass settles ties in
 * favour of early columns. The steps share the costs and two tables, row by column and column by
 * row, which have to mirror each other between steps.
 */
#include "camera/filters/AICam/nodes/munkres.h"

#include "pellum/check.h"

#include <algorithm>
#include <limits>

namespace {

constexpr std::uint32_t most = CISP_AC_V1_MAX_RESULT_OBJECTS, nobody = most;
// Subtractions leave rounding errors, so anything up to this counts as zero.
constexpr float zero = 1e-6f;

class Assignment {
  public:
    Assignment(float* costs, std::uint32_t size, std::uint32_t* rows)
        : costs_(costs), size_(size), rows_(rows) {
        std::fill_n(rows_, size_, nobody);
        std::fill_n(columns_, size_, nobody);
    }

    /// Every column and every row gets a zero.
    void reduce() {
        // Taking the same amount from a whole line changes the sum of every full assignment
        // equally, so the best one stays the best.
        for (std::uint32_t column = 0; column < size_; ++column)
            reduce_line(costs_ + column, size_);
        for (std::uint32_t row = 0; row < size_; ++row)
            reduce_line(costs_ + row * size_, 1);
    }

    /// Assigns as many columns to zeros as can be. False when some are left over.
    bool match() {
        bool complete = true;
        for (std::uint32_t column = 0; column < size_; ++column) {
            if (rows_[column] != nobody) continue;
            bool tried[most] = {};
            // extend() is called even after an earlier column has failed, so that the matching is
            // as large as possible, which adjust() relies on.
            complete &= extend(column, tried);
        }
        return complete;
    }

    /// Makes a new zero where the lines that cover all others leave cells free.
    void adjust() {
        bool row_free[most], column_covered[most] = {};
        for (std::uint32_t row = 0; row < size_; ++row)
            row_free[row] = columns_[row] == nobody;
        for (bool changed = true; changed;) {
            changed = false;
            for (std::uint32_t column = 0; column < size_; ++column)
                for (std::uint32_t row = 0; row < size_ && !column_covered[column]; ++row)
                    if (row_free[row] && is_zero(row, column)) {
                        column_covered[column] = changed = true;
                        // The column has a row here: if it had none, match() would have found a
                        // way to assign it. So adjust() may only follow a match() that returned
                        // false.
                        row_free[rows_[column]] = true;
                    }
        }
        float smallest = std::numeric_limits<float>::max();
        for_cells([&](std::uint32_t row, std::uint32_t column, float& cost) {
            if (row_free[row] && !column_covered[column]) smallest = std::min(smallest, cost);
        });
        // Takes smallest from free rows and adds it to covered columns; where both meet, nothing
        // changes, and so assigned zeros survive. With rows 0 0 0, 0 2 3 and 0 4 5, the first row
        // and first column are covered, smallest is 2, and the rows become 2 0 0, 0 0 1 and 0 2 3.
        for_cells([&](std::uint32_t row, std::uint32_t column, float& cost) {
            if (row_free[row] && !column_covered[column]) cost -= smallest;
            if (!row_free[row] && column_covered[column]) cost += smallest;
        });
    }

    /// Moves columns to earlier rows, where the later columns can make room.
    void prefer_early_rows() {
        // Needs a complete matching, and moves only between zeros, so the sum stays the smallest.
        // For two columns of equal costs, match() ends with column 0 in row 1; this swaps them
        // back.
        bool settled[most] = {};
        for (std::uint32_t column = 0; column < size_; ++column) {
            for (std::uint32_t row = 0; row < rows_[column]; ++row) {
                if (settled[row] || !is_zero(row, column)) continue;
                const std::uint32_t other = columns_[row], left = rows_[column];
                bool tried[most];
                std::copy_n(settled, size_, tried);
                tried[row] = true;
                // Vacates the column's old row, so that the chain of moves can end there. A failed
                // extend() assigns nothing, so restoring this one entry is enough.
                columns_[left] = nobody;
                if (extend(other, tried)) {
                    assign(row, column);
                    break;
                }
                columns_[left] = column;
            }
            settled[rows_[column]] = true;
        }
    }

  private:
    bool is_zero(std::uint32_t row, std::uint32_t column) const {
        return costs_[row * size_ + column] <= zero;
    }
    void assign(std::uint32_t row, std::uint32_t column) {
        rows_[column] = row;
        columns_[row] = column;
    }

    void reduce_line(float* first, std::uint32_t step) {
        float smallest = std::numeric_limits<float>::max();
        for (std::uint32_t i = 0; i < size_; ++i)
            smallest = std::min(smallest, first[i * step]);
        PELLUM_CHECK_TEXT(ASSERT, "Invalid cost!", smallest >= 0);
        // Fails when a line has only infinite or NaN costs, as these never replace the starting
        // value.
        PELLUM_CHECK_TEXT(ASSERT, "Invalid state!", smallest < std::numeric_limits<float>::max());
        for (std::uint32_t i = 0; i < size_; ++i)
            first[i * step] -= smallest;
    }

    template <class Function>
    void for_cells(Function function) {
        for (std::uint32_t row = 0; row < size_; ++row)
            for (std::uint32_t column = 0; column < size_; ++column)
                function(row, column, costs_[row * size_ + column]);
    }

    /// Gives the column a row; who has it moves on, if he can.
    bool extend(std::uint32_t column, bool* tried) {
        // Each row is tried once per search, which keeps the recursion from circling and its depth
        // within size_. Assignments are written only on the way back from a success.
        for (std::uint32_t row = 0; row < size_; ++row) {
            if (tried[row] || !is_zero(row, column)) continue;
            tried[row] = true;
            if (columns_[row] == nobody || extend(columns_[row], tried)) {
                assign(row, column);
                return true;
            }
        }
        return false;
    }

    float* costs_;
    std::uint32_t size_;
    std::uint32_t* rows_;         ///< by column
    std::uint32_t columns_[most]; ///< by row
};

} // namespace

void bmMunkres(float* costs, std::uint32_t size, std::uint32_t* matches) {
    PELLUM_CHECK_TEXT(ASSERT, "Size too small!", size > 0);
    PELLUM_CHECK_TEXT(ASSERT, "matches buffer too small!", size <= most);
    Assignment assignment(costs, size, matches);
    assignment.reduce();
    while (!assignment.match())
        assignment.adjust();
    assignment.prefer_early_rows();
}
