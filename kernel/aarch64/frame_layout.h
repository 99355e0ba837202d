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

/// Level 1 on the thread stack pointer, nothing masked.
#define PSTATE_THREAD 0x04
/// In the word of the floating-point status, which has 32 bits: the thread gave up the processor by
/// a call and kept only what outlives one.
#define FRAME_SWITCHED_BIT 63
