/*
 * Runs the firmware on the modelled board and follows it through its log. Every line is kept in
 * `log`, and some also cause an action: the request for pictures has `fill` write the shared
 * record, a picture line has its planes saved, and a marked line is printed. `fill` must hold a
 * function before the firmware asks, since calling an empty `std::function` throws. `run` judges
 * the outcome by searching the kept log for the closing words.
 */
#pragma once
// The host of the demonstration and of the benchmark: a board, and a driver that shows the log.

#include "camera/IspEngine/demo/host_pictures.h"
#include "camera/IspEngine/demo/words.h"
#include "chip/devices/camera/camera_board.h"
#include "chip/host/camera/general_process.h"
#include "chip/host/camera/preview_stream.h"
#include "chip/host/pellum/pellum_host.h"
#include "chip/monitor/core.h"

#include <cstdio>

namespace isp_demo {

// The firmware takes this address from words.h and the model from its own class; the build stops
// if the two drift apart.
static_assert(power_manager == chip::IspPowerManager::address);
inline constexpr chip::monitor::Core::Settings machine = {.name = "isp", .lent_memory = 0x10000000};

struct Host {
    /// The image is loaded.
    explicit Host(chip::monitor::Core& core)
        : coprocessor(core), wrapper(core), board(core, wrapper),
          driver(core, {wrapper.scratch(), wrapper.doorbells()},
                 *chip::read_version_record(core, 0)) {}

    /// Whether the firmware has told its story to a good end.
    bool run() {
        // The listener keeps `this`, so the host must stay where it is while the driver can still
        // log.
        driver.log().listen([this](LogKind, std::string_view line) {
            log += line;
            if (line.ends_with(wants_pictures)) {
                fill(pictures());
                // This must come last: the firmware polls `filled` and uses the record as soon as
                // it isn't 0.
                pictures().filled = 1;
            }
            save_picture(line);
            if (!line.starts_with(shown_mark)) return;
            // `sizeof` counts the closing zero too, so 3 - 1 = 2 characters go.
            line.remove_prefix(sizeof(shown_mark) - 1);
            std::printf("%.*s", static_cast<int>(line.size()), line.data());
        });
        // Other tasks may log a line behind it.
        const auto says = [this](const char* end) { return log.find(end) != log.npos; };
        const auto ended = [&] { return says(ended_well) || says(ended_badly); };
        if (!driver.start() || !driver.wait(ended)) std::printf("%s", log.c_str());
        return says(ended_well);
    }

    /// Once the firmware has asked for them.
    HostPictures& pictures() {
        const auto& blocks = driver.memory().blocks();
        const auto block = std::ranges::find_if(
            blocks, [](const auto& it) { return it.tag == HostPictures::tag; });
        return *reinterpret_cast<HostPictures*>(
            coprocessor.memory(block->memory.address, sizeof(HostPictures)).data());
    }

    void save_picture(std::string_view line) {
        char name[32];
        std::uint32_t width, height, stride;
        std::uint64_t luma, chroma;
        // Only a picture line yields all six values, so this also tells it from the others. `%31s`
        // leaves room in `name` for the closing zero.
        if (std::sscanf(std::string(line).c_str(), picture_line, name, &width, &height, &stride,
                        &luma, &chroma) != 6)
            return;
        const chip::HeldTime held(coprocessor);
        // Chroma has half as many lines as luma at the same stride: 378 for a height of 756.
        chip::PreviewStream::Picture{coprocessor.memory(luma, stride * height),
                                     coprocessor.memory(chroma, stride * height / 2),
                                     {},
                                     width,
                                     height,
                                     stride}
            .save(name);
    }

    std::function<void(HostPictures&)> fill;
    // Members are constructed in the order of declaration. The board and the driver take the
    // wrapper, so it must stand before both.
    chip::Coprocessor& coprocessor;
    chip::CameraWrapper wrapper;
    chip::CameraBoard board;
    chip::PellumHost driver;
    std::string log;
};

} // namespace isp_demo
