#pragma once
// The base of the filters that compute something for one channel: tone curve, local tone mapping,
// lens shading, depth histogram.
//
// Its operations are commands for other tasks, which wait until the filter has taken them. With
// `now` it runs them at once, otherwise with the next trigger.

#include "camera/bases/DeferredCommands.h"
#include "camera/bases/algorithm_commands.h"
#include "pellum/filters/CFilter.h"

class CAFilterBase : public CFilter {
  public:
    using Commands = AlgorithmCommands<camera::NowHead>;

    CAFilterBase(const char* name, CObject* parent, int priority, int inputs, int outputs,
                 int pools);

    virtual int Reset(bool now) { return Commands::Reset.send(*this, {now}); }
    virtual int UpdateSuspend(bool now) { return Commands::UpdateSuspend.send(*this, {now}); }
    virtual int UpdateResume(bool now) { return Commands::UpdateResume.send(*this, {now}); }
    virtual int PropertyWrite(std::uint32_t property, std::uint32_t value, int timeout);
    virtual int PropertyRead(std::uint32_t property, std::uint32_t* value);
    int ProcessFreqSet(std::uint16_t freq, bool now) {
        return Commands::ProcessFreqSet.send(*this, {now}, freq);
    }

    void DataProcessor(std::size_t pin, std::size_t size, void* data) override;
    using CObject::Info;
    int Info() const override;

  protected:
    DeferredCommands commands_{this};
    pellumMsg outMsg_ = {};
    bool bUpdateSuspended_ = false; ///< the algorithm keeps its last result
    std::uint16_t processFreq_ = 1; ///< it runs for every so many frames
};
