#pragma once
// What the host reads in its terminal after a crash: the reason, the calls and the registers.

#include "pellum/types.h"

struct kor_frame;

namespace korvo {

/// Null: nothing is printed.
extern PellumPrinter exception_printer;

} // namespace korvo

/// The kernel calls this after its crash log.
void KOR_platform_crashlog_complete(const kor_frame* frame);
