#pragma once

#include "chip/host/encoder/session_settings.h"

#include <vector>

namespace chip {

/// A frame on its way to the firmware. Only a host that manages the references knows more than its
/// number.
struct PlannedFrame {
    struct Reference {
        unsigned buffer;
        int order; ///< picture order count
    };

    unsigned number = 0;
    FrameType type = FRAME_TYPE_UNDECIDED;
    PassSelector pass = PASS_ONLY;

    int order = 0;
    unsigned frame_num = 0, idr_id = 0;
    unsigned buffer = 0; ///< takes the reconstruction
    std::vector<Reference> l0{}, l1{};
    std::vector<Reference> held{}; ///< by a decoder before this frame
};

/// Which frames a session sends when. With rate control that is every picture as it comes, once for
/// each pass. Without, the host chooses types and references and brings them into coding order.
class FrameOrder {
  public:
    explicit FrameOrder(const SessionSettings& settings) : settings_(settings) {}

    /// What to send when the next picture has come.
    std::vector<PlannedFrame> next();
    /// What is still held back.
    std::vector<PlannedFrame> rest();

    unsigned pictures() const { return pictures_; }
    /// Pictures before this one won't be sent any more.
    unsigned oldest_needed() const { return pictures_ - waiting_; }

  private:
    /// An anchor frame, and the B frames that have waited for it.
    std::vector<PlannedFrame> close_group(unsigned number);
    PlannedFrame plan(unsigned number, FrameType type);

    const SessionSettings& settings_;
    unsigned pictures_ = 0;
    unsigned waiting_ = 0; ///< the latest pictures
    unsigned last_idr_ = 0, idrs_ = 0, frame_num_ = 0;
    std::vector<PlannedFrame::Reference> held_; ///< the newest first
};

} // namespace chip
