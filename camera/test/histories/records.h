#pragma once
// Commands as words, for whoever sends any of them without knowing its record.

#include "camera/test/histories/Device.h"

namespace camera::test {

/// The header, and then the payload.
using Record = std::vector<std::uint32_t>;
inline constexpr std::size_t head = wire::payload_start / sizeof(std::uint32_t);

/// The answer takes the record's place. So many bytes of it are sent, and 0 stands for all.
chip::CameraHost::Status ask(Device& it, const wire::CommandRow& row, std::uint16_t channel,
                             Record& record, std::size_t length = 0);

/// Which asks for what this one sets, in the same words. Null: there is none.
const wire::CommandRow* question_for(const wire::CommandRow& row);

/// The record that would leave everything as it is, if the host can ask for it.
std::optional<Record> as_it_is(Device& it, const wire::CommandRow& row, std::uint16_t channel);
/// As it was when as_it_is() was first asked.
void set_back(Device& it, const wire::CommandRow& row, std::uint16_t channel);

} // namespace camera::test
