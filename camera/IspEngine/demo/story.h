#pragma once

/// Runs as a task once the engine exists. False when something came out wrong.
bool tell_story();
