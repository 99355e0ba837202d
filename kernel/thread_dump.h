#pragma once
// Every thread with its state and call chain, for the crash log.

/// Makes the dump part of crash logs, the first time it is called.
void _kor_thread_dump_register();
