#pragma once

#include "chip/devices/encoder/encoder_board.h"
#include "chip/host/encoder/encoder_session.h"

#include <string>

namespace chip {

/// The encoder's board with its host, for demonstrations and tests.
class EncoderSystem {
  public:
    explicit EncoderSystem(Coprocessor& coprocessor);

    /// Switches the board on, or off and on, and starts the firmware.
    bool boot();

    /// From now on the model's reconstructions are kept until they are taken.
    void keep_reconstructions();
    /// Belongs to a frame that has just been answered. Empty when the pipe has left none.
    VideoPicture take_reconstruction(const EncoderSession& session,
                                     const EncoderSession::Frame& frame);

    EncoderBoard board;
    EncoderHost host;
    std::string log; ///< the firmware's

  private:
    std::map<std::uint32_t, std::vector<video::Row>> reconstructions_; ///< by their source
};

} // namespace chip
