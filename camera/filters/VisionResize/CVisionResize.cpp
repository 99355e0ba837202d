#include "camera/filters/VisionResize/CVisionResize.h"

namespace vision_resize_command {

using camera::Answer, camera::NowCommand;

constexpr NowCommand<sBTRect> InputCropSet{0};
constexpr NowCommand<std::uint16_t, std::uint16_t> OutputSizeSet{1};
constexpr NowCommand<eDMAPixelFormat> OutputFormatSet{2};
constexpr NowCommand<bool> ForceSubsampleSet{3};
constexpr NowCommand<bool> PDPEnable{4};
constexpr NowCommand<std::uint32_t, std::uint32_t> PropertyWrite{5};
constexpr NowCommand<std::uint32_t, Answer<std::uint32_t>> PropertyRead{6};
constexpr NowCommand<std::uint8_t, const std::uint16_t*> RadialGainInit{7};

} // namespace vision_resize_command

CVisionResize::CVisionResize(const char* name, CObject* parent, int priority, std::size_t channel)
    : CFilter(name, parent, priority, 1, CVISIONRESIZE_OUTPUT_TOT, CVISIONRESIZE_POOL_TOT),
      channel_(channel) {
    radialGains.fill(4096);
}

int CVisionResize::InputCropSet(const sBTRect& crop) {
    return vision_resize_command::InputCropSet.send(*this, {true}, crop);
}
int CVisionResize::OutputSizeSet(std::uint16_t width, std::uint16_t height) {
    return vision_resize_command::OutputSizeSet.send(*this, {true}, width, height);
}
int CVisionResize::OutputFormatSet(eDMAPixelFormat format) {
    return vision_resize_command::OutputFormatSet.send(*this, {true}, format);
}
int CVisionResize::ForceSubsampleSet(bool on) {
    return vision_resize_command::ForceSubsampleSet.send(*this, {true}, on);
}
int CVisionResize::PDPEnable(bool on) {
    return vision_resize_command::PDPEnable.send(*this, {true}, on);
}
int CVisionResize::PropertyWrite(std::size_t, std::uint32_t id, std::uint32_t value) {
    return vision_resize_command::PropertyWrite.send(*this, {true}, id, value);
}
int CVisionResize::PropertyRead(std::size_t, std::uint32_t id, std::uint32_t* value) {
    return vision_resize_command::PropertyRead.send(*this, {true}, id, value);
}
int CVisionResize::RadialGainInit(std::uint8_t shift, const std::uint16_t* table) {
    return vision_resize_command::RadialGainInit.send(*this, {true}, shift, table);
}

int CVisionResize::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                void* arguments) {
    namespace command = vision_resize_command;
    static constexpr camera::Handlers<8> handlers{
        command::InputCropSet.on<&CVisionResize::CmdInputCropSet>(),
        command::OutputSizeSet.on<&CVisionResize::CmdOutputSizeSet>(),
        command::OutputFormatSet.on<&CVisionResize::CmdOutputFormatSet>(),
        command::ForceSubsampleSet.on<&CVisionResize::CmdForceSubsampleSet>(),
        command::PDPEnable.on<&CVisionResize::CmdPDPEnable>(),
        command::PropertyWrite.on<&CVisionResize::CmdPropertyWrite>(),
        command::PropertyRead.on<&CVisionResize::CmdPropertyRead>(),
        command::RadialGainInit.on<&CVisionResize::CmdRadialGainInit>(),
    };
    if (const auto handler = handlers[opcode])
        handler(static_cast<CIOObject*>(this), opcode, size, arguments);
    return 0;
}

void CVisionResize::CmdOutputSizeSet(const Head&, std::uint16_t width, std::uint16_t height) {
    outputWidth = width;
    outputHeight = height;
}

void CVisionResize::CmdOutputFormatSet(const Head&, eDMAPixelFormat format) {
    if (format > DMA_PIXEL_FORMAT_RAW16)
        return CAMERA_REFUSE("%s: no format %d", NameGet(), format);
    outputFormat = format;
}

void CVisionResize::CmdPropertyWrite(const Head&, std::uint32_t id, std::uint32_t value) {
    if (id == PROPERTY_INFRARED_OUTPUT) infraredOutput = value != 0;
}

void CVisionResize::CmdPropertyRead(const Head&, std::uint32_t id, std::uint32_t& value) {
    if (id == PROPERTY_INFRARED_OUTPUT) value = infraredOutput;
}

void CVisionResize::CmdRadialGainInit(const Head&, std::uint8_t shift, const std::uint16_t* table) {
    radialGainShift = shift;
    std::copy_n(table, radialGains.size(), radialGains.begin());
}
