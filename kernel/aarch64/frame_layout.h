#pragma once
// The register frame's layout for the assembler; frame.h holds the same for C++ and checks it.

#define FRAME_X(n) ((n)*8)
#define FRAME_SP 248
#define FRAME_PC 256
#define FRAME_PSTATE 264
#define FRAME_FP_ENABLE 272
#define FRAME_FPSR 280
#define FRAME_FPCR 288
#define FRAME_Q(n) (296 + (n)*16)
#define FRAME_FAULT_ADDRESS 808
#define FRAME_FAULT_PHYSICAL 816
#define FRAME_SYNDROME 824
#define FRAME_SIZE 828

/// Level 1 on the thread stack pointer. A thread that gives up the processor does so with IRQ
/// masked, one that is interrupted had it unmasked: bit 7 tells the two kinds of frames apart.
#define PSTATE_THREAD 0x04
#define PSTATE_IRQ_MASKED_BIT 7
#define PSTATE_SWITCHED_AWAY (PSTATE_THREAD | (1 << PSTATE_IRQ_MASKED_BIT))
