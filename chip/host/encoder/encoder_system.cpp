/*
 * Joins the encoder board and the host that drives it, gathers the firmware's log and rebuilds
 * planar pictures from the macroblocks the board shows. The callbacks set here hold `this`, so the
 * object must stay where it was built. Rows wait under their source address from the moment the
 * board shows them until a caller takes them for an answered frame.
 */
#include "chip/host/encoder/encoder_system.h"

namespace chip {

EncoderSystem::EncoderSystem(Coprocessor& coprocessor)
    : board(coprocessor), host(coprocessor, board.wrapper()) {
    board.hardware().limit_reach([this](std::uint64_t address, std::size_t size) {
        return !host.is_firmwares(address, size);
    });
    host.pellum().log().listen([this](LogKind, std::string_view line) { log += line; });
}

bool EncoderSystem::boot() {
    board.reset();
    return host.start();
}

void EncoderSystem::keep_reconstructions() {
    board.hardware().show_pictures(
        [this](std::uint32_t source, const std::vector<video::Row>& rows) {
            reconstructions_[source] = rows;
        });
}

VideoPicture EncoderSystem::take_reconstruction(const EncoderSession& session,
                                                const EncoderSession::Frame& frame) {
    const SessionSettings& settings = session.settings();
    // Taking removes the entry even if its size turns out wrong, so a second call for the same
    // source comes back empty.
    const auto kept = reconstructions_.extract(frame.source);
    if (!kept || kept.mapped().size() != settings.rows() ||
        kept.mapped().front().size() != settings.columns())
        return {};
    VideoPicture picture(settings.width, settings.height);
    for (int plane = 0; plane < video::Samples::planes; ++plane) {
        const unsigned side = video::Samples::side(plane);
        for (unsigned y = 0; y < picture.height_of(plane); ++y)
            for (unsigned x = 0; std::uint8_t & sample : picture.line(plane, y)) {
                sample = kept.mapped()[y / side][x / side].at(plane, x % side, y % side);
                ++x;
            }
    }
    return picture;
}

} // namespace chip
