/*
 * Turns a stream of 16-bit samples into keyword triggers. nde_process() cuts its input into chunks
 * of at most one front-end shift. Each passes through the front end, the normaliser if the model
 * asks for it, and the decoder, whose best path is remembered until decide() holds it against the
 * threshold. Creation checks the header and carves the tables from the blob's work area, so the
 * buffer has to outlive the context. The entry points share the one live context without a lock.
 */
#include "alwayson/audio/keyword/nde.h"

#include "alwayson/audio/keyword/FrontEnd.h"
#include "alwayson/audio/keyword/KeywordDecoder.h"
#include "alwayson/audio/keyword/MeanNormaliser.h"

#include <algorithm>
#include <limits>

struct nde_context {
    static constexpr float no_score = -1'000'000;

    bool setup(const nde::BlobHeader& header, nde::Bytes blob, nde::Arena& arena);
    void reset();
    /// These two answer the frames that have reached the decoder.
    int takeChunk(std::span<const std::int16_t> chunk);
    int feed(std::span<const std::int16_t> chunk);
    void keepBest();
    void forgetBest();
    bool decide(int newFrames);

    nde::ModelParameters model;
    nde::FrontEnd frontEnd;
    nde::MeanNormaliser normaliser;
    nde::KeywordDecoder decoder;

    std::uint32_t samples = 0, frames = 0;
    float best = no_score, bestEarly = no_score; ///< the mean score of a frame on the path
    std::uint32_t bestEnd = 0, bestLength = 0;   ///< frames
    int holdOffFrames = 0, holdOff = 0, earlyHoldOff = 0;
};
static_assert(sizeof(nde_context) <= 1200, "the heap is sized for this");

bool nde_context::setup(const nde::BlobHeader& header, nde::Bytes blob, nde::Arena& arena) {
    nde::FrontEndParameters parameters;
    nde::NormParameters norm;
    if (!nde::read(blob, header.offModel, model) ||
        !nde::read(blob, header.offFrontEnd, parameters) ||
        !frontEnd.setup(parameters, model.sampleRate, arena))
        return false;
    // The front end has to be set up by now, since the length of its feature vector sizes the
    // normaliser and the decoder.
    const std::size_t dimension = frontEnd.features().size();
    if (model.normalises &&
        !(nde::read(blob, header.offNorm, norm) && normaliser.setup(norm, dimension, arena)))
        return false;

    const float framesPerSecond = static_cast<float>(model.sampleRate) / frontEnd.shift();
    // subspan() checks nothing itself. is_valid() and the test of sectionsEnd in nde_create() have
    // put both sections inside the blob.
    if (!decoder.setup(model, blob.subspan(header.offNet, header.sizeNet),
                       blob.subspan(header.offKeyword, header.sizeKeyword),
                       {dimension, parameters.cepstra(), framesPerSecond}, arena))
        return false;
    // Capped at 2^30 before the cast, because converting a float beyond the range of int is
    // undefined. At 100 frames a second, 1.5 seconds make 150 frames.
    if (model.holdOffSeconds > 0)
        holdOffFrames = static_cast<int>(std::min(framesPerSecond * model.holdOffSeconds, 0x1p30f));
    reset();
    return true;
}

void nde_context::reset() {
    normaliser.reset();
    decoder.reset();
    holdOff = earlyHoldOff = 0;
    samples = frames = 0;
    forgetBest();
}

void nde_context::forgetBest() {
    bestEnd = bestLength = 0;
    best = bestEarly = no_score;
}

/// After three days the count of samples wraps, and all that counts frames starts again with it.
int nde_context::takeChunk(std::span<const std::int16_t> chunk) {
    // With room for 100 samples, a chunk of 160 is fed as 100 and 60, and the count stands at 60
    // afterwards.
    const std::uint32_t room = std::numeric_limits<std::uint32_t>::max() - samples;
    if (chunk.size() <= room) return feed(chunk);
    const int before = feed(chunk.first(room));
    decoder.reset();
    normaliser.rebuildSum();
    samples = 0;
    // The unsigned wrap does the work: with 3 frames waiting, the count starts at 2^32 - 3 and is
    // 0 once three frames have reached the decoder.
    frames = 0 - normaliser.waiting(); // they were heard before the wrap
    return before + feed(chunk.subspan(room));
}

int nde_context::feed(std::span<const std::int16_t> chunk) {
    samples += chunk.size();
    if (!frontEnd.feed(chunk)) return 0;
    const auto frame =
        model.normalises ? normaliser.normalise(frontEnd.features()) : frontEnd.features();
    if (frame.empty()) return 0;
    decoder.step(frame.data());
    ++frames;
    keepBest();
    return 1;
}

void nde_context::keepBest() {
    const std::uint32_t now = decoder.frameIndex();
    const auto mean = [now](const nde::KeywordDecoder::Path& path) {
        // Dividing by the length lets long and short paths compete: -30 over 60 frames gives -0.5.
        // A path that starts now has no length to divide by, and can't win.
        return now == path.start ? no_score : path.score / static_cast<float>(now - path.start);
    };
    if (const auto path = decoder.exit(); mean(path) > best) {
        best = mean(path);
        bestLength = now - path.start;
        // Signed, so that a negative lag survives to be clamped. With 105 frames seen, index 100
        // and a latency of 4, the lag is 9, and at frame 200 the path is taken to end at 191.
        const std::int64_t lag = std::int64_t{decoder.framesSeen()} - now + model.latencyFrames;
        bestEnd = frames - std::max<std::int64_t>(lag, 0);
    }
    if (model.earlyState != 0) bestEarly = std::max(bestEarly, mean(decoder.early()));
}

bool nde_context::decide(int newFrames) {
    bool triggered = false;
    // A candidate above the threshold restarts the hold-off even when it doesn't trigger. With a
    // hold-off of 150 frames, a second candidate 50 frames after a trigger is swallowed and sets
    // the count back to 150.
    if (best > model.threshold) {
        triggered = holdOff < 1;
        holdOff = holdOffFrames;
        forgetBest();
    } else if (holdOff >= 1) {
        holdOff -= newFrames;
    }
    if (holdOff <= 0 && model.earlyState != 0 && bestEarly > model.earlyThreshold) {
        earlyHoldOff = holdOffFrames;
        bestEarly = no_score;
    } else if (earlyHoldOff >= 1) {
        earlyHoldOff -= newFrames;
    }
    return triggered;
}

namespace {

nde_context* live_context;
bool header_refused;

bool is_valid(const nde::BlobHeader& h) {
    return h.magic == h.right_magic && h.tag == h.right_tag && h.version == h.right_version &&
           h.offFrontEnd >= h.offModel && h.offNorm >= h.offFrontEnd && h.offNet >= h.offNorm &&
           h.offKeyword >= std::uint64_t{h.offNet} + h.sizeNet &&
           h.offWork >= std::uint64_t{h.offKeyword} + h.sizeKeyword;
}

} // namespace

nde_context* nde_create(std::span<std::byte> buffer, std::size_t size) {
    nde::BlobHeader header;
    if (live_context || size > buffer.size() || !nde::read(buffer.first(size), 0, header))
        return nullptr;
    header_refused = !is_valid(header);
    const std::size_t sectionsEnd = std::size_t{header.offKeyword} + header.sizeKeyword;
    // The sections have to lie within the blob, but the work area is measured against the whole
    // buffer, so it may lie past the blob.
    if (header_refused || sectionsEnd > size || !nde::part(buffer, header.offWork, header.sizeWork))
        return nullptr;

    nde::Arena arena(buffer.subspan(header.offWork, header.sizeWork));
    live_context = new (std::nothrow_t{}) nde_context;
    // A failed setup clears live_context through nde_destroy(), so the return below gives null, as
    // it does when the heap is exhausted.
    if (live_context && !live_context->setup(header, buffer.first(sectionsEnd), arena))
        nde_destroy(live_context);
    return live_context;
}

bool nde_configuration_invalid() { return header_refused; }

void nde_destroy(nde_context* handle) {
    header_refused = false;
    if (handle != live_context) return;
    delete live_context;
    live_context = nullptr;
}

int nde_reset(nde_context* handle) {
    if (!handle || handle != live_context) return -1;
    handle->reset();
    return 0;
}

int nde_process(nde_context* handle, const std::int16_t* samples, int count, bool* triggered,
                VoiceTriggerEngineState* state) {
    if (!handle || handle != live_context || !samples || count < 0) return -1;
    const std::uint32_t shift = handle->frontEnd.shift();
    int frames = 0;
    for (std::span rest(samples, count); !rest.empty();) {
        const auto chunk = rest.first(std::min<std::size_t>(rest.size(), shift));
        frames += handle->takeChunk(chunk);
        rest = rest.subspan(chunk.size());
    }
    *state = {handle->samples, (handle->bestEnd - handle->bestLength) * shift,
              handle->bestEnd * shift, handle->best};
    *triggered = frames > 0 && handle->decide(frames);
    return 0;
}
