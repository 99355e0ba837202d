/*
 * Numbers the time machine's commands and properties and lists the argument types of each command.
 * The public methods send through these objects, and CmdProcessor binds its handlers through the
 * same ones, so both ends share one description of the arguments. Those wrapped in Answer are
 * written by the handler for the caller. Properties have no command of their own: their ids travel
 * as the first argument of PropertyWrite and PropertyRead.
 */
#pragma once
// The time machine's commands and properties.

#include "camera/bases/command.h"
#include "camera/records/capture/messages.h"
#include "camera/records/capture/stills.h"
#include "camera/wire/general_process_commands.h"

enum eTimeMachineProperty : std::uint32_t {
    ISP_PROPERTY_TM_ATTACH_OLD_FRAME = 0x0D00, ///< previews take along the frame that they evict
    ISP_PROPERTY_TM_MS_SYNC_ENABLE = 0x0D01,
    ISP_PROPERTY_TM_MULTIPASS_PACING = 0x0D02,
    ISP_PROPERTY_TM_STORED_FLAG = 0x0D03,
    ISP_PROPERTY_TM_FLASH_MULTIPASS = 0x0D04, ///< can only be written, as can the next two
    ISP_PROPERTY_TM_SUSPEND_QUEUE = 0x0D05,   ///< until the next frame with a trigger
    ISP_PROPERTY_TM_ENQUEUE_ALL = 0x0D06,
    ISP_PROPERTY_TM_MULTICAM_SYNC_MASK = 0x0D07,
    ISP_PROPERTY_TM_NEW_BURST = 0x0D08, ///< the history has nothing for it yet
};

namespace tm_command {

using camera::Answer;
using u16 = std::uint16_t;
using u32 = std::uint32_t;
using u64 = std::uint64_t;
template <typename... Arguments>
using Command = camera::Command<camera::ChannelHead, Arguments...>;

// The number is the opcode by which CmdProcessor finds the handler, so no two commands may share
// one.
inline constexpr Command<> Reset{0};
inline constexpr Command<u32, u32> PropertyWrite{1};
inline constexpr Command<u32, Answer<u32>> PropertyRead{2};
inline constexpr Command<eBankOpMode> RegisterBankOpModeSet{3};
inline constexpr Command<u16, u16> DepthSet{4};
inline constexpr Command<Answer<u32>, sTimeMachineSnapShot> SnapShot{5};
inline constexpr Command<eGeneralProcessingType, Answer<u16>, Answer<u32>>
    GeneralProcessSessionStart{6};
inline constexpr Command<u16, Answer<u16>, Answer<u32>> GeneralProcessSessionStop{7};
inline constexpr Command<> FlushCapturedFrames{8};
inline constexpr Command<eTimeMachineCaptureMode> CaptureConfig{9};
inline constexpr Command<> FlushMasterSlaveSyncFrames{10};
inline constexpr Command<u32> MSControlEnable{11};
inline constexpr Command<u16> SuspendQueue{12};
inline constexpr Command<Answer<u64>, Answer<u64>> PTSRangeGet{13};
inline constexpr Command<bool> LockLTM{14};
inline constexpr Command<> CmdReleaseInternalBuffers{15};
inline constexpr Command<eTimeMachineSlaveCamProcMode> SlaveCameraProcessingConfig{16};
inline constexpr Command<const sCIspBracketingTuningInfo*> BracketingTuningSet{17};
inline constexpr Command<bool, bool> PDEEnable{18};
inline constexpr Command<bool, bool> EnqueueFrameEnable{19};
inline constexpr Command<> Awake{20};
// One past the highest opcode, which is 20. It sizes the handler table, so a command added at the
// end has to raise it.
inline constexpr std::size_t total = 21;

} // namespace tm_command
