/*
 * Keeps each source picture and the model's reconstruction of it by frame number, then checks the
 * encoded stream against both. encodeNext stores what clip delivers before encoding it, and
 * on_frame collects reconstructions as frames come out. fault decodes the whole stream and returns
 * the first mismatch as text, and expectRight turns that into a test expectation.
 */
#include "encoder/test/recording.h"

#include "encoder/test/judge.h"

#include <cmath>
#include <gtest/gtest.h>

Recording::Recording(chip::EncoderSystem& system, const chip::SessionSettings& wishes)
    : EncoderSession(system.host, wishes) {
    clip = [this](unsigned number) {
        return chip::numbered_picture(settings().width, settings().height, number,
                                      settings().client);
    };
    system.keep_reconstructions();
    on_frame = [this, &system](const Frame& frame, const CODED_DATA_HDR&) {
        // Taken for dropped frames too but not kept, so the map holds only pictures that the
        // stream should contain.
        chip::VideoPicture picture = system.take_reconstruction(*this, frame);
        if (frame.type != FRAME_TYPE_DROPPED) reconstructions[frame.number] = std::move(picture);
    };
}

bool Recording::encodeNext(unsigned count) {
    for (; count > 0; --count) {
        const auto number = static_cast<unsigned>(sources.size());
        if (!encode(sources[number] = clip(number))) return false;
    }
    return true;
}

std::string Recording::fault(int qp, bool alsoInWavefronts) const {
    if (frames().size() != sources.size()) return "a frame has no answer";
    for (const Frame& frame : frames())
        if (frame.status != MIREL_STATUS_SUCCESS)
            return "frame " + std::to_string(frame.number) + " has status " +
                   std::to_string(frame.status);
    const judge::Codec codec = settings().is_hevc() ? judge::Codec::H265 : judge::Codec::H264;
    const judge::Bytes decoded = judge::samples(codec, stream());
    if (settings().is_hevc() && alsoInWavefronts &&
        judge::samples(codec, stream(), true) != decoded)
        return "by the entry points it decodes to something else";

    // One and a half bytes per pixel: 64x64 gives 6144.
    const std::size_t size = settings().width * settings().height * 3 / 2;
    if (decoded.size() != reconstructions.size() * size) return "a picture is missing";
    auto next = decoded.begin();
    // The map runs by rising frame number, and the size check above keeps each span inside the
    // decoded data.
    for (const auto& [number, picture] : reconstructions) {
        if (!std::ranges::equal(picture.samples, std::span(next, size)))
            return "picture " + std::to_string(number) + " isn't what was coded";
        // The limit doubles every 6 QP: at QP 28 it is 2^(24/6) = 16.
        if (chip::rms_error(picture, sources.at(number)) >= std::exp2((qp - 4) / 6.0))
            return "picture " + std::to_string(number) + " is far from its source";
        next += size;
    }
    return {};
}

void Recording::expectRight(int qp, bool alsoInWavefronts) const {
    EXPECT_EQ(fault(qp, alsoInWavefronts), "");
}
