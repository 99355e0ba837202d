// The board's wiring, and the few things in it that change while the camera is on.

#include "camera/system/CSystemConfigurator.h"

#include "camera/system/boards.h"
#include "pellum/check.h"
#include "platform/lindu/CPlatformISRManager.h"

#include <algorithm>
#include <new>

using camera::this_board;

namespace {

template <typename Record>
Record* copy_of(std::span<const Record> table) {
    auto* const copy = new (std::nothrow) Record[table.size()];
    if (copy != nullptr) std::ranges::copy(table, copy);
    return copy;
}

sVirtualChannel& camera_of(unsigned long channel) {
    PELLUM_CHECK_TEXT(ASSERT, "channel < totVCs", channel < CSystemConfigurator::totVCs);
    return CSystemConfigurator::vcList[channel];
}

/// Null for a camera that is on its own.
sMultiChannel* group_of(unsigned long channel) {
    const std::int32_t group = camera_of(channel).multiChannel;
    return group < 0 ? nullptr : &CSystemConfigurator::multiChannelList[group];
}

template <typename Value>
Value of_channel(const camera::Board::ByChannel<Value>& values, unsigned long ch) {
    PELLUM_CHECK(ASSERT, ch <= 3);
    return values[ch];
}

} // namespace

void CSystemConfigurator::ChannelMappingInit() {
    const camera::Board& board = this_board();
    if (board.interrupts_on_input_5)
        static_cast<CPlatformISRManager*>(CISRManager::Instance())->SetExtIntSource(5);
    ChannelMappingDeinit();
    vcList = copy_of(board.cameras);
    PELLUM_CHECK(ASSERT, vcList != NULL);
    multiChannelList = copy_of(board.groups);
    PELLUM_CHECK(ASSERT, multiChannelList != NULL);
    totVCs = board.cameras.size();
    totMultiChannels = board.groups.size();
    AssignMultiChannelToVC();
}

void CSystemConfigurator::ChannelMappingDeinit() {
    totVCs = totMultiChannels = 0;
    delete[] vcList;
    vcList = nullptr;
    delete[] multiChannelList;
    multiChannelList = nullptr;
}

void CSystemConfigurator::AssignMultiChannelToVC() {
    PELLUM_CHECK(PRE, totVCs > 0);
    std::size_t totVCsInMulti = 0;
    for (std::size_t index = 0; index < totMultiChannels; ++index)
        for (std::size_t sub = 0; sub < multiChannelList[index].totSubChannels; ++sub) {
            PELLUM_CHECK(ASSERT, -1 != multiChannelList[index].subChannels[sub]);
            ++totVCsInMulti;
            PELLUM_CHECK(ASSERT, totVCsInMulti <= totVCs);
            camera_of(multiChannelList[index].subChannels[sub]).multiChannel =
                static_cast<std::int32_t>(index);
        }
}

const sConnectivities* CBoardServices::ConnectivitiesGet(int vc) {
    PELLUM_CHECK(ASSERT, vc != -1);
    PELLUM_CHECK_TEXT(ASSERT, "(size_t)vc < totVCs",
                      static_cast<std::size_t>(vc) < CSystemConfigurator::totVCs);
    return &CSystemConfigurator::vcList[vc].connectivities;
}

void CSystemConfigurator::SifInterfaceUpdate(unsigned long channel, int sif) {
    camera_of(channel).connectivities.sif = sif;
}

void CSystemConfigurator::MasterChannelSet(unsigned long channel, unsigned long master) {
    if (sMultiChannel* const group = group_of(channel))
        group->master = static_cast<std::int32_t>(master);
}

void CSystemConfigurator::Master3AChannelSet(unsigned long channel, unsigned long master) {
    if (sMultiChannel* const group = group_of(channel))
        group->master3A = static_cast<std::int32_t>(master);
}

unsigned long CSystemConfigurator::MasterChannelGet(unsigned long channel) {
    const sMultiChannel* const group = group_of(channel);
    const std::int32_t master = group != nullptr ? group->master : -1;
    return master == -1 ? channel : static_cast<unsigned long>(master);
}

void CBoardServices::GetDeviceSMBRegisterMap(unsigned long ch, sSMBSetupRegs* setup) {
    *setup = of_channel(this_board().buses, ch);
}

std::uint32_t CBoardServices::GetDeviceSensorResetMap(unsigned long ch) {
    return of_channel(this_board().reset_lines, ch);
}

std::uint32_t CBoardServices::GetDeviceSensorClockMap(unsigned long ch) {
    return of_channel(this_board().clock_lines, ch);
}

std::uint32_t CBoardServices::GetDeviceStrobeNTCVoltageMap() { return this_board().strobe_ntc_mV; }
