/*
 * Sets up a powered board with a capture filter on it, and lets a test stand in for the filter's
 * neighbours. Capture::with_camera builds the parts from the services up to the camera, runs the
 * test's body and takes them down in reverse. Inside the body, Results feeds the filter through
 * its input pipes, and a Tap collects what one output pin sends. Both keep a reference to the
 * camera and unbind their pipes when they go, so they have to end before it does.
 */
#pragma once
// Board 194's rear cameras behind their wrapper, with the wide one ready to start.

#include "camera/common/services/CServices.h"
#include "camera/devices/CAutoFocusDevice.h"
#include "camera/drivers/I2C/CSMBusController.h"
#include "camera/drivers/POWER/CPowerSupply.h"
#include "camera/filters/IC/CImageCaptureAbrin.h"
#include "camera/filters/IC/CImageCaptureFiskeDualPrime.h"
#include "camera/filters/IC/demo/RawCamera.h"
#include "camera/filters/LensController/CLensControllerFiske.h"
#include "camera/records/exposure/capture_messages.h"
#include "camera/records/exposure/result.h"
#include "camera/system/test/board.h"
#include "chip/devices/camera/cameras.h"
#include "pellum/buffers/CBufferPoolStatic.h"

namespace camera::test {

inline constexpr std::uint32_t video_mode = 6;

/// A lens that takes three steps to park.
struct Lens : CAutoFocusDevice {
    Lens()
        : CAutoFocusDevice("Lens", nullptr, CSystemConfigurator::Instance()->DummyInstanceGet(),
                           0x0C) {
        // The same status that Standby(true) leaves: the lens begins parked.
        currentPosition_ = 0, resetStatus_ = 1;
    }

    using CAutoFocusDevice::MoveToPosition;
    // A stuck lens reports success too, so only its position gives it away.
    int MoveToPosition(unsigned short position) override {
        if (!stuck) currentPosition_ = position;
        return 0;
    }
    int Standby(bool enter) override {
        resetStatus_ = enter ? 1 : 2;
        return 0;
    }
    // Calls 1 and 2 ask for a delay and answer false, call 3 sets 0 and answers true. The count is
    // never reset, so the next parking takes calls 4 to 6. A hasty lens answers true at call 1,
    // with the delay still set.
    bool InfinityToStandby(unsigned int* delay) override {
        *delay = ++parking_steps % 3 != 0 ? 2'000'000 : 0;
        return hasty || *delay == 0;
    }

    bool stuck = false;
    bool hasty = false; ///< says that it rests while it is still under way
    int parking_steps = 0;
};

/// Whose reset keeps the capture's task busy for longer than a frame.
struct SlowLens : Lens {
    int Reset() override {
        pellum::port::sleep(40);
        return 0;
    }
};

/// A pipe at whose end nobody works.
struct Tap {
    Tap(RawCamera& camera, eCICOutput pin) : camera_(camera), pin_(pin) {
        // The pipe has its filter before the output is bound, so that nothing can be sent into a
        // half-connected pipe.
        pipe.AttachFilter(&camera);
        camera.filter.BindOutput(camera.channel, 0, pin, &pipe);
    }
    ~Tap() {
        // Unbinding comes first: otherwise new messages could arrive after the pipe has been
        // emptied.
        camera_.filter.BindOutput(camera_.channel, 0, pin_, nullptr);
        pipe.Drop();
        pipe.AttachFilter(nullptr);
    }

    CPipe pipe{"Tap", nullptr, 2};

  private:
    RawCamera& camera_;
    const eCICOutput pin_;
};

/// In the place of the filters for exposure, focus and white balance.
class Results {
  public:
    explicit Results(RawCamera& camera) : camera_(camera) {
        // The pins also serve as indices of pipes_, so their values must stay within 0 to 2.
        for (const auto pin : {CIC_INPUT_AE, CIC_INPUT_AF, CIC_INPUT_AWB})
            camera.filter.BindInput(0, 0, pin, &pipes_[pin]);
    }
    ~Results() {
        // The pipes are destroyed right after this body, so the filter has to let go of them here.
        for (const auto pin : {CIC_INPUT_AE, CIC_INPUT_AF, CIC_INPUT_AWB})
            camera_.filter.BindInput(0, 0, pin, nullptr);
    }
    template <typename Result>
    void post(const Result& result) {
        const HeldBuffer buffer = HeldBuffer::From(&pool_, PELLUM_FOR_EVER);
        *buffer.as<Result>() = result;
        pellumMsg message = {};
        message.header = pellumMsgHeader(pellumMsgKind::buffer_reference, 0, PELLUMMSG_REF_SIZE);
        // The type of the result chooses the pipe. Any type but the two named goes to the exposure
        // pin, a mistaken one included.
        constexpr auto pin = std::is_same_v<Result, sAWBMetaData>  ? CIC_INPUT_AWB
                             : std::is_same_v<Result, sAFMetaData> ? CIC_INPUT_AF
                                                                   : CIC_INPUT_AE;
        // White balance announces two references but fills only the first; the second stays null
        // from the initialisation above.
        message.references.count = pin == CIC_INPUT_AWB ? 2 : 1;
        message.references.buffers[0] = buffer.get();
        pipes_[pin].Post(&message, PELLUM_FOR_EVER);
    }

    // The words travel in the message itself, so this needs no buffer from the pool.
    void say(const std::array<std::uint32_t, 4>& words) {
        pellumMsg message = {};
        message.header = pellumMsgHeader(pellumMsgKind::data, 0, sizeof(words));
        std::memcpy(&message.data, &words, sizeof(words));
        pipes_[CIC_INPUT_AE].Post(&message, PELLUM_FOR_EVER);
    }

  private:
    // Every result that is posted has to fit into this size. The pool is given the addresses of
    // both constants, hence static members.
    static constexpr std::size_t size = sizeof(sAEMetaDataExt), alignment = 64;
    RawCamera& camera_;
    CBufferPoolStatic pool_{"Results", nullptr, 4, 1, &size, &alignment};
    CPipe pipes_[3] = {{"AE", nullptr, 4}, {"AF", nullptr, 4}, {"AWB", nullptr, 4}};
};

struct Capture : PoweredBoard {
    Capture() {
        // Has to agree with the number that cameras is built with below.
        offer.platform = 194;
        interface().detail = chip::Detail::none;
        board.front_end().interface(1).detail = chip::Detail::none;
    }

    void with_camera(const std::function<void(RawCamera&)>& body,
                     CAutoFocusDevice* (*lens)() = nullptr) {
        powered([&](Configurator& system) {
            configurator = &system;
            const CServices services("Services", nullptr);
            CPowerSupply::instance->TurnOnAllRail();
            // The lens comes from a function because its constructor already asks for the system's
            // configurator. It must be made with new, as it is deleted here, after the wrapper and
            // the controller.
            const std::unique_ptr<CAutoFocusDevice> actuator(lens ? lens() : nullptr);
            CLensControllerFiske controller("Lenses", nullptr, 42, 0, 4);
            CImageCaptureFiskeDualPrime wrapper_object("Rear", nullptr, 40, 0, 2);
            pair = &wrapper_object;
            pair->Run(false);
            auto& filter = *static_cast<CImageCaptureAbrin*>(pair->CaptureFilterGet(0));
            filter.AttachDevice(DEVICE_FOCUS, actuator.get());
            filter.LensControllerSet(&controller);
            // Runs with lens and controller in place but before the camera exists; an empty one is
            // skipped.
            if (fit) fit(filter);
            RawCamera wide(*pair, 0, 0, video_mode);
            controller.SetupLensDeviceByChannel(0, filter.DevicesGet().focus, nullptr, nullptr,
                                                &filter);
            body(wide);
        });
    }
    chip::SensorInterface& interface() { return board.front_end().interface(0); }

    /// Lets so many frames pass, and answers the last.
    static RawCamera::Frame after(RawCamera& camera, int frames) {
        // For 3 frames two are discarded and the third is returned. Even 0 waits for one.
        for (; frames > 1; --frames)
            camera.Next();
        return camera.Next();
    }

    chip::Cameras cameras{board, 194};
    std::function<void(CImageCaptureAbrin&)> fit; ///< attaches devices before the channel starts
    Configurator* configurator = nullptr;
    // Points at a local object of with_camera: for use in fit and the body, not afterwards.
    CImageCaptureWrapper* pair = nullptr;
};

} // namespace camera::test
