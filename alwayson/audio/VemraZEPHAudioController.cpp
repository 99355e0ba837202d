// The service's life and its own properties. The host's commands are in controller_commands.cpp.

#include "alwayson/audio/VemraZEPHAudioController.h"

#include "alwayson/audio/Platform.h"
#include "alwayson/audio/check.h"
#include "alwayson/audio/data_callback.h"
#include "alwayson/audio/graph/VemraZEPHAudioChain.h"
#include "alwayson/kernel/patches.h"
#include "alwayson/services.h"

namespace audio {

// A visit answers 0 for success. The state is read just before each visit, so a node that became a
// zombie in one walk is passed over by the later ones. The format must take the identifier's four
// characters first and then the status.
template <typename Visit>
void VemraZEPHAudioController::walk(const char* format, Visit visit) const {
    for (Node* const node : *mNodes)
        if (node->getState() != kZombie)
            if (const OSPRYResult status = visit(*node))
                AUDIO_LOG(format, AUDIO_CHARS(node->getIdentifier()), status);
}

// --- the start --------------------------------------------------------------------------------

void VemraZEPHAudioController::defineProperties() {
    using namespace ControllerProperties;
    // The two counts are taken once, here, so Platform::init() must have filled both lists before.
    mPropertyTable[kIdentifier].value = node::controller;
    mPropertyTable[kNodeCount].value = mNodes->size();
    mPropertyTable[kClientManagerCount].value = mClientManagers->size();
    mPropertyTable[kVersion].view(version_);
    // The copy takes the literal's terminating zero along. With a date of 11 characters and a time
    // of 8 that makes 27 + 11 + 1 + 8 + 1 = 48 bytes, which must stay within the 59 of build_.
    std::ranges::copy("zeph-audio v13.2, build 1, " __DATE__ " " __TIME__, build_);
    mPropertyTable[kBuild].view(build_);
    mPropertyTable[kChipName].view(chip_);
    mPropertyTable[kSpare].value = 0;
}

OSPRYResult VemraZEPHAudioController::init(RunLoop* loop) {
    debug_ = OSPRY_patch_audio_debug.get();
    // A failure here ends the start before a property is defined or a node is touched.
    AUDIO_TRY(Platform::init(mNodes, mClientManagers));
    mWorkLoop = loop;
    defineProperties();
    // The top bit of debug_ decides: 0x80000000 asks for it, 0x7fffffff doesn't. This must come
    // before the next walk, which then leaves out the nodes that took the state.
    if (isZombieMode())
        walk("Cntl() node '%c%c%c%c' failed in _nodeZombify, status 0x%x", [](Node& node) {
            return node.setPropertyValue(AudioNodeProperties::kState, kZombie);
        });
    walk("Cntl() node '%c%c%c%c' failed to init, status 0x%x",
         [this](Node& node) { return node.init(this, mWorkLoop); });
    return OSPRY_OK;
}

// Runs after init(), which has already given the nodes their loop, so the argument isn't needed. A
// node that fails to start doesn't fail the service.
OSPRYResult VemraZEPHAudioController::setUp(RunLoop*) {
    walk("Cntl() node '%c%c%c%c' failed to start, status: 0x%x",
         [](Node& node) { return node.start(); });
    return OSPRY_OK;
}

// The chains that ask for it hear first, then the nodes are made ready. The cast is unchecked, so
// whatever is put into mClientManagers must be a VemraZEPHAudioChain.
void VemraZEPHAudioController::systemReady() {
    for (Node* const manager : *mClientManagers)
        if (auto& chain = static_cast<VemraZEPHAudioChain&>(*manager);
            chain.wantsSystemReady() && chain.getState() != kZombie)
            chain.systemReady();
    walk("Cntl() node '%c%c%c%c' failed to ready, status: 0x%x",
         [this](Node& node) { return node.ready(mWorkLoop); });
    AUDIO_LOG("zeph-audio v13.2 (built %s %s, debug 0x%x) ready!!", __DATE__, __TIME__, debug_);
    if (isZombieMode()) AUDIO_LOG("zeph-audio ZOMBIE MODE - system may be unstable!!!\n");
}

// --- what the nodes hear of -------------------------------------------------------------------

void VemraZEPHAudioController::endpointNotificationCallback(SharedMemoryEndpoint* from,
                                                            EndpointEvent event,
                                                            std::uint64_t argument) {
    walk("Cntl() node '%c%c%c%c' failed in notificationCallback, status 0x%x",
         [=](Node& node) { return node.notificationCallback(event, argument); });
    // The base class gets the event last, whatever the nodes answered.
    OSPRYService::endpointNotificationCallback(from, event, argument);
}

// A second call does nothing. The flag is set only after the registration has succeeded, so a
// failed call can be repeated, for instance when "wakehint" wasn't to be found yet.
OSPRYResult VemraZEPHAudioController::registerForWakeHint() {
    if (hearsWakeHints_) return OSPRY_OK;
    OSPRYServiceRecord* wakehint;
    AUDIO_REQUIRE(OSPRY_service_find_by_name("wakehint", &wakehint), OSPRY_ERR_INTERNAL);
    AUDIO_TRY(OSPRY_service_register_data_callback(wakehint, sWakeHint, this, this));
    hearsWakeHints_ = true;
    AUDIO_LOG("wakeHint registered");
    return OSPRY_OK;
}

void VemraZEPHAudioController::sWakeHint(void* controller, const OSPRYReport&) {
    static_cast<Self*>(controller)->_wakeHint();
}

// The two trace events enclose just the walk, so the time between them doesn't include the log
// line.
void VemraZEPHAudioController::_wakeHint() const {
    trace(TraceEvent::wake_hint_begins, node::controller);
    walk("Cntl() node '%c%c%c%c' failed in WakeHint, status 0x%x",
         [](Node& node) { return node.wakeHint(); });
    trace(TraceEvent::wake_hint_ends, node::controller);
    AUDIO_LOG("Cntl::_wakeHint() handled");
}

// --- properties -------------------------------------------------------------------------------

OSPRYResult VemraZEPHAudioController::getProperty(std::uint32_t id, OSPRYRequest& request) {
    // The answer begins as the whole reply buffer. getOwnProperty() replaces or narrows it, and
    // what is left gives the reply's length, 0 for an empty one.
    Answer out = request.reply;
    const OSPRYResult result = getOwnProperty(id, out);
    request.replyLength = out.size();
    return result;
}

OSPRYResult VemraZEPHAudioController::getOwnProperty(std::uint32_t id, Answer& out) {
    // Asked of every property, also of those whose answer is empty.
    AUDIO_REQUIRE(out.size() >= sizeof(uint32_t), OSPRY_ERR_BAD_ARGUMENT);
    switch (id) {
    case ControllerProperties::kClientManagers:
        return mClientManagers->toSelector32Vec(out);
    case ControllerProperties::kKeshamInfoProperty:
        // The buffer must have exactly this size, though the answer is as empty as that of the two
        // below.
        AUDIO_REQUIRE(out.size() == sizeof(KeshamInfo), OSPRY_ERR_BAD_ARGUMENT);
        [[fallthrough]];
    case ControllerProperties::kDataCallback:
    case ControllerProperties::kUnsupported:
        out = {};
        return OSPRY_OK;
    default:
        return mPropertyTable.get(id, out);
    }
}

OSPRYResult VemraZEPHAudioController::setProperty(std::uint32_t id, OSPRYRequest& request) {
    switch (id) {
    case ControllerProperties::kDataCallback:
        return registerDataCallback(request);
    case ControllerProperties::kKeshamInfoProperty:
        return AUDIO_FAILURE(OSPRY_ERR_NOT_WRITABLE);
    case ControllerProperties::kUnsupported:
        return AUDIO_FAILURE(OSPRY_ERR_UNSUPPORTED);
    default:
        // Identifiers that the table doesn't know go to the base class, whereas getOwnProperty()
        // leaves them to the table.
        return mPropertyTable.find(id) ? mPropertyTable.set(id, request.data)
                                       : OSPRYService::setProperty(id, request);
    }
}

/// The data are addresses. What the host sends has an endpoint for its sender, also when another
/// service has passed it on.
OSPRYResult VemraZEPHAudioController::registerDataCallback(const OSPRYRequest& request) const {
    const bool isFromService = std::ranges::any_of(
        OSPRY_service_list, [&](const auto* each) { return each->instance == request.sender; });
    // Both must hold: the sender is the instance of a listed service, and the data are exactly one
    // registration, neither shorter nor longer.
    AUDIO_REQUIRE(isFromService && request.data.size() == sizeof(DataCallbackRegistration),
                  OSPRY_ERR_BAD_ARGUMENT);
    // The caller can tell a node that doesn't exist from one that is a zombie by the two results.
    Node* const kesh = mNodes->find(node::callback);
    AUDIO_REQUIRE_POINTER(kesh, OSPRY_ERR_NO_DEVICE);
    AUDIO_REQUIRE(kesh->getState() != kZombie, OSPRY_ERR_OFFLINE);
    return kesh->setProperty(DataCallbackProperties::kRegistration, request.data);
}

namespace {
VemraZEPHAudioController audio_service;
}

} // namespace audio

// The address of a static object is a constant, so this pointer is set before any constructor runs
// at the start.
constinit OSPRYService* const OSPRY_services::audio = &::audio::audio_service;
