#pragma once
// Small computations on what a sensor and its module say about themselves.

#include "camera/records/capture/messages.h"

#include <array>
#include <span>

/// `n` points over 16 bits: what is above `offset`, times `gain`. The offset is at least one
/// interval.
void GenerateRangeExpansionCurve(unsigned int* curve, unsigned int n, unsigned int offset,
                                 float gain);

namespace ic {

/// Moves defects (column in bits 0-12, row in 13-23) to where 2 x 2 binning puts them, sorted and
/// each once. Answers how many are left.
std::size_t bin_defects(std::span<std::uint32_t> defects);

/// Whether a configuration has the size, or only the shape, of the picture that a lens was measured
/// with.
bool has_calibrated_size(const sCameraCalibrationData& calibration,
                         const sSensorModeConfig& config);
bool has_calibrated_shape(const sCameraCalibrationData& calibration,
                          const sSensorModeConfig& config);
/// In the pixels of `current`; `calibrated` is the configuration that the lens was measured with.
std::array<double, 2> principal_point(const sCameraCalibrationData& calibration,
                                      const sSensorModeConfig& calibrated,
                                      const sSensorModeConfig& current);

inline constexpr std::size_t alignment_record_size = 31, alignment_identity_size = 24;
/// A camera's three angles, if the record is meant for the module with this identity; else zeros.
std::array<float, 3>
alignment_angles(std::span<const std::uint8_t, alignment_record_size> record,
                 std::span<const std::uint8_t, alignment_identity_size> identity);

} // namespace ic

/// Reads numbers that are set apart by blanks: integers with base 0, floats with base 10. Answers
/// how many were followed by a blank; 0 for a comment.
int ParseScriptCmd(const char* line, void* values, int maxCount, int base);
