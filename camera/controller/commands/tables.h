#pragma once
// The handlers of channel commands, by subject. Each generation's ChannelCommand() names the tables
// that it searches.

#include "camera/controller/ChannelCall.h"

class CDSControllerCresk;
class CDSControllerFiske;

namespace camera {

/// False where the channel lacks the filter that a command is for.
bool is_valid_for(const wire::CommandRow* row, const sDSCChannelInfo& chDescr);

/// A face identification, for all filters that take part in it.
int identification_end(CDSControllerBase& controller, const sDSCChannelInfo& chDescr);

using BaseCall = ChannelCall<CDSControllerBase>;
HostHandlers<BaseCall> buffer_commands();
HostHandlers<BaseCall> color_commands();
HostHandlers<BaseCall> configuration_commands();
HostHandlers<BaseCall> distortion_commands();
HostHandlers<BaseCall> face_commands();
HostHandlers<BaseCall> focus_commands();
HostHandlers<BaseCall> group_commands();
HostHandlers<BaseCall> exposure_commands();
HostHandlers<BaseCall> lens_commands();
HostHandlers<BaseCall> lens_loop_commands();
HostHandlers<BaseCall> light_commands();
HostHandlers<BaseCall> link_commands();
HostHandlers<BaseCall> metadata_commands();
HostHandlers<BaseCall> module_commands();
HostHandlers<BaseCall> output_commands();
HostHandlers<BaseCall> reprocess_commands();
HostHandlers<BaseCall> sensor_commands();
HostHandlers<BaseCall> still_commands();
HostHandlers<BaseCall> white_balance_commands();

using CreskCall = ChannelCall<CDSControllerCresk>;
HostHandlers<CreskCall> block_commands();
HostHandlers<CreskCall> knob_commands();
HostHandlers<CreskCall> manual_commands();
HostHandlers<CreskCall> mode_commands();
HostHandlers<CreskCall> focus_window_commands();
HostHandlers<CreskCall> bracket_commands();
HostHandlers<CreskCall> metering_commands();
HostHandlers<CreskCall> projector_commands();
HostHandlers<CreskCall> retired_commands();
HostHandlers<CreskCall> scaler_commands();
HostHandlers<CreskCall> shading_commands();
HostHandlers<CreskCall> tone_commands();
HostHandlers<CreskCall> statistics_commands();
HostHandlers<CreskCall> ycc_output_commands();
HostHandlers<CreskCall> zoom_commands();

using FiskeCall = ChannelCall<CDSControllerFiske>;
HostHandlers<FiskeCall> fiske_commands();
HostHandlers<FiskeCall> general_process_commands();
HostHandlers<FiskeCall> vision_commands();

/// For commands that this generation takes without having anything to do.
inline constexpr auto accept = [](auto&) { return 0; };
/// And for those that it can't do.
inline constexpr auto decline = [](auto&) { return -1; };

} // namespace camera
