#pragma once
// The scores of a scan, or of the hill that peak tracking climbs: a row for each position, in the
// order of the visits. A curve is one column. The direction probe of peak tracking has three rows
// of its own, which a climb adopts.
//
// The plain part of the rows always exists. The details take over two megabytes, and exist only
// after Allocate(); without them nobody may ask for their curves.

#include "camera/drivers/Algorithm/3A/focus/Frame.h"
#include "camera/drivers/Algorithm/3A/focus/curves.h"

#include <new>

namespace aaa::focus {

struct PlainRow {
    Scores scores;
    PerPlace<u64> windows = {}; ///< the main score, by rank
    _sVector3d gravity = {};
};

/// Rows that are zero until they are written, so that clearing costs only what was used.
template <typename Row, std::size_t capacity>
class Rows {
  public:
    /// Keeps what it has. False: no memory.
    bool Allocate() {
        if (!rows_) rows_.reset(new (std::nothrow) Row[capacity]());
        return bool(rows_);
    }
    explicit operator bool() const { return bool(rows_); }

    const Row& operator[](std::size_t position) const { return rows_[position]; }
    Row& Write(std::size_t position) {
        written_ = std::max(written_, position + 1);
        return rows_[position];
    }
    /// A member of the first row, and the same of those behind it.
    template <typename T>
    Curve<T> Column(const T& first, std::size_t count) const {
        return {&first, count, sizeof(Row)};
    }
    void DropFirst() {
        if (written_ == 0) return;
        std::copy(&rows_[1], &rows_[0] + written_, &rows_[0]);
        renew(rows_[--written_]);
    }
    void Clear() {
        while (written_ != 0)
            renew(rows_[--written_]);
    }

  private:
    std::unique_ptr<Row[]> rows_;
    std::size_t written_ = 0;
};

template <std::size_t capacity>
struct Table {
    Rows<PlainRow, capacity> plain;
    Rows<Detail, capacity> detail;

    /// Stores the frame's contrast, with `scores` as the whole frame's.
    void StoreContrast(std::size_t position, const Frame& frame, const Scores& scores,
                       const Modes& modes) {
        PlainRow& row = plain.Write(position);
        row.scores = modes.newStats ? scores : Scores{.main = scores.main};
        row.windows = frame.windowScores;
        if (modes.newStats) {
            detail.Write(position).windows = frame.detail.windows;
            detail.Write(position).windowCounters = frame.detail.windowCounters;
        }
        for (std::size_t grid = 0; modes.afTileMode && grid < tile_grids; ++grid)
            if (frame.grids[grid].enabled)
                detail.Write(position).tiles[grid] = frame.detail.tiles[grid];
    }
    void StoreBlur(std::size_t position, const Frame& frame) {
        for (std::size_t object = 0; object < BLURM_OBJECTS; ++object)
            if (frame.blurObjects[object].enabled)
                detail.Write(position).blur[object] = frame.detail.blur[object];
    }
    void StoreGravity(std::size_t position, const Services& services) {
        if (position >= AF_MAX_HILL_POS) return;
        if (const auto gravity = services.gravity()) plain.Write(position).gravity = *gravity;
    }
    void Clear() {
        plain.Clear();
        detail.Clear();
    }
};

class History {
  public:
    /// Both answer false when there is no memory.
    bool AllocatePlain() { return scan.plain.Allocate() && probe.plain.Allocate(); }
    bool AllocateDetails() { return scan.detail.Allocate() && probe.detail.Allocate(); }

    /// The probe's first positions become the scan's.
    void AdoptProbe(std::size_t count) {
        scan.Clear();
        for (std::size_t position = 0; position < count; ++position) {
            scan.plain.Write(position) = probe.plain[position];
            if (scan.detail) scan.detail.Write(position) = probe.detail[position];
        }
    }
    void DropOldest() {
        scan.plain.DropFirst();
        scan.detail.DropFirst();
    }

    Table<AF_MAX_NUM_SEARCH_POSITIONS> scan;
    Table<probe_positions> probe;
};

/// The curves of a scan over the positions that it has visited.
class Scan {
  public:
    Scan(const History& history, Positions visited) : positions(visited), table_(history.scan) {}

    Curve<u64> main() const { return Plain(table_.plain[0].scores.main); }
    Curve<u64> filter(std::size_t filter) const {
        return Plain(table_.plain[0].scores.filter[filter]);
    }
    Curve<u64> window(std::size_t rank) const { return Plain(table_.plain[0].windows[rank]); }
    Curve<_sVector3d> gravity() const { return Plain(table_.plain[0].gravity); }

    Curve<u64> window(std::size_t filter, std::size_t rank) const {
        return Detailed(table_.detail[0].windows[filter][rank]);
    }
    Curve<u32> counter(std::size_t counter, std::size_t rank) const {
        return Detailed(table_.detail[0].windowCounters[counter][rank]);
    }
    Curve<u64> tile(std::size_t grid, std::size_t filter, std::size_t tile) const {
        return Detailed(table_.detail[0].tiles[grid][filter][tile]);
    }
    Curve<double> blur(std::size_t object, std::size_t measure, std::size_t tile) const {
        return Detailed(table_.detail[0].blur[object].tiles[measure][tile]);
    }
    Curve<double> blur(std::size_t object, std::size_t measure) const {
        return Detailed(table_.detail[0].blur[object].average[measure]);
    }

    const Positions positions;

  private:
    template <typename T>
    Curve<T> Plain(const T& first) const {
        return table_.plain.Column(first, positions.size());
    }
    template <typename T>
    Curve<T> Detailed(const T& first) const {
        return table_.detail.Column(first, positions.size());
    }

    const Table<AF_MAX_NUM_SEARCH_POSITIONS>& table_;
};

} // namespace aaa::focus
