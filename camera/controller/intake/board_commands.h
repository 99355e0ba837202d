#pragma once
// The system commands that concern the board alone: its power, its clocks and its buses.

#include "camera/controller/CommandGate.h"
#include "camera/controller/handlers.h"

class CDualStreamControllerBase;
class CSystemConfigurator;

namespace camera {

struct BoardCall {
    const CDualStreamControllerBase& controller; ///< which prints
    CSystemConfigurator& board;
    const CommandGate& gate;
};

HostHandlers<BoardCall> board_commands();

} // namespace camera
