#pragma once
// What both ports do between the first instruction and the application's main.

#include "kernel/memory/translation_tables.h"

/// The kernel's services that need no threads: from the page tables on, in order.
void _kor_start_services(const kor_translation_tables& tables);
