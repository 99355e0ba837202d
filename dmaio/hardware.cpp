/*
 * Builds the device objects through which the shim registers and the power manager are reached,
 * with constant initialization, so they are ready before any constructor runs. They share one
 * method table, whose first entry passes calls on to the kernel's common dispatch. Blocks past the
 * built-in ones start with an empty register window and wait for the host to give them theirs.
 */
#include "dmaio/hardware.h"

namespace dmaio {

namespace {

kor_status dispatch(kor_device* device, std::uint32_t operation, std::uint64_t argument,
                    void* out) {
    return _kor_dev_common_dispatch(device, operation, argument, out);
}
KOR_METHOD_TABLE kor_method methods[] = {KOR_METHOD(dispatch), _kor_dev_bad_method,
                                         _kor_dev_bad_method};

constexpr kor_device make(const RegisterWindow& window) {
    kor_device device(methods);
    device.registers = window.address;
    device.size = window.size;
    return device;
}

} // namespace

// The mask has one bit for each shim of the block: with 4 shims from index 8 it is (16 - 1) << 8 =
// 0xf00.
constexpr BlockDevice::BlockDevice(const ShimBlock& block)
    : kor_device(make(&block < &shim_blocks[built_in_blocks] ? block.window : RegisterWindow{})),
      layout(block), shims(((std::uint64_t{1} << block.shims) - 1) << block.first_shim) {}

constinit std::array<BlockDevice, shim_blocks.size()> blocks{
    BlockDevice(shim_blocks[0]), BlockDevice(shim_blocks[1]), BlockDevice(shim_blocks[2]),
    BlockDevice(shim_blocks[3]), BlockDevice(shim_blocks[4])};
constinit kor_device shim_control_device = make(shim_control);
constinit kor_device shim_fabric_device = make(shim_fabric);
constinit kor_device power_manager_device(methods);

constinit const std::array<kor_device*, 8> devices{
    &shim_control_device, &shim_fabric_device, &blocks[2], &blocks[0],
    &blocks[1],           &blocks[3],          &blocks[4], &power_manager_device};

void order_shim_accesses() {
    // The values read are dropped; it is the reads themselves that count.
    for (int i = 0; i < 2; ++i)
        arch::read32(KOR_DEV_REGISTER("shim", &shim_control_device, 0));
}

} // namespace dmaio
