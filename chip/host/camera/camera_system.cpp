/*
 * Wires the chip's models, the board and the host together, then boots the firmware or takes it
 * through a loss of power. Members are built from earlier ones, so their order in the class
 * matters.
 */
#include "chip/host/camera/camera_system.h"

namespace chip {

CameraSystem::CameraSystem(Coprocessor& coprocessor, const sVersionRecord& image,
                           std::uint32_t board_id)
    : wrapper(coprocessor), board(coprocessor, wrapper), cameras(board, board_id),
      host(coprocessor, {wrapper.scratch(), wrapper.doorbells()}, image),
      camera(host), offer{.platform = board_id} {}

bool CameraSystem::boot() {
    constexpr std::uint64_t mailbox = 0x23B700000; // CameraBoard::performance_manager, from outside
    // Commands need running firmware, so the host starts first; a failure skips the rest.
    return host.start(offer) &&
           camera.ask<CISP_CMD_SET_ISP_PMU_BASE>({.base = IspPowerManager::address}) &&
           camera.ask<CISP_CMD_PMP_CTRL_SET>(
               {.clock = {mailbox, mailbox + 4, 0}, .bandwidth = {mailbox + 8, mailbox + 12, 0}});
}

bool CameraSystem::sleep(const std::function<void()>& meanwhile) {
    return camera.sleep([&] {
        wrapper.reset();
        board.power_manager().sleep();
        board.isp().reset();
        meanwhile();
    });
}

} // namespace chip
