#pragma once

#include "encoder/records/frame.h"

#include <array>
#include <cstdint>

/// What the look-ahead pass learned of its last frames. The final pass codes the same frames some
/// frames later; here it finds out which frame is harder or easier than those around it.
class LookaheadWindow {
  public:
    struct Bits {
        std::uint32_t counted;
        std::uint32_t estimated; ///< 0 where the count was final at once
        std::uint32_t cavlc;
    };

    struct Frame {
        std::uint32_t displayOrder;
        SliceType sliceType;
        Bits bits;
        std::uint32_t activity;
    };

    /// `depth` frames lie between the two passes.
    void Start(std::uint32_t depth);

    /// The look-ahead pass has coded a frame. Where bits are estimated, `settled` are the true ones
    /// of the frame two before it, and `hold` then speaks of that frame.
    void setSliceWindowRCStats(const Frame& frame, const Bits* settled, bool hold);

    /// The final pass comes to a frame. Nothing changes if the window doesn't know it.
    void getSliceWindowRCStats(std::uint32_t displayOrder, SliceType sliceType, bool mayBorrow);

    /// Counts of the frame read last, or of one coded before it.
    const Bits& Found(std::uint32_t framesBefore = 0) const {
        return At(found - framesBefore).frame.bits;
    }

    std::uint32_t Harder() const {
        return harder;
    } // QP steps that the frame read last deserves: 0 to 2
    void ClearHarder() { harder = 0; }
    bool Easier() const { return easier; }

  private:
    static constexpr std::uint32_t size = 40;

    struct Entry {
        Frame frame;
        float smoothedActivity;
        bool hold; ///< the final pass stays at its place for one frame
    };

    /// Frames are counted from the start; positions before it belong to empty entries.
    Entry& At(std::uint32_t position) { return entries[position % size]; }
    const Entry& At(std::uint32_t position) const { return entries[position % size]; }
    bool Locate(std::uint32_t displayOrder);
    void MoveOn();

    std::array<Entry, size> entries = {};
    std::uint32_t writing = size; ///< place of the next frame
    std::uint32_t reading = size;
    std::uint32_t found = size;
    std::uint32_t firstOrder = 0; ///< not 0 where a stream goes on with a new rate control
    float smoothedActivity = 0;
    std::uint32_t harder = 0;
    std::uint32_t quietFrames = 0; ///< to go before a frame may count as easier again
    bool easier = false;
};
