#pragma once
// The base of the filters that compute something for several channels: exposure, white balance.
//
// Its operations are commands for other tasks, which wait until the filter has taken them. With
// `now` it runs them at once, otherwise with the next trigger.

#include "camera/bases/DeferredCommands.h"
#include "camera/bases/algorithm_commands.h"
#include "pellum/filters/CMultiFilter.h"

class CAMFBase : public CMultiFilter {
  public:
    using Commands = AlgorithmCommands<camera::ChannelHead>;

    CAMFBase(const char* name, CObject* parent, int priority, std::size_t inchannels,
             std::size_t outchannels, std::size_t inports, std::size_t outports,
             std::size_t portInputs, std::size_t portOutputs, std::size_t portBuffPools);

    virtual int Reset(std::size_t ch, bool now) { return Commands::Reset.send(*this, At(ch, now)); }
    virtual int UpdateSuspend(std::size_t ch, bool now) {
        return Commands::UpdateSuspend.send(*this, At(ch, now));
    }
    virtual int UpdateResume(std::size_t ch, bool now) {
        return Commands::UpdateResume.send(*this, At(ch, now));
    }
    virtual int PropertyWrite(std::size_t ch, std::uint32_t property, std::uint32_t value,
                              int timeout);
    virtual int PropertyRead(std::size_t ch, std::uint32_t property, std::uint32_t* value);
    virtual int ProcessFreqSet(std::size_t ch, std::uint16_t freq, bool now) {
        return Commands::ProcessFreqSet.send(*this, At(ch, now), freq);
    }
    /// Whether the channel is one of this filter's.
    virtual bool ChannelInMF(std::size_t ch) const = 0;

    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;

  protected:
    /// What a command to one of the filter's channels starts with.
    camera::ChannelHead At(std::size_t ch, bool now) const;
    /// From the groups of the first channels.
    static MultiCamSession Session(std::size_t channels, const std::uint8_t* groups);

    DeferredCommands commands_{this};
    pellumMsg outMsg_ = {};
    std::uint16_t processFreq_ = 1; ///< the algorithm runs for every so many frames
};
