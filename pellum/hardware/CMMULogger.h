#pragma once
// Remembers who has wired which memory. Tracking, it keeps every wired region with its users,
// decides which pages really change, and stops a strict firmware when requests contradict each
// other. Otherwise it only keeps the last requests for reports.

#include "pellum/types.h"

#include <span>

enum eLogOperation : std::uint32_t {
    LOG_OPERATION_WIRED = 0,
    LOG_OPERATION_UNWIRED = 1,
    LOG_OPERATION_F_WIRING = 2,
    LOG_OPERATION_F_UNWIRING = 3,
};

/// What kind of region somebody wires.
namespace pellum::wire_kind {
inline constexpr std::size_t quiet = 1; ///< left out of the short report
inline constexpr std::size_t top = 2;   ///< a block inside which others may be wired
} // namespace pellum::wire_kind

class CMMULogger {
  public:
    // What a search finds out about a request.
    static constexpr unsigned same = 1;          ///< exactly this region is wired
    static constexpr unsigned inside = 2;        ///< a part of one that is
    static constexpr unsigned first_shared = 16; ///< its first page belongs to a neighbour, too
    static constexpr unsigned last_shared = 32;  ///< and so does its last
    static constexpr unsigned full = 64;         ///< no room to record it; never in strict images

    CMMULogger(bool tracking, std::size_t wiringPageSize);
    ~CMMULogger();
    CMMULogger(const CMMULogger&) = delete;
    CMMULogger& operator=(const CMMULogger&) = delete;

    /// Records a request. Tracking, answers what was found out; pages are to be unmapped only when
    /// `same` is set.
    unsigned LogEnter(eLogOperation operation, std::uint64_t address, std::uint64_t physical,
                      std::size_t length, std::size_t kind, std::size_t line);
    /// How long the block is that begins there; 0 without tracking.
    std::size_t BaseRegionLength(std::uint64_t address) const;
    std::size_t Ranges() const { return ranges_; } ///< 0 in strict images
    /// The first pages in [begin, end) that no wired range touches; empty when there are none.
    struct Pages {
        std::uint64_t begin, end;
    };
    Pages FirstUnused(Pages among) const;
    void MmuLog(bool all, PellumPrinter printer) const;

  private:
    /// Where the host chooses the ranges it must never be full. The neural accelerator's host is
    /// promised 240 programs with six of them each, 496 processes, and 512 calls with statistics.
    static constexpr std::size_t usualDepth = 2048, depthForHost = 4096;

    struct Entry {
        eLogOperation operation;
        std::uint64_t virtualAddr; ///< 0: free
        std::uint64_t physical;
        std::size_t length;
        std::size_t refCount;
        std::size_t parent; ///< of a block: itself; logDepth_: none
        std::size_t child;  ///< regions wired inside
        std::size_t line;
        bool quiet;

        std::uint64_t end() const { return virtualAddr + length; }
    };
    struct Request {
        std::uint64_t address;
        std::size_t length;
        std::size_t kind;
        std::size_t line;

        std::uint64_t end() const { return address + length; }
        bool is_top() const { return (kind & pellum::wire_kind::top) != 0; }
    };
    struct Found {
        explicit Found(std::size_t none) : index(none), parent(none), free(none) {}
        unsigned bits = 0;
        std::size_t index, parent, free;
    };

    void Remember(eLogOperation operation, const Request& request, std::uint64_t physical);
    unsigned Wire(const Request& request, std::uint64_t physical);
    unsigned Unwire(const Request& request);
    // The same two for ranges that may overlap.
    unsigned Add(const Request& request, std::uint64_t physical);
    unsigned Remove(const Request& request);
    Found Search(const Request& request, bool reports) const;
    std::span<const std::uint16_t> Near(Pages pages) const;
    void Record(const Found& found, const Request& request, std::uint64_t physical);
    void ReportOverlap(const Entry& entry, const Request& request) const;
    Found LogSearchWired(const Request& request) const;
    Found LogSearchUnwired(const Request& request) const;
    unsigned SharedPage(const Entry& entry, const Request& request) const;
    void Require(bool condition, const char* text, std::size_t index, const Request& request) const;
    [[noreturn]] void Overlap(const Entry& entry, const Request& request) const;

    const std::size_t logDepth_;
    Entry* logEntry_;
    /// For ranges that may overlap: the indices of those in use by address, then the free ones.
    std::uint16_t* order_;
    std::size_t ranges_ = 0;
    std::size_t longest_ = 0; ///< of all ranges so far
    std::size_t write_ = 0;   ///< of the ring
    std::size_t logTot_ = 0;  ///< tracking: one behind the last entry in use; else all requests
    std::size_t counters_[4] = {};
    const std::size_t wiringPageSize_;
    const bool tracking_;
};
