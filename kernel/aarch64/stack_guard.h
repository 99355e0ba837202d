#pragma once

/// Only code that no checked function has called may do this.
void _kor_stack_guard_init();
