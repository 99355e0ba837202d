#pragma once
// The tele camera's lens passes less light than the wide one's, so it needs more exposure. A host
// may set both figures, until its cameras' session ends.

/// What it gets more while the two run in step.
inline constexpr float tele_exposure_ratio = 2.8286f;
/// What it gets more in a burst for which both cameras' exposures are computed.
inline constexpr float tele_sensitivity = 1.7535f;
