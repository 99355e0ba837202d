#pragma once
// What other tasks ask of the autofocus filter. Each operation waits until the filter has taken the
// command; with `now` it runs at once, otherwise with the next trigger. A query that fails leaves
// its caller's variables alone.

#include "camera/bases/DeferredCommands.h"
#include "camera/bases/af_commands.h"
#include "pellum/check.h"
#include "pellum/filters/CMultiFilter.h"

struct sAFMetaData;

class CAFBase : public CMultiFilter {
  public:
    using Commands = AlgorithmCommands<camera::ChannelHead>;

    CAFBase(const char* name, CObject* parent, int priority, std::size_t channels);

    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    void Stopped() override;

    virtual int Reset(std::size_t channel, bool now) {
        return Commands::Reset.send(*this, {channel, now});
    }
    virtual int UpdateSuspend(std::size_t channel, bool now) {
        return Commands::UpdateSuspend.send(*this, {channel, now});
    }
    virtual int UpdateResume(std::size_t channel, bool now) {
        return Commands::UpdateResume.send(*this, {channel, now});
    }
    virtual int PropertyWrite(std::size_t channel, std::uint32_t property, std::uint32_t value,
                              int timeout) {
        sCIOObjectCmd cmd = Commands::PropertyWrite.build(*this, {channel, true}, property, value);
        return Cmd(&cmd, timeout);
    }
    virtual int PropertyRead(std::size_t channel, std::uint32_t property, std::uint32_t* value) {
        PELLUM_CHECK(PRE, value != 0, return -1);
        return Commands::PropertyRead.send(*this, {channel, true}, property, value);
    }
    /// The filter's own stop doesn't tell: its partner's stream may have started it, too.
    int StreamEnded(std::size_t channel) {
        return af_command::StreamEnded.send(*this, {channel, true});
    }
    int WindowWeightSet(std::size_t channel, const std::uint8_t* weights, bool now) {
        return af_command::WindowWeightSet.send(
            *this, {channel, now}, *reinterpret_cast<const sAFWindowWeights*>(weights));
    }
    int WindowWeightGet(std::size_t channel, std::uint8_t* weights) {
        return af_command::WindowWeightGet.send(*this, {channel, true},
                                                reinterpret_cast<sAFWindowWeights*>(weights));
    }
    int SearchPositionSet(std::size_t channel, const sAFSearchPos* positions, bool now) {
        return af_command::SearchPositionSet.send(*this, {channel, now}, *positions);
    }
    int SearchPositionGet(std::size_t channel, sAFSearchPos* positions) {
        return af_command::SearchPositionGet.send(*this, {channel, true}, positions);
    }
    int EarlyOutParamSet(std::size_t channel, const sAFEarlyOutParams* params, bool now) {
        return af_command::EarlyOutParamSet.send(*this, {channel, now}, *params);
    }
    int EarlyOutParamGet(std::size_t channel, sAFEarlyOutParams* params) {
        return af_command::EarlyOutParamGet.send(*this, {channel, true}, params);
    }
    int OneShot(std::size_t channel, bool now) {
        return af_command::OneShot.send(*this, {channel, now});
    }
    int PeakPredictEnable(std::size_t channel, bool enable, bool now) {
        return af_command::PeakPredictEnable.send(*this, {channel, now}, enable);
    }
    int ManualPositionSet(std::size_t channel, std::uint32_t position, std::uint16_t value,
                          bool now) {
        return af_command::ManualPositionSet.send(*this, {channel, now}, value, position);
    }
    int FocusNowHintFWParamsSet(std::size_t channel, const sAFFocusNowHintFWParams* params,
                                bool now) {
        return af_command::FocusNowHintFWParamsSet.send(*this, {channel, now}, *params);
    }
    int FocusNowHintFWParamsGet(std::size_t channel, sAFFocusNowHintFWParams* params) {
        return af_command::FocusNowHintFWParamsGet.send(*this, {channel, true}, params);
    }
    int NewCBAFStatsParamsSet(std::size_t channel, const sAFNewCBAFStatsParams* params, bool now) {
        return af_command::NewCBAFStatsParamsSet.send(*this, {channel, now}, *params);
    }
    int NewCBAFStatsParamsGet(std::size_t channel, sAFNewCBAFStatsParams* params) {
        return af_command::NewCBAFStatsParamsGet.send(*this, {channel, true}, params);
    }
    int NewCBAFSearchParamsSet(std::size_t channel, const sAFNewCBAFSearchParams* params,
                               bool now) {
        return af_command::NewCBAFSearchParamsSet.send(*this, {channel, now}, *params);
    }
    int NewCBAFSearchParamsGet(std::size_t channel, sAFNewCBAFSearchParams* params) {
        return af_command::NewCBAFSearchParamsGet.send(*this, {channel, true}, params);
    }
    int PlintorParamsSet(std::size_t channel, const sAFPlintorParams* params, bool now) {
        return af_command::PlintorParamsSet.send(*this, {channel, now}, *params);
    }
    int PlintorParamsGet(std::size_t channel, sAFPlintorParams* params) {
        return af_command::PlintorParamsGet.send(*this, {channel, true}, params);
    }
    int FocusRangeRestrictionModeSet(std::size_t channel,
                                     const sAFFocusRangeRestrictionModeParams* params, bool now) {
        return af_command::FocusRangeRestrictionModeSet.send(*this, {channel, now}, *params);
    }
    int FocusRangeRestrictionModeGet(std::size_t channel,
                                     sAFFocusRangeRestrictionModeParams* params) {
        return af_command::FocusRangeRestrictionModeGet.send(*this, {channel, true}, params);
    }
    int FocusNowHintPreFlashFWGet(std::size_t channel, sAFFocusNowHintPreFlashFWParams* params) {
        return af_command::FocusNowHintPreFlashFWGet.send(*this, {channel, true}, params);
    }
    int AllocateAFHistoryBuffers(std::size_t channel, std::uint32_t count, bool now) {
        return af_command::AllocateAFHistoryBuffers.send(*this, {channel, now}, count);
    }

  protected:
    /// Takes a buffer of the channel's pool, without waiting, into outBuffer_. False: there is
    /// none.
    bool RequestOutputBuffer(std::size_t channel = 0);
    void ReleaseOutputBuffer();

    DeferredCommands commands_{this};
    CBuffer* outBuffer_ = nullptr;
    sAFMetaData* pSetting_ = nullptr; ///< what is in it
};
