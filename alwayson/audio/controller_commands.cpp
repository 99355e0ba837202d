// The host's commands to the audio service. Their data may lie in the host's memory: every length
// is read once.

#include "alwayson/audio/VemraZEPHAudioController.h"
#include "alwayson/audio/check.h"
#include "alwayson/audio/graph/VemraZEPHAudioChain.h"

#include <bit>

namespace audio {

namespace {

/// These answers are as long as the host's room for them.
void pad_answer(OSPRYRequest& request, std::size_t used) {
    std::ranges::fill(request.reply.subspan(used), std::byte{});
    request.replyLength = request.reply.size();
}

bool is_channel_control(const VemraZEPHAudioNodeBase& node, std::uint32_t id) {
    return id == IOHandlerProperties::kChannelControl && node.isChainMember();
}

OSPRYResult get_channel_control(VemraZEPHAudioChain& chain, Answer out) {
    ZEPHChannelControl control;
    AUDIO_REQUIRE(out.size() >= sizeof(ZEPHChannelControl), OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_TRY(chain.getChannelControl(control));
    std::ranges::fill(out, std::byte{});
    std::memcpy(out.data(), &control, sizeof control);
    return OSPRY_OK;
}

OSPRYResult set_channel_control(VemraZEPHAudioChain* chain, OSPRYBytes data) {
    AUDIO_REQUIRE_POINTER(chain, OSPRY_ERR_INTERNAL);
    AUDIO_REQUIRE(data.size() >= sizeof(ZEPHChannelControl), OSPRY_ERR_BAD_ARGUMENT);
    return chain->setChannelControl(value_of<ZEPHChannelControl>(data));
}

OSPRYResult short_attach_packet() {
    AUDIO_LOG_FAILURE(condition, "request.data.size() >= sizeof(AttachDeviceInputPacket)",
                      OSPRY_ERR_BAD_ARGUMENT);
    return OSPRY_ERR_BAD_ARGUMENT;
}

/// A node without power declines quietly.
OSPRYResult logged_access(const char* format, Code node, OSPRYBytes address, OSPRYResult status) {
    if (status != OSPRY_OK && status != OSPRY_ERR_NO_POWER)
        AUDIO_LOG(format, AUDIO_CHARS(node), address.size(), address.data(), status);
    return status;
}

} // namespace

// --- on a node --------------------------------------------------------------------------------

template <typename Action>
OSPRYResult VemraZEPHAudioController::onNode(Code identifier, Action action) const {
    Node* const node = mNodes->find(identifier);
    AUDIO_REQUIRE_POINTER(node, OSPRY_ERR_NO_DEVICE);
    AUDIO_REQUIRE(node->getState() != kZombie && !isZombieMode(), OSPRY_ERR_OFFLINE);
    return action(*node);
}

OSPRYResult VemraZEPHAudioController::getDeviceProperty(Code node, std::uint32_t id, Answer& out) {
    const OSPRYResult status = onNode(node, [&](Node& found) {
        return is_channel_control(found, id) && found.getChain()
                   ? get_channel_control(*found.getChain(), out)
                   : found.getProperty(id, out);
    });
    if (status != OSPRY_OK)
        AUDIO_LOG("Cntl::getDeviceProperty('%c%c%c%c', %d, ...) failed, status 0x%x",
                  AUDIO_CHARS(node), id, status);
    return status;
}

OSPRYResult VemraZEPHAudioController::setDeviceProperty(Code node, std::uint32_t id,
                                                        OSPRYBytes data) {
    AUDIO_REQUIRE(data.size() >= sizeof(uint32_t), OSPRY_ERR_BAD_ARGUMENT);
    const OSPRYResult status = onNode(node, [&](Node& found) {
        return is_channel_control(found, id) ? set_channel_control(found.getChain(), data)
                                             : found.setPropertyForHost(id, data);
    });
    if (status != OSPRY_OK)
        AUDIO_LOG("Cntl::setDeviceProperty('%c%c%c%c', %d, ...) failed, status 0x%x",
                  AUDIO_CHARS(node), id, status);
    return status;
}

OSPRYResult VemraZEPHAudioController::readRegister(Code node, OSPRYBytes address,
                                                   std::span<std::byte> data) {
    const std::size_t inAddressSize = address.size(), inDataSize = data.size();
    AUDIO_REQUIRE(!(inAddressSize == 0), OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(!(inDataSize == 0), OSPRY_ERR_BAD_ARGUMENT);
    return logged_access(
        "Cntl::readRegister('%c%c%c%c', %zu, %p, ...) failed, status 0x%x", node, address,
        onNode(node, [&](Node& found) { return found.readRegister(address, data); }));
}

OSPRYResult VemraZEPHAudioController::writeRegister(Code node, OSPRYBytes address,
                                                    OSPRYBytes data) {
    const std::size_t inAddressSize = address.size(), inDataSize = data.size();
    AUDIO_REQUIRE(!(inAddressSize == 0), OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(!(inDataSize == 0), OSPRY_ERR_BAD_ARGUMENT);
    return logged_access(
        "Cntl::writeRegister('%c%c%c%c', %zu, %p, ...) failed, status 0x%x", node, address,
        onNode(node, [&](Node& found) { return found.writeRegister(address, data); }));
}

// --- commands ---------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioController::processCommand(std::uint32_t code, OSPRYRequest& request) {
    if (code == command::sub_packet) return _processOSPRYCommand(request);
    if (code == command::signal_tolsa) return _processCommandSignalTolsa(request);
    if (code > command::signal_tolsa && code <= command::last_unsupported)
        return OSPRY_ERR_UNSUPPORTED;
    if (code == command::power_request) return _processCommandClientPowerRequest(request);
    if (code == command::haptic_request) return _processCommandClientPlayHapticRequest(request);
    AUDIO_LOG("unknown command code: 0x%x\n", code);
    return OSPRYService::processCommand(code, request);
}

/// This product has no haptics.
OSPRYResult VemraZEPHAudioController::_processCommandSignalTolsa(OSPRYRequest& request) {
    AUDIO_REQUIRE(!request.data.empty(), OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_LOG_FAILURE(pointer, "hapticsMgr", OSPRY_ERR_UNSUPPORTED);
    return OSPRY_ERR_UNSUPPORTED;
}

OSPRYResult VemraZEPHAudioController::_processCommandClientPowerRequest(OSPRYRequest& request) {
    AUDIO_REQUIRE(request.data.size() >= sizeof(ClientPowerRequest), OSPRY_ERR_BAD_ARGUMENT);
    return setDeviceProperty(request.word(), ChainProperties::kRequest, request.data);
}

OSPRYResult
VemraZEPHAudioController::_processCommandClientPlayHapticRequest(OSPRYRequest& request) {
    AUDIO_REQUIRE(request.data.size() >= sizeof(ClientPlayHapticRequest), OSPRY_ERR_BAD_ARGUMENT);
    return setDeviceProperty(request.word(), ChainProperties::kHapticRequest, request.data);
}

OSPRYResult VemraZEPHAudioController::_processOSPRYCommand(OSPRYRequest& request) {
    static constexpr OSPRYResult (Self::*handlers[])(OSPRYRequest&) = {
        &Self::_commandPing,
        &Self::_commandGetDeviceId,
        &Self::_commandDeviceAttach,
        &Self::_commandDeviceDetach,
        &Self::_commandDeviceGetProperty,
        &Self::_commandDeviceSetProperty,
        &Self::_commandRegisterAccess,
        &Self::_commandDebug};
    const std::size_t inBufferSize = request.data.size();
    AUDIO_REQUIRE_AS("!(sizeof(struct SubPacket) > inBufferSize)",
                     inBufferSize >= sizeof(SubPacket), OSPRY_ERR_BAD_ARGUMENT);
    const auto header = request.read<SubPacket>();
    const std::uint32_t index = header.kind - ControllerCommand::ping;
    if (index >= std::size(handlers)) {
        AUDIO_LOG("bad command code: 0x%x", header.kind);
        return OSPRY_ERR_BAD_ARGUMENT;
    }
    AUDIO_REQUIRE(header.length >= sizeof header && header.length <= inBufferSize,
                  OSPRY_ERR_BAD_ARGUMENT);
    request.data = request.data.first(header.length).subspan(sizeof header);
    return (this->*handlers[index])(request);
}

OSPRYResult VemraZEPHAudioController::_commandGetDeviceId(OSPRYRequest& request) {
    AUDIO_REQUIRE(request.data.size() >= sizeof(ControllerCommand::GetDeviceIdInputPacket),
                  OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(request.reply.size() >= sizeof(ControllerCommand::GetDeviceIdOutputPacket),
                  OSPRY_ERR_BAD_ARGUMENT);
    const std::uint32_t index = request.word();
    Code identifier = ~0u;
    if (index < mPropertyTable[ControllerProperties::kNodeCount].value) {
        Node* const node = index < mNodes->size() ? mNodes->begin()[index] : nullptr;
        AUDIO_REQUIRE_POINTER(node, OSPRY_ERR_INTERNAL);
        identifier = node->getIdentifier();
    }
    request.answer(identifier);
    pad_answer(request, sizeof identifier);
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioController::_commandDeviceAttach(OSPRYRequest& request) {
    const bool isWhole = request.hasWord(1);
    const auto packet = request.read<ControllerCommand::AttachDeviceInputPacket>();
    const auto attach = [&](Node& node) {
        AUDIO_REQUIRE(!node.isAttached(), OSPRY_ERR_BUSY);
        return node.attach(packet.client);
    };
    const OSPRYResult status = isWhole ? onNode(packet.node, attach) : short_attach_packet();
    if (status != OSPRY_OK)
        AUDIO_LOG("Failed to attach node '%c%c%c%c'", AUDIO_CHARS(isWhole ? packet.node : 0));
    return status;
}

OSPRYResult VemraZEPHAudioController::_commandDeviceDetach(OSPRYRequest& request) {
    const bool isWhole = request.hasWord(1);
    const auto packet = request.read<ControllerCommand::AttachDeviceInputPacket>();
    const auto detach = [&](Node& node) { return node.detach(packet.client); };
    const OSPRYResult status = isWhole ? onNode(packet.node, detach) : short_attach_packet();
    if (status != OSPRY_OK)
        AUDIO_LOG("Failed to detach node '%c%c%c%c'", AUDIO_CHARS(isWhole ? packet.node : ~0u));
    return status;
}

OSPRYResult VemraZEPHAudioController::_commandDeviceGetProperty(OSPRYRequest& request) {
    using namespace ControllerCommand;
    AUDIO_REQUIRE(request.data.size() >= sizeof(GetDevicePropertyInputPacket),
                  OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(request.reply.size() >= sizeof(GetDevicePropertyOutputSubPacket),
                  OSPRY_ERR_BAD_ARGUMENT);
    const auto packet = request.read<GetDevicePropertyInputPacket>();
    Answer out = request.reply.subspan(sizeof(GetDevicePropertyOutputSubPacket));
    if (const OSPRYResult status = getDeviceProperty(packet.node, packet.property, out))
        return status;
    request.answerWord(out.size());
    request.replyLength += out.size();
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioController::_commandDeviceSetProperty(OSPRYRequest& request) {
    using namespace ControllerCommand;
    const auto packet = request.read<SetDevicePropertyInputSubPacket>();
    AUDIO_REQUIRE(request.data.size() >= sizeof(SetDevicePropertyInputSubPacket) + packet.length,
                  OSPRY_ERR_BAD_ARGUMENT);
    return setDeviceProperty(packet.node, packet.property,
                             request.data.subspan(sizeof packet, packet.length));
}

OSPRYResult VemraZEPHAudioController::_commandRegisterAccess(OSPRYRequest& request) {
    const auto packet = request.read<ControllerCommand::RegisterAccessInputPacket>();
    const std::size_t width = packet.width, dataOffset = sizeof packet + width + sizeof(uint32_t);
    AUDIO_REQUIRE(request.data.size() >= sizeof packet, OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE(std::has_single_bit(width) && width <= 8, OSPRY_ERR_UNSUPPORTED);
    const std::size_t length = request.read<std::uint32_t>(sizeof packet + width);
    AUDIO_REQUIRE(request.data.size() >= dataOffset + (packet.writes ? length : 0),
                  OSPRY_ERR_BAD_ARGUMENT);
    const OSPRYBytes address = request.data.subspan(sizeof packet, width);
    if (packet.writes)
        return writeRegister(packet.node, address, request.data.subspan(dataOffset, length));

    const auto data = request.reply.first(std::min(length, request.reply.size()));
    if (const OSPRYResult status = readRegister(packet.node, address, data)) return status;
    pad_answer(request, data.size());
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioController::_commandDebug(OSPRYRequest& request) {
    const std::size_t inArgc = request.data.size() / sizeof(uint32_t);
    AUDIO_REQUIRE(!(1 > inArgc), OSPRY_ERR_BAD_ARGUMENT);
    return AUDIO_FAILURE(OSPRY_ERR_BAD_ARGUMENT);
}

} // namespace audio
