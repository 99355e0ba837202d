#include "camera/common/controller/default_tunables.h"

// The engine has no default image yet.
bool DefaultHWRegTunablesApply(unsigned int) { return false; }
