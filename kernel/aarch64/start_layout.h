#pragma once
// The head of the start record, for assembler and C++ alike.

#define START_TABLES 0
#define START_VECTORS 16 /* followed by the system control register */
#define START_RESUME 32
