#pragma once

/// Threads of several priorities use everything at once while timers interrupt them anywhere.
void everything_holds_under_load();
