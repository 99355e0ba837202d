#pragma once

#include "chip/devices/camera/camera_board.h"
#include "chip/host/pellum/command_sender.h"

/// Powers the camera on, has the firmware tell what it has found, and powers it off again.
bool show_board(chip::CameraBoard& board, chip::PellumHost& host, chip::CommandSender& io);
