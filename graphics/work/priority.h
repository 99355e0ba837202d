#pragma once
// Which channel goes first. On the main thread.

#include "graphics/core/shared.h"

namespace graphics {

wire::PriorityTable& priorities(DataMaster kind);
/// Once in the table's life.
void kqoPriorityTableInit(wire::PriorityTable& table);
void kqoPriorityInsert(wire::PriorityTable& table, wire::Channel* channel);
/// At every progress check: forgets old costs and takes turns among channels.
void kqoPriorityTick(wire::PriorityTable& table, DataMaster kind);

} // namespace graphics
