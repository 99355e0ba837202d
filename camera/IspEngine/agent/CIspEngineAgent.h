#pragma once
// The filter through which the host's own work reaches the ISP engine. The base has its commands.

#include "camera/bases/command.h"
#include "camera/records/capture/messages.h"
#include "camera/wire/general_process.h"
#include "pellum/check.h"
#include "pellum/filters/CMultiFilter.h"

enum eCIspEngineAgentInput : std::uint32_t {
    CISPENGINEAGENT_INPUT_STRIP,   ///< eStripJobBuffer
    CISPENGINEAGENT_INPUT_GENERIC, ///< one buffer, with an sGeneralProcessGPInfo
    CISPENGINEAGENT_INPUT_TOT
};
enum eCIspEngineAgentOutput : std::uint32_t {
    CISPENGINEAGENT_OUTPUT_FRAME,
    CISPENGINEAGENT_OUTPUT_BES, ///< these two lead to its own workers
    CISPENGINEAGENT_OUTPUT_VISION,
    CISPENGINEAGENT_OUTPUT_TOT
};

class CIspEngineAgent : public CMultiFilter {
  public:
    using u32 = std::uint32_t;
    enum Property : u32 {
        PROPERTY_VISION_DUAL_BANK = 0x5201,
        PROPERTY_STATISTICS = 0x5202, ///< 0 resets them, all else prints them
        PROPERTY_KEY_FILE_TEST = 0x5203,
    };

    /// The number that the controller has given the newest warp that has been taken up. It doesn't
    /// go through the agent's task, which stands still just when many warps wait.
    virtual int StripProcessingFrameCntGet(u32* count) const = 0;

    // --- for other tasks; they wait until the agent's task has done it ---
    int PropertyWrite(std::size_t ch, u32 id, u32 value) {
        return propertyWrite.send(*this, {ch, true}, id, value);
    }
    /// For the warps to come, until one brings its own.
    int StripProcessingCompressConfigSet(const sCIspCmdChGeneralProcessCompressConfig* config) {
        return compressConfigSet.send(*this, {0, true}, config);
    }
    /// Has no effect: the engine chooses the banks.
    int RegisterBankOpModeSet(std::size_t ch, eBankOpMode mode) {
        PELLUM_CHECK_TEXT(PRE, "ch < inchannels", ch < in_.channels);
        return bankOpModeSet.send(*this, {ch, true}, mode);
    }

  protected:
    using Head = camera::ChannelHead;
    static constexpr camera::Command<Head, eBankOpMode> bankOpModeSet{7};
    static constexpr camera::Command<Head, u32, u32> propertyWrite{12};
    static constexpr camera::Command<Head, const sCIspCmdChGeneralProcessCompressConfig*>
        compressConfigSet{19};

    CIspEngineAgent(const char* name, CObject* parent, int priority, std::size_t channels)
        : CMultiFilter(name, parent, priority, channels, channels, 1, 1, CISPENGINEAGENT_INPUT_TOT,
                       CISPENGINEAGENT_OUTPUT_TOT, 1) {}
};
