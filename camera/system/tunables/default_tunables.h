#pragma once

/// Writes a mode's tunables into the register image that all others start from. False when there is
/// no such image yet.
bool DefaultHWRegTunablesApply(unsigned int mode);
