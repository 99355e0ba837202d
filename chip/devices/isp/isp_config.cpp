#include "chip/devices/isp/isp_config.h"

#include "camera/drivers/FE/config_registers.h"

namespace chip {

namespace block = isp_config;

IspConfig::IspConfig(Coprocessor& coprocessor)
    : clock_(coprocessor), registers_("ISP configuration", block::size),
      front_end_("front-end control", block::front_end_size) {
    coprocessor.attach(block::base, block::size, *this);
    coprocessor.attach(block::front_end, block::front_end_size, front_end_);
}

std::uint64_t IspConfig::time_code() {
    const std::uint64_t config = registers_.read(block::timer_config, 4);
    if ((config & block::timer_enable) == 0) return code_;
    return code_ + ((clock_.now() - since_) >> (config & block::timer_divider));
}

void IspConfig::set_time_code(std::uint64_t code) {
    code_ = code;
    since_ = clock_.now();
}

std::uint64_t IspConfig::read(std::uint64_t offset, unsigned bytes) {
    if (offset == block::identification) return identification;
    if (offset == block::time_code_low) return time_code() & 0xffffffff;
    if (offset == block::time_code_high) return time_code() >> 32;
    return registers_.read(offset, bytes);
}

void IspConfig::write(std::uint64_t offset, unsigned bytes, std::uint64_t value) {
    if (offset == block::timer_config) set_time_code(time_code());
    registers_.write(offset, bytes, value);
}

void IspConfig::reset() {
    registers_.reset();
    front_end_.reset();
    code_ = 0;
}

} // namespace chip
