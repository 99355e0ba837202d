#pragma once
// What other tasks ask of the white-balance filter. Each operation waits until the filter has taken
// the command; with `now` it runs at once, otherwise with the next trigger. A query that fails
// leaves its caller's variables alone.

#include "camera/bases/CAMFBase.h"
#include "camera/bases/awb_commands.h"
#include "pellum/check.h"

enum eCAWBOutput : std::uint32_t { CAWB_OUTPUT_0 = 0, CAWB_OUTPUT_1 = 1 };

class CAWBBase : public CAMFBase {
  public:
    CAWBBase(const char* name, CObject* parent, int priority, std::size_t channels);

    bool ChannelInMF(std::size_t ch) const override { return ch < channelCount_; }

    virtual int HRUpdateSuspend(std::size_t channel, bool now) {
        return awb_command::HRUpdateSuspend.send(*this, At(channel, now));
    }
    virtual int HRUpdateResume(std::size_t channel, bool now) {
        return awb_command::HRUpdateResume.send(*this, At(channel, now));
    }
    virtual int HRParamSet(std::size_t channel, void* params, bool now) {
        return awb_command::HRParamSet.send(*this, At(channel, now), params);
    }
    virtual int BracketingParamsSet(std::size_t channel, const sAWBBracketingParams* pParams,
                                    bool now) {
        const camera::ChannelHead head = At(channel, now);
        PELLUM_CHECK(PRE, pParams != 0, return -1);
        return awb_command::BracketingParamsSet.send(*this, head, *pParams);
    }
    virtual int Manual2ndGainSet(std::size_t channel, const sCAWBManual2ndGain* gain, bool now) {
        return awb_command::Manual2ndGainSet.send(*this, At(channel, now), *gain);
    }
    virtual int Current2ndGainGet(std::size_t channel, std::uint32_t* red, std::uint32_t* green,
                                  std::uint32_t* blue) {
        return awb_command::Current2ndGainGet.send(*this, At(channel, true), red, green, blue);
    }
    int ManualCCTSet(std::size_t channel, const sCAWBManualCCT* cct, bool now) {
        return awb_command::ManualCCTSet.send(*this, At(channel, now), *cct);
    }
    int CurrentCCTGet(std::size_t channel, std::uint32_t* value) {
        const camera::ChannelHead head = At(channel, true);
        PELLUM_CHECK(PRE, value != 0, return -1);
        return awb_command::CurrentCCTGet.send(*this, head, value);
    }
    int ManualCCTRangeGet(std::size_t channel, std::uint32_t* minimum, std::uint32_t* maximum) {
        return awb_command::ManualCCTRangeGet.send(*this, At(channel, true), minimum, maximum);
    }
    int ManualWBGainSet(std::size_t channel, const sCAWBManualWBGain* gain, bool now) {
        return awb_command::ManualWBGainSet.send(*this, At(channel, now), *gain);
    }
    int ManualColorCalGainSet(std::size_t channel, const sCAWBManualColorCalGain* gain, bool now) {
        return awb_command::ManualColorCalGainSet.send(*this, At(channel, now), *gain);
    }
    int PreflashRunCntSet(std::size_t channel, std::uint8_t first, std::uint8_t second, bool now) {
        return awb_command::PreflashRunCntSet.send(*this, At(channel, now), first, second);
    }
    int GainsUnderFlashSet(std::size_t channel, const sBTRGB16* gains, bool now) {
        return awb_command::GainsUnderFlashSet.send(*this, At(channel, now), *gains);
    }
    int MultiCamSessionSet(std::size_t channel, std::uint8_t maxNumCh, const std::uint8_t* groups) {
        PELLUM_CHECK(ASSERT, maxNumCh <= CAWB_MAX_CAM_TOT);
        return awb_command::MultiCamSessionSet.send(*this, {channel, true},
                                                    Session(maxNumCh, groups));
    }

  protected:
    /// Posts outMsg_ without waiting. -1: it wasn't delivered.
    int OutputData(std::size_t ch, eCAWBOutput output);

    const std::size_t channelCount_;
};
