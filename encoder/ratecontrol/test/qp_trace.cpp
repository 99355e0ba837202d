// Prints what rate control decides in five sessions of 2,000 frames, a line for every 200. Built
// for both processors: the output has to be the same to the last bit of the accounts behind the
// QPs.

#include "encoder/ratecontrol/test/coded_stream.h"

#include <bit>
#include <cstdint>
#include <cstdio>

namespace {

/// Scenes of some seconds with a motion of their own, and now and then a frame that stands out.
double Scene(std::uint32_t number) {
    // The product wraps at 32 bits and its top byte stays, 0 to 255. Scene 1 gets 158, so frames
    // 140 to 279 start from 20 + 9.5 * 158 = 1,521.
    const std::uint32_t scene = number / 140 * 2654435761u >> 24;
    const std::uint32_t motion = number * 40503u >> 4 & 63;
    return 20 + 9.5 * scene + motion * (number % 97 == 0 ? 20 : 1);
}

struct Digest {
    std::uint64_t value = 14695981039346656037u;

    void Add(std::uint64_t word) { value = (value ^ word) * 1099511628211u; }
    // Hashes the bits themselves, so a difference in the last place of an account changes the
    // digest.
    void Add(double account) { Add(std::bit_cast<std::uint64_t>(account)); }
};

void Trace(const char* name, CodedStream& stream, std::uint32_t lookahead = 0) {
    stream.complexity = Scene;
    const PassState& pass = stream.rateControl.Pass(0);
    Digest digest;
    std::uint32_t sum = 0;
    for (std::uint32_t number = 0; number < 2000; ++number) {
        if (number == 600) stream.requestedBitrate = stream.session.bitrate / 2;
        // Twice the session's bitrate, not twice the halved one: 12 Mbit/s, then 6, then 24.
        if (number == 1300) stream.requestedBitrate = stream.session.bitrate * 2;
        if (lookahead) stream.Code(number + lookahead, 1);
        const std::uint32_t qp = stream.Code(number, 0);
        sum += qp;
        // Widened because a 32-bit argument would suit both overloads of Add equally well and not
        // compile.
        digest.Add(std::uint64_t{qp});
        digest.Add(pass.totalBits);
        digest.Add(pass.cplxrSum);
        digest.Add(pass.overflow.sum);
        if (number % 200 != 199) continue;
        // A sum of 5,130 prints as 25.65: 5,130 / 200 is 25, and the remainder of 130 halved is
        // 65.
        std::printf("%-16s frame %4u: mean QP %2u.%02u, digest %016llx\n", name,
                    static_cast<unsigned>(number + 1), static_cast<unsigned>(sum / 200),
                    static_cast<unsigned>(sum % 200 / 2),
                    static_cast<unsigned long long>(digest.value));
        // The digest is not reset, so a difference shows in the later lines too.
        sum = 0;
    }
}

} // namespace

int main() {
    sCRCInitParams params = CodedStream::Session(12'000'000);
    CodedStream plain(params);
    Trace("H.264", plain);

    CodedStream variable(params);
    variable.pts = [](std::uint32_t number) -> std::uint64_t {
        // The jitter stays below 1,024 ticks and the step is 3,000, so the stamps still rise.
        return number * 3000ull + (number * 7919u & 1023);
    };
    variable.request.rampBitrateChange = true;
    Trace("variable rate", variable);

    params.codec = 1;
    params.qpOffset = 12;
    params.tightRateMode = 1;
    params.softMinQpEnable = params.softMaxQpEnable = 1;
    params.softMinQp = 30;
    params.softMaxQp = 48;
    CodedStream deep(params);
    Trace("H.265, 10 bits", deep);

    params.dataRateLimitMode = params.useFrameDrop = 1;
    CodedStream limited(params);
    limited.frame.limitSeconds[0] = 1.5f;
    limited.frame.limitBits[0] = 14e6f;
    Trace("limited", limited);

    params = CodedStream::Session(12'000'000);
    params.lookaheadDepth = 20;
    params.lookAheadPassRcIndex = 1;
    CodedStream twice(params);
    // Pass 1 gets frames 0 to 19 here. Trace then gives it frame 20 before pass 0 codes frame 0.
    for (std::uint32_t number = 0; number < params.lookaheadDepth; ++number)
        twice.Code(number, 1);
    Trace("look-ahead", twice, params.lookaheadDepth);
    return 0;
}
