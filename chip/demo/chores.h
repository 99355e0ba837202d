#pragma once
// What goes on beside the recording. Each chore has work on its way all the time, and checks every
// result: `tend` takes what is done and hands in more, `finish` waits for the rest.

#include "chip/demo/whole_chip.h"
#include "chip/host/dma/dma_stream.h"
#include "chip/host/neural/neural_task.h"

namespace chip::demo {

class Chore {
  public:
    virtual ~Chore() = default;
    virtual bool tend() = 0;
    virtual bool finish() = 0;
    /// The firmware has something in hand.
    virtual bool is_busy() const = 0;
    virtual void report() const = 0;
};

/// Compute jobs that add to one sum.
class GpuChore final : public Chore {
  public:
    explicit GpuChore(GpuDriver& driver) : driver_(driver) {}
    bool tend() override;
    bool finish() override;
    bool is_busy() const override;
    void report() const override;

  private:
    GpuDriver& driver_;
    GpuAddressSpace& space_ = driver_.open_address_space();
    GpuChannel& channel_ = driver_.open_channel(space_, {GpuDataMaster::compute});
    GpuObject<std::uint64_t> sum_ = space_.make<std::uint64_t>();
    std::optional<GpuTicket> running_;
    std::uint32_t jobs_ = 0;
    std::uint64_t wanted_ = 0;
};

/// A program of the host's that finds the edges in a small picture, which is another each time.
class NeuralChore final : public Chore {
  public:
    explicit NeuralChore(NeuralHost& host);
    bool tend() override;
    bool finish() override;
    bool is_busy() const override;
    void report() const override;

  private:
    NeuralHost& host_;
    NeuralTask task_;
    std::optional<std::uint64_t> running_; ///< the call's uuid
    unsigned turns_ = 0, calls_ = 0;
};

/// A tone in stereo at 48 kHz, through a ring of buffers to the audio port. The ring holds so many
/// seconds, for which nobody needs to tend it.
class SoundChore final : public Chore {
  public:
    explicit SoundChore(DmaSystem& dma, double seconds = 0.16);
    bool tend() override;
    bool finish() override;
    bool is_busy() const override;
    void report() const override;

  private:
    bool take_played();

    DmaSystem& dma_;
    DmaChannel& port_;
    DmaStream stream_;
    std::array<SharedMemory, 8> buffers_;
    const std::size_t buffer_size_;
    std::size_t queued_ = 0, returned_ = 0; ///< buffers
    std::size_t played_ = 0;                ///< bytes
    bool is_playing_ = false;
};

/// All three.
class Chores {
  public:
    explicit Chores(WholeChip& chip)
        : gpu_(chip.gpu.driver), neural_(chip.neural), sound_(chip.dma) {}
    bool tend() { return std::ranges::all_of(all_, &Chore::tend); }
    bool finish() { return std::ranges::all_of(all_, &Chore::finish); }
    void report() const { std::ranges::for_each(all_, &Chore::report); }

  private:
    GpuChore gpu_;
    NeuralChore neural_;
    SoundChore sound_;
    const std::array<Chore*, 3> all_{&gpu_, &neural_, &sound_};
};

} // namespace chip::demo
