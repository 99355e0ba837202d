#pragma once
// The processor's performance monitor: counter 0 counts cycles, counters 2 to 9 the events that
// they are told. Nothing is locked: the debug agent's task is the only one to call.

inline constexpr unsigned pmuCounterProgrammableFirst = 2;
constexpr unsigned pmuCounterProgrammableTotal() { return 8; }

void pmuEnable();
void pmuDisable();
/// Bit 31 for the cycles, else the counter's number.
unsigned pmuOverflowRead();

inline void pmuCycleDivider(unsigned) {} ///< this processor's is fixed
void pmuCounterCycleReset();
void pmuCounterCycleStart();
void pmuCounterCycleStop();
unsigned pmuCounterCycleRead();

// Events have the architecture's common numbers. Other counters than 2 to 9 have event 0 for good.
void pmuCounterProgrammableConfig(unsigned counter, unsigned event);
unsigned pmuCounterProgrammableEventCurrent(unsigned counter);
const char* pmuCounterProgrammableString(unsigned counter); ///< the name of its event

// For counters 0 to 9; others rest at 0.
void pmuCounterProgrammableReset(); ///< all
void pmuCounterProgrammableStart(unsigned counter);
void pmuCounterProgrammableStop(unsigned counter);
unsigned pmuCounterProgrammableRead(unsigned counter);
