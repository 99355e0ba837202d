// Which channels run a command, and the handlers that every generation has.

#include "camera/controller/commands/tables.h"
#include "camera/system/CSystemConfigurator.h"

namespace wire = camera::wire;

// A command without a row passes as valid. ChannelCommand relies on this: an unknown command gets
// past the check and is then reported as unknown, instead of being ignored as unsuitable.
bool camera::is_valid_for(const wire::CommandRow* row, const sDSCChannelInfo& chDescr) {
    if (row == nullptr) return true;
    return !(row->is(wire::awb) && chDescr.hAWB == nullptr) &&
           !(row->is(wire::af) && !chDescr.afAvailable);
}
using camera::is_valid_for;

namespace {

// A capture preparation concerns the statistics only if its type is 1. The cast is reached only
// once the id has shown which structure follows the header.
bool is_for_statistics_master(const wire::CommandRow& row, const sCIspControllerCmdHdrCh* header) {
    return row.is(wire::stats_master) &&
           (row.id != CISP_CMD_CH_COMMAND_CAPTURE_PREPARE ||
            reinterpret_cast<const sCIspCmdChCommandCapturePrepare*>(header)->type == 1);
}

} // namespace

// Fills the list with the channels that shall run a command and returns their number; 0 means that
// none does. In a rear group the master comes first, followed by the other members in channel
// order.
std::size_t
CDSControllerBase::MultiChannelCommandCheck(const sCIspControllerCmdHdrCh* pChHdr,
                                            std::span<std::size_t, MAX_CH_PER_SYNCGROUP> channels) {
    const wire::CommandRow* const row = wire::find(pChHdr->id);
    // Stored before any return, so a command that is unknown, or comes while no channels are in
    // step, still goes to the channel it names.
    const std::size_t addressed = channels[0] = pChHdr->dest.channel;
    if (!msSyncActive || row == nullptr) return 1;
    const bool toWide = UseWideAsStats3AMaster() && is_for_statistics_master(*row, pChHdr);
    if (!pChHdr->dest.group) {
        if (toWide && camera::is_rear(addressed)) channels[0] = WIDE_CAM_CH;
        return 1;
    }

    std::size_t master = CSystemConfigurator::MasterChannelGet(addressed);
    // The front cameras are a fixed pair, so the second channel is simply the other one. They need
    // neither the mask nor the check of each member.
    if (!camera::is_rear(master)) {
        channels[0] = master;
        channels[1] = master == RGB_CAM_CH ? IR_CAM_CH : RGB_CAM_CH;
        return row->is(wire::group) ? 2 : 1;
    }
    if (toWide || row->is(wire::master)) master = WIDE_CAM_CH;
    std::size_t count = 0;
    // A command marked for the master goes to it unchecked. Otherwise the master can drop out, and
    // the other members may still run a group command.
    if (row->is(wire::master) || is_valid_for(row, channelInfo[master])) channels[count++] = master;

    if (row->is(wire::group)) {
        const std::uint32_t all = SyncGroupMask(master), named = pChHdr->dest.chBitMask;
        // One foreign channel refuses the whole command: a group of 0x3 with a mask of 0x5 leaves
        // 0x4. Nothing runs then, although the list's first entry is already filled.
        if ((named & ~all) != 0) {
            Refuse(channelInfo[addressed], "the mask names channels outside the group");
            return 0;
        }
        // An empty mask means the whole group.
        const std::uint32_t mask = named != 0 ? named : all;
        PELLUM_MESSAGE(debugLevel_, "groupID %d mask %x chBitMask %x", groups.syncGroupID[master],
                       mask, named);
        for (const Channel& member : Channels()) {
            // The master was dealt with above; without this test it could run the command twice.
            if (!camera::has_channel(mask, member.id) || member.id == master) continue;
            if (is_valid_for(row, member)) channels[count++] = member.id;
            PELLUM_MESSAGE(debugLevel_, "chTot %zu mask %x ch %d", count, mask >> member.id,
                           static_cast<int>(member.id));
        }
    }
    if (count == 0)
        PELLUM_ERROR(debugLevel_, "MultiChannelCommandCheck chTot=0! id = 0x%x", row->id);
    return count;
}

int CDSControllerBase::ChannelCommand(uCIspCmd* cmd, std::uint32_t insize, std::uint32_t* outsize,
                                      std::uint32_t* status, bool) {
    *status = 0;
    const std::uint16_t id = cmd->hdr.id;
    const auto* const handler = camera::find_handler<camera::BaseCall>(
        {
            camera::buffer_commands(),        camera::color_commands(),
            camera::configuration_commands(), camera::distortion_commands(),
            camera::face_commands(),          camera::focus_commands(),
            camera::group_commands(),         camera::exposure_commands(),
            camera::lens_commands(),          camera::lens_loop_commands(),
            camera::light_commands(),         camera::link_commands(),
            camera::metadata_commands(),      camera::module_commands(),
            camera::output_commands(),        camera::reprocess_commands(),
            camera::sensor_commands(),        camera::still_commands(),
            camera::white_balance_commands(),
        },
        id);
    // Only a command for a bus may name a channel that doesn't exist.
    Channel& chDescr = channelInfo[std::min<std::size_t>(cmd->chHdr.dest.channel, chTot - 1)];
    // Tested before the handler, so an unsuitable command counts as done, with 0 returned and a
    // status of 0. Only one that has no handler gives -1.
    if (!is_valid_for(wire::find(id), chDescr)) {
        PELLUM_WARNING(debugLevel_, "Cmd %hu is not valid for channel %zu\n", id, chDescr.id);
        return 0;
    }
    if (handler == nullptr) {
        PELLUM_ERROR(debugLevel_, "[%s] CMD = %#04x: UNKNOWN COMMAND\n", NameGet(), id);
        return -1;
    }
    camera::BaseCall call{*this, chDescr, *cmd, insize, *outsize, *status};
    return handler->run(call, *cmd);
}
