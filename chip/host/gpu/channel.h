#pragma once
// A channel: work for one data master that starts and signals in the order of its submission.

#include "chip/devices/gpu/job.h"
#include "chip/host/gpu/address_space.h"
#include "graphics/wire/stream.h"

namespace chip {

class GpuChannel;

/// Names submitted work.
struct GpuTicket {
    GpuChannel* channel = nullptr; ///< null: it was refused
    std::uint32_t stamp = 0;

    explicit operator bool() const { return channel != nullptr; }
};

/// Another channel's work that has to be done first.
struct GpuBarrier {
    GpuTicket work;
    /// The firmware looks at the work's stamp again and again instead of noting who waits for it.
    bool is_polled = false;
};

/// What the channel's ring points to for one command. The firmware has it in its cache.
struct GpuRingRecords {
    static constexpr std::size_t most_barriers = 4;

    alignas(64) graphics::wire::Command command;
    alignas(64) std::array<graphics::wire::Barrier, most_barriers> barriers;
    alignas(64) graphics::wire::ParameterBufferUpdate news;
    alignas(64) std::array<std::byte, 384> stream;
};

/// What a command and its stream point to. Like the ring's, it is used again once the command has
/// signalled.
struct GpuWorkRecords {
    alignas(64) graphics::wire::StampItem stamp_item;
    std::array<graphics::wire::u32, 17> words; ///< register values: as many as a render has
    std::array<graphics::wire::u64, 33> long_words;
    graphics::wire::WorkRecord geometry; ///< a render's; its vertex work fills it
    graphics::wire::kqoSavedContext saved;
    graphics::wire::QueryRange range;
    graphics::wire::u32 flag; ///< compute work was stopped; a render is skipped
    graphics::wire::Timestamps::Span span;
    graphics::wire::u64 started_at, ended_at; ///< by the GPU's own time stamps
};

class GpuChannel {
  public:
    struct Settings {
        GpuDataMaster data_master;
        std::uint32_t priority_class = 2; ///< 0 to 3, the most urgent first
        /// Its work stops that of less urgent classes. Pixel work that doesn't has a slot of its
        /// own instead.
        bool preempts = true;
        std::uint32_t depth = 16; ///< commands that may be on their way; less than 128
    };
    /// `row` is its place in the firmware's graph of all work, and the number of its stamp.
    GpuChannel(GpuHost& host, GpuAddressSpace& space, std::uint8_t row, const Settings& settings);
    GpuChannel(const GpuChannel&) = delete;
    GpuChannel& operator=(const GpuChannel&) = delete;

    /// The firmware has signalled it, or it was lost.
    bool is_over(std::uint32_t stamp) const {
        return static_cast<std::int32_t>(stamp - signalled_) <= 0;
    }
    /// With a firmware that had to start anew.
    bool was_lost(std::uint32_t stamp) const;
    /// Until `depth` further commands have been submitted.
    GpuRingRecords& ring_records(std::uint32_t stamp) const {
        return ring_records_[stamp % settings_.depth];
    }
    GpuWorkRecords& records(std::uint32_t stamp) const { return records_[stamp % settings_.depth]; }

    std::uint8_t row() const { return row_; }
    GpuDataMaster data_master() const { return settings_.data_master; }
    GpuAddressSpace& space() const { return space_; }
    graphics::wire::Channel& record() const { return *record_; }

    // --- for the driver ---
    /// A command that is being written.
    struct Draft {
        GpuChannel& channel;
        GpuRingRecords& ring;
        GpuWorkRecords& records;
        std::uint32_t stamp;
        std::uint64_t job; ///< in the GPU's address space
    };
    bool has_room() const { return submitted_ - signalled_ < settings_.depth; }
    Draft begin(const GpuJob& job);
    void describe_stamp(const Draft& draft, graphics::wire::StampSlot& slot) const;
    /// The word that work sets when it retires, before the host gets to know.
    std::uint64_t completion_address(std::uint32_t stamp) const;
    /// Puts the command into the ring, after what belongs in front of it.
    GpuTicket append(const Draft& draft, std::span<const GpuBarrier> barriers, bool has_news);
    /// Tells the firmware what the ring has by now. False while its queue is full.
    bool announce();

    /// The firmware says that the stamp has changed.
    void read_stamp() { signalled_ = *stamp_; }
    /// The firmware that knew it is gone, and with it what wasn't done.
    void forget();

  private:
    void put(const void* record);

    GpuHost& host_;
    GpuAddressSpace& space_;
    const std::uint8_t row_;
    const Settings settings_;
    graphics::wire::Channel* const record_;
    GpuRingRecords* const ring_records_;
    GpuWorkRecords* const records_;
    const GpuObject<GpuJob> jobs_;
    graphics::wire::u32* const stamp_;
    /// One for each place in the row: stopped work may retire after its successor.
    graphics::wire::u32* const completions_;

    std::uint32_t submitted_ = 0, signalled_ = 0; ///< stamps
    std::uint32_t write_position_ = 0;
    struct Stamps {
        std::uint32_t first, count;
    };
    std::vector<Stamps> lost_;
};

} // namespace chip
