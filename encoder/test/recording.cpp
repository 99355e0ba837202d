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

void Recording::expectRight(int qp, bool alsoInWavefronts) const {
    ASSERT_EQ(frames().size(), sources.size());
    for (const Frame& frame : frames())
        ASSERT_EQ(frame.status, MIREL_STATUS_SUCCESS) << "frame " << frame.number;
    const judge::Codec codec = settings().is_hevc() ? judge::Codec::H265 : judge::Codec::H264;
    const judge::Bytes decoded = judge::samples(codec, stream());
    if (settings().is_hevc() && alsoInWavefronts) {
        EXPECT_TRUE(judge::samples(codec, stream(), true) == decoded) << "by the entry points";
    }

    const std::size_t size = settings().width * settings().height * 3 / 2;
    ASSERT_EQ(decoded.size(), reconstructions.size() * size);
    auto next = decoded.begin();
    for (const auto& [number, picture] : reconstructions) {
        ASSERT_TRUE(std::ranges::equal(picture.samples, std::span(next, size)))
            << "picture " << number;
        EXPECT_LT(chip::rms_error(picture, sources.at(number)), std::exp2((qp - 4) / 6.0))
            << "picture " << number;
        next += size;
    }
}
