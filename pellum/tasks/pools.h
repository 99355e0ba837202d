#pragma once
// All pools of kernel objects, in the order in which they stand on each other.

class CObject;

namespace pellum {

/// Starts the kernel (the caller goes on as its least urgent thread), builds the pools as large as
/// the profile says, and has a mutex guard the object tree.
void start_pools(CObject* parent);

} // namespace pellum
