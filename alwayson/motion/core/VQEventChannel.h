#pragma once
// How motion code passes data on, across threads. A producer publishes on a channel; each client
// keeps the latest datum, and has its handler run on its own loop. Active clients demand the data:
// producers watch their number, and run sensors only for them. Nobody ever leaves a channel.

#include "alwayson/OSPRY/core/RunLoop.h"
#include "alwayson/motion/core/VQRing.h"

#include <algorithm>
#include <array>
#include <optional>

class VQClientBase;
class VQEventSubscriber;

class VQChannelBase {
  public:
    std::size_t countActive() const;

  protected:
    friend VQClientBase;
    friend VQEventSubscriber;

    mutable kor_lock fLock{}; ///< also of the clients' states and slots
    VQClientBase* fClients = nullptr;
    VQEventSubscriber* fSubscribers = nullptr;
};

/// Has a handler run whenever a client of a channel changes its state.
class VQEventSubscriber {
  public:
    template <auto handler, typename Owner>
    void subscribeFunction(VQChannelBase& channel, Owner* owner, RunLoop* loop) {
        fSource.init<handler>(owner);
        join(channel, loop);
    }

  private:
    friend VQClientBase;
    void join(VQChannelBase& channel, RunLoop* loop);

    RunLoopEventSource fSource;
    VQEventSubscriber* fNext = nullptr;
};

class VQClientBase {
  public:
    template <auto handler, typename Owner>
    void subscribe(Owner* owner, RunLoop* loop) {
        fSource.init<handler>(owner);
        loop->addEventSource(&fSource);
        attach();
    }
    /// Without a handler: for a client that looks at its slot when it needs to.
    void attach();

    void activate() { enter(State::active); }
    /// Hears of the data, if somebody else demands them.
    void setPassive() { enter(State::passive); }
    void deactivate() { enter(State::off); }
    void set(bool active) { enter(active ? State::active : State::off); }
    bool isActive() const { return fState == State::active; }

    // For the channel, which holds its lock.
    VQClientBase* next() const { return fNext; }
    void wake() {
        if (fState != State::off) fSource.signal();
    }

  protected:
    explicit VQClientBase(VQChannelBase& channel) : fChannel(channel) {}
    kor_lock& lock() const { return fChannel.fLock; }

    VQChannelBase& fChannel;

  private:
    enum class State : std::uint8_t { off, passive, active };
    void enter(State state);

    RunLoopEventSource fSource;
    State fState = State::off;
    VQClientBase* fNext = nullptr;
};

template <typename Datum>
class VQEventChannel;

template <typename Datum>
class VQEventClient : public VQClientBase {
  public:
    explicit VQEventClient(VQEventChannel<Datum>& channel) : VQClientBase(channel) {}

    Datum read() const {
        const kor_lock_guard guard(lock());
        return fSlot;
    }

  private:
    friend VQEventChannel<Datum>;
    void deliver(const Datum& datum) { fSlot = datum, wake(); }

    Datum fSlot{};
};

template <typename Datum>
class VQEventChannel : public VQChannelBase {
  public:
    void publish(const Datum& datum) {
        const kor_lock_guard guard(fLock);
        for (VQClientBase* client = fClients; client; client = client->next())
            static_cast<VQEventClient<Datum>*>(client)->deliver(datum);
    }
};

/// Keeps its latest samples, which each client reads at its own pace.
template <typename Sample, std::size_t N>
class VQSampleChannel : public VQChannelBase {
  public:
    void publish(const Sample& sample) {
        const kor_lock_guard guard(fLock);
        fRing.push(sample);
        ++fTotal;
        for (VQClientBase* client = fClients; client; client = client->next())
            client->wake();
    }

  private:
    template <typename, std::size_t>
    friend class VQRingReader;

    VQRing<Sample, N> fRing;
    std::uint64_t fTotal = 0;
};

template <typename Sample, std::size_t N>
class VQRingReader : public VQClientBase {
  public:
    explicit VQRingReader(VQSampleChannel<Sample, N>& channel) : VQClientBase(channel) {}

    /// A reader that has fallen behind goes on with the oldest sample that is left.
    std::optional<Sample> readNext(bool advance = true) {
        Sample sample;
        return take(&sample, 1, advance) ? std::optional(sample) : std::nullopt;
    }
    /// All of them or none.
    template <std::size_t count>
    bool read(std::array<Sample, count>& samples) {
        return take(samples.data(), count, true);
    }
    void skipToNewest() {
        const kor_lock_guard guard(lock());
        fRead = channel().fTotal;
    }
    /// Without what has gathered while it was off.
    void resume() {
        if (isActive()) return;
        skipToNewest();
        activate();
    }

  private:
    const VQSampleChannel<Sample, N>& channel() const {
        return static_cast<const VQSampleChannel<Sample, N>&>(fChannel);
    }
    bool take(Sample* samples, std::size_t count, bool advance) {
        // The total only grows, and each new sample wakes the reader: too few need no lock.
        if (__atomic_load_n(&channel().fTotal, __ATOMIC_RELAXED) - fRead < count) return false;
        const kor_lock_guard guard(lock());
        const std::uint64_t oldest = channel().fTotal - channel().fRing.size();
        fRead = std::max(fRead, oldest);
        for (std::size_t i = 0; i < count; ++i)
            samples[i] = channel().fRing[fRead - oldest + i];
        if (advance) fRead += count;
        return true;
    }

    std::uint64_t fRead = 0;
};
