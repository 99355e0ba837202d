#include "neural/test/firmware.h"

#include "kernel/native/start.h"
#include "neural/target/firmware.h"
#include "pellum/hardware/CISRManager.h"
#include "pellum/port/port.h"
#include "pellum/tasks/CSemaphorePool.h"
#include "pellum/tasks/CTaskPool.h"

namespace {
constexpr unsigned spare_line = 30;
}

NeuralFirmware::NeuralFirmware() {
    host.link().log().listen([this](LogKind, std::string_view line) { log += line; });
    machine.limit_time(std::chrono::hours(10));
}

void NeuralFirmware::firmware() {
    constexpr int priority = 100;
    _kor_native_start();
    CEnvironment& environment = neural::start();
    wake_ = CSemaphorePool::Instance()->ObjectAcquire();
    const auto wake = [](void* test) {
        auto& self = *static_cast<NeuralFirmware*>(test);
        self.host.wrapper().line(spare_line).set(false);
        pellum::port::signal(self.wake_);
        return 1;
    };
    CISRManager::Instance()->Register(spare_line, +wake, this);
    CISRManager::Instance()->Unmask(spare_line);
    CTaskPool::Instance()->Spawn("TEST", priority, 1024, task, this, true);
    environment.Idle();
}

void NeuralFirmware::task() {
    for (auto& self = *static_cast<NeuralFirmware*>(CTaskPool::InqTaskArg());; self.body_ = {}) {
        pellum::port::wait(self.wake_, PELLUM_FOR_EVER);
        self.body_();
    }
}

void NeuralFirmware::begin_on_firmware(std::function<void()> body) {
    body_ = std::move(body);
    host.wrapper().line(spare_line).set(true);
}

void NeuralFirmware::on_firmware(std::function<void()> body) {
    begin_on_firmware(std::move(body));
    ASSERT_TRUE(host.wait([&] { return firmware_is_done(); })) << machine.stop_text() << log;
}
