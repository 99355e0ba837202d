#include "graphics/core/register_steps.h"

#include "graphics/core/gpu.h"

namespace graphics {

namespace {

template <typename T>
void access(const RegisterStep& step, wire::Window block) {
    const Register<T> reg{step.offset};
    const T kept = step.keep ? static_cast<T>(read(reg, block) & step.keep) : T{0};
    write(reg, static_cast<T>(kept | step.value), block);
}

} // namespace

void run(const RegisterStep& step, wire::Window block) {
    if (step.bytes == sizeof(std::uint64_t))
        access<std::uint64_t>(step, block);
    else
        access<std::uint32_t>(step, block);
}

void run(std::span<const RegisterStep> steps, wire::Window block) {
    for (const RegisterStep& step : steps)
        run(step, block);
}

} // namespace graphics
