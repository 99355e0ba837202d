#pragma once

struct kor_frame;

/// The platform's. Called with interrupts masked when the log of the first crash is complete, also
/// where there was no memory for one. The frame is null unless an exception was the reason.
using kor_crashlog_hook = void (*)(const kor_frame* frame);
extern kor_crashlog_hook _kor_crashlog_complete;
