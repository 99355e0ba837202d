/*
 * Keeps the GPU, the neural accelerator and the audio DMA at work, and compares what they deliver
 * with what the host works out itself. For the GPU and the accelerator, `tend` first calls
 * `finish` for the job before, then hands in the next, so one job at most is under way. Sound
 * can't pause like that: its `tend` refills the buffers that have come back while the others play.
 * Results are judged against running counts, so a job or byte that is lost or repeated shows in
 * the checks after it.
 */
#include "chip/demo/chores.h"

#include "neural/demo/edge_filter.h"

#include <cstdio>
#include <utility>

namespace chip::demo {

// --- GPU ---

bool GpuChore::tend() {
    constexpr std::uint32_t steps = 20;
    if (!finish()) return false;
    ++jobs_;
    // The sum isn't cleared between jobs: after job 1 it has to be 20 * 1 = 20, after job 2 20 +
    // 20 * 2 = 60.
    wanted_ += steps * jobs_;
    running_ = driver_.submit(channel_,
                              {.name = jobs_, .steps = steps, .value = jobs_, .sum = sum_.address});
    return true;
}

bool GpuChore::finish() {
    // Emptied before the wait, so that a job is waited for once, even if it fails, and a further
    // `finish` has nothing to do.
    const auto job = std::exchange(running_, {});
    return !job || check(driver_.wait(*job) && *sum_ == wanted_, "a job of the GPU has failed");
}

// A look at the sum, without waiting: `running_` stays set until `finish`, also when the job is
// done.
bool GpuChore::is_busy() const { return running_ && *sum_ != wanted_; }

void GpuChore::report() const {
    std::printf("GPU:      %u jobs, each with the right sum\n", jobs_);
}

// --- neural accelerator ---

NeuralChore::NeuralChore(NeuralHost& host) : host_(host), task_(host, neural::demo::edge_filter()) {
    if (task_) neural::demo::paint(task_.input());
}

bool NeuralChore::tend() {
    constexpr unsigned turns_a_call = 15; // the engine's model is slow
    // Turns 0, 15, 30 and so on hand in a call; those between return at once.
    if (turns_++ % turns_a_call != 0) return true;
    // The last call has to be checked before the picture changes, since `finish` works out the
    // edges from the same input.
    if (!check(bool{task_}, "the program is refused") || !finish()) return false;
    {
        const HeldTime held(host_.coprocessor());
        std::ranges::rotate(task_.input(), task_.input().begin() + 3);
    }
    const sCQelCmdProcedureCall call = task_.next_call();
    running_ = call.uuid;
    ++calls_;
    return check(host_.call(call), "a call of the program is refused");
}

bool NeuralChore::finish() {
    const auto uuid = std::exchange(running_, {});
    if (!uuid) return true;
    if (!check(host_.wait_for_end(*uuid) == sCQelCmdProgramEvent::completed, "a call has failed"))
        return false;
    const HeldTime held(host_.coprocessor());
    // Pixels come row by row: number width + 2 is column 2 of row 1.
    const auto width = static_cast<int>(neural::demo::edge_filter().output().width);
    bool is_right = true;
    for (int n = 0; const std::byte edge : task_.output()) {
        is_right &=
            static_cast<int>(edge) == neural::demo::edge_at(task_.input(), n % width, n / width);
        ++n;
    }
    return check(is_right, "the accelerator has found other edges than its host");
}

bool NeuralChore::is_busy() const { return host_.hardware().tasks().has_work(); }

void NeuralChore::report() const {
    std::printf("neural:   %u calls of an edge filter, every pixel right\n", calls_);
}

// --- sound ---

namespace {

constexpr std::uint8_t audio_tx = 40;
constexpr std::uint32_t audio_shim = 14;
constexpr std::uint32_t bytes_a_second = 48'000 * 4;

/// A sawtooth whose period doesn't divide a buffer, so that a buffer out of turn shows.
std::byte tone_at(std::size_t offset) {
    // Four bytes are one frame, with the same 16-bit sample for both channels, low byte first.
    // Offsets 40 and 41 are in frame 10, whose sample is 3000: bytes 184 and 11. The highest is
    // 108 * 300 = 32400, which still fits a signed sample.
    constexpr std::size_t period = 109, step = 300;
    return static_cast<std::byte>(offset / 4 % period * step >> 8 * (offset % 2));
}

} // namespace

// The division comes before the factor 4, so a buffer holds whole frames: 0.16 s are 7680 frames,
// 960 for each of 8 buffers, or 3840 bytes.
SoundChore::SoundChore(DmaSystem& dma, double seconds)
    : dma_(dma), port_(dma.hardware.channel(audio_shim, DmaDirection::to_device)),
      stream_(dma.host, audio_tx),
      buffer_size_(static_cast<std::size_t>(seconds * 48'000) / buffers_.size() * 4) {
    for (SharedMemory& buffer : buffers_)
        buffer = dma.core.lend(buffer_size_);
}

bool SoundChore::tend() {
    port_.set_pace(24'000'000 / bytes_a_second);
    if (queued_ == 0 &&
        !stream_.configure(
            {.target = 0, .fifo_size = 2048, .trigger = 1024, .limit = 2048, .reserved = 0}))
        return check(false, "the audio channel is refused");
    // Has to come before the refill, which would hide the gap. `finish` clears `is_playing_`,
    // because there the ring is meant to run empty.
    if (!check(!is_playing_ || stream_.outstanding() != 0, "the sound has run dry")) return false;
    // With 8 queued, none returned and 6 outstanding, two are taken back here, and the next loop
    // fills those two again.
    for (; queued_ - returned_ > stream_.outstanding(); ++returned_)
        stream_.wait();
    for (is_playing_ = true; queued_ - returned_ < buffers_.size(); ++queued_) {
        // Buffers come back in the order they went out, so the slot that is next in turn is the
        // one free longest.
        const SharedMemory& buffer = buffers_[queued_ % buffers_.size()];
        {
            const HeldTime held(dma_.core);
            for (std::size_t n = 0; n < buffer_size_; ++n)
                buffer.data[n] = tone_at(queued_ * buffer_size_ + n);
        }
        if (!stream_.queue(std::array{
                dmaio::dma_segment{buffer.address, static_cast<std::uint32_t>(buffer_size_)}}))
            return check(false, "a buffer of sound is refused");
    }
    return take_played();
}

bool SoundChore::take_played() {
    const HeldTime held(dma_.core);
    // `played_` counts on from call to call, so each byte is compared with the tone at its place
    // in the whole stream.
    return check(std::ranges::all_of(port_.take(),
                                     [this](std::byte it) { return it == tone_at(played_++); }),
                 "the sound is garbled");
}

bool SoundChore::finish() {
    is_playing_ = false;
    for (; returned_ < queued_; ++returned_)
        if (!check(stream_.wait().has_value(), "a buffer of sound stays away")) return false;
    bool is_right = true;
    // Also ends at the first wrong byte, about which `take_played` has complained already.
    const bool is_whole = dma_.link.wait([&] {
        is_right = take_played();
        return !is_right || played_ == queued_ * buffer_size_;
    });
    return is_right && check(is_whole, "the end of the sound is missing");
}

bool SoundChore::is_busy() const { return stream_.outstanding() != 0; }

void SoundChore::report() const {
    std::printf("DMA:      %.2f s of sound in %zu buffers, every byte right\n",
                static_cast<double>(played_) / bytes_a_second, queued_);
}

} // namespace chip::demo
