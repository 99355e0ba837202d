#pragma once
// The command of an IO object, as it travels through the object's mailbox.

#include "pellum/filters/message.h"
#include "pellum/tasks/mailbox.h"

struct sCIOObjectCmd {
    pellum::Mailbox::Header mailbox;
    pellumMsg message; ///< of kind command; the handler may leave results in its arguments
};
static_assert(sizeof(sCIOObjectCmd) == 208);
static_assert(offsetof(sCIOObjectCmd, message) == 32);
static_assert(offsetof(sCIOObjectCmd, message.command.opcode) == 48);
static_assert(offsetof(sCIOObjectCmd, message.command.arguments) == 52);

/// Opcodes that every IO object knows; its own are all others.
enum class IOObjectOpcode : std::int32_t {
    die = -1,
    tear_down = -2,
    setup = -3,
    start = -5,
    stop = -6,
    bind_input = -7,       ///< pin, pipe
    bind_buffer_pool = -8, ///< pin, pool
    bind_output = -9,      ///< pin, pipe
    channel_start = -10,   ///< channel, first input, inputs
    channel_stop = -11,    ///< likewise
};
