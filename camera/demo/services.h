#pragma once

#include "chip/host/pellum/command_sender.h"

/// A procedure, a file and traces on their way to the host; workers; the task profiler.
bool show_services(chip::PellumHost& host, chip::CommandSender& io);
