// The part of the camera's firmware that looks at faces. Its host holds a card before the camera
// that isn't there.

#include "camera/IspEngine/demo/EngineUser.h"
#include "camera/filters/DCN/demo/DetectorPair.h"
#include "camera/filters/DCN/demo/stage.h"
#include "camera/filters/nexo/link.h"
#include "camera/system/CSystemConfiguratorFiske.h"
#include "pellum/board.h"
#include "pellum/memory/heap.h"
#include "platform/lindu/test/task_firmware.h"

namespace {

using attention_demo::Stage;

void wait_for_host(Stage& stage, const char* why) {
    stage.turn = Stage::host;
    CLogger::Print("%s", why);
    while (stage.turn == Stage::host)
        pellum::port::sleep(1);
}

void run() {
    constexpr unsigned int register_images = 42;
    constexpr std::uint32_t force_obstruction = 6418;
    constexpr int patience = 2000;
    auto* const power = new (std::nothrow) BackEndSwitch;
    auto* const system = new (std::nothrow) CSystemConfiguratorFiske("Sys", nullptr, false);
    power->SetUp(attention_demo::power_manager);
    system->CreateISPEngine(register_images);
    new (std::nothrow) CNexoClient("NexoClient", nullptr, 50);
    Stage& stage = *static_cast<Stage*>(CSharedMemory::Malloc(sizeof(Stage), Stage::tag));
    const std::size_t before = heap_space_allocated();
    auto& detectors = *new (std::nothrow) camera::DetectorPair;
    CLogger::Print(attention_demo::heap_line,
                   static_cast<unsigned>((heap_space_allocated() - before) >> 10));

    wait_for_host(stage, attention_demo::host_binds);
    if (camera::bind_neural_link(stage.rings) != 0) CLogger::Print("there is no accelerator\n");
    while (true) {
        const auto frame = detectors.Next();
        const auto place = [](const HeldBuffer& buffer) {
            return pellum::board.address_of(buffer->DataPointer());
        };
        stage.raw = place(frame.raw);
        stage.small = place(frame.small);
        stage.block = place(frame.block);
        stage.blockSize = static_cast<std::uint32_t>(frame.block->Size());
        wait_for_host(stage, attention_demo::host_paints);
        if (stage.turn == Stage::curtain) break;
        detectors.attention.PropertyWrite(detectors.channel, force_obstruction,
                                          stage.looksForObstruction);
        detectors.Post(detectors.infrared, frame);
        if (detectors.Told(patience) == 0) CLogger::Print("exposure hears nothing\n");
        wait_for_host(stage, attention_demo::host_reads);
    }
    CTaskPool::Instance()->Info(CLogger::Print);
    CLogger::Print("%s", attention_demo::ended);
}

} // namespace

extern "C" void firmware_main() { lindu::run_on_task("ISP", run); }
