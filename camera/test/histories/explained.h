#pragma once
// What a camera mustn't be blamed for: it may well do what it is told.

#include <span>
#include <string>

namespace camera::test {

/// Whether one of these orders is meant to change this, as an Onlooker has named it, to this value.
/// An order is told as it was answered: "wide CISP_CMD_CH_AE_STOP: done".
bool is_meant(std::span<const std::string> orders, const std::string& name,
              const std::string& value);

} // namespace camera::test
