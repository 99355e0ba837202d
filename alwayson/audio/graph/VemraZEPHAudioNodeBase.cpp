#include "alwayson/audio/graph/VemraZEPHAudioNodeBase.h"

#include "alwayson/audio/check.h"

namespace audio {

// --- lists of nodes ---------------------------------------------------------------------------

OSPRYResult answer_codes(std::span<const Code> codes, Answer& out) {
    const auto count = static_cast<std::uint32_t>(codes.size());
    const std::size_t inoutDataSize = out.size();
    AUDIO_REQUIRE(sizeof(uint32_t) * (count + 1) < inoutDataSize, OSPRY_ERR_NO_SPACE);
    const OSPRYBytes pieces[] = {OSPRY_bytes_of(count), std::as_bytes(codes)};
    std::ranges::fill(out.subspan(OSPRY_iovec_copy(out, pieces)), std::byte{});
    return OSPRY_OK;
}

bool VemraZEPHAudioNodeVector::AddNode(Node* node) {
    if (count_ == capacity_) return false;
    nodes_[count_++] = node;
    return true;
}

VemraZEPHAudioNodeBase* VemraZEPHAudioNodeVector::find(Code identifier) const {
    std::size_t ord;
    return findOrdByIdentifier(identifier, ord) == OSPRY_OK ? nodes_[ord] : nullptr;
}

OSPRYResult VemraZEPHAudioNodeVector::findOrdByIdentifier(Code identifier, std::size_t& ord) const {
    ord = std::ranges::find(*this, identifier, &Node::getIdentifier) - begin();
    return ord < count_ ? OSPRY_OK : OSPRY_ERR_NOT_FOUND;
}

OSPRYResult VemraZEPHAudioNodeVector::toSelector32Vec(Answer& out) const {
    Code identifiers[node_capacity];
    std::ranges::transform(*this, identifiers, &Node::getIdentifier);
    return answer_codes({identifiers, count_}, out);
}

// --- a node -----------------------------------------------------------------------------------

VemraZEPHAudioNodeBase::VemraZEPHAudioNodeBase(const Identity& identity,
                                               VemraZEPHAudioPropertyTable& table)
    : mPropertyTable(table) {
    value(NodeProperties::kIdentifier) = identity.identifier;
    value(NodeProperties::kClass) = identity.nodeClass;
    value(NodeProperties::kAttachable) = identity.attachable;
    value(NodeProperties::kAttachedBy) = nobody;
    value(AudioNodeProperties::kState) = 0;
}

OSPRYResult VemraZEPHAudioNodeBase::init(AudioProvider* inProvider, RunLoop* inRunLoop) {
    AUDIO_REQUIRE_POINTER(inProvider, OSPRY_ERR_BAD_ARGUMENT);
    AUDIO_REQUIRE_POINTER(inRunLoop, OSPRY_ERR_BAD_ARGUMENT);
    provider_ = inProvider;
    mRunLoop = inRunLoop;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNodeBase::getProperty(std::uint32_t id, Answer& out) {
    AUDIO_REQUIRE(out.size() >= sizeof(uint32_t), OSPRY_ERR_BAD_ARGUMENT);
    const kor_lock_guard guard(mLock);
    if (id < NodeProperties::kDescriptorCount || id > NodeProperties::kFreeDescriptors)
        return mPropertyTable.get(id, out);
    const auto [descriptors, longestChain, unused] = mPropertyTable.statistics();
    const std::uint32_t statistics[] = {descriptors, longestChain, unused};
    out = out.first(sizeof(uint32_t));
    std::memcpy(out.data(), &statistics[id - NodeProperties::kDescriptorCount], out.size());
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNodeBase::getPropertyValue(std::uint32_t id, std::uint32_t& result) {
    Answer out = std::as_writable_bytes(std::span(&result, 1));
    return getProperty(id, out);
}

OSPRYResult VemraZEPHAudioNodeBase::setProperty(std::uint32_t id, OSPRYBytes data) {
    AUDIO_REQUIRE_POINTER(data.data(), OSPRY_ERR_BAD_ARGUMENT);
    const kor_lock_guard guard(mLock);
    if (const OSPRYResult result = _setProperty(id, data)) return result;
    const PropertyDescriptor* const descriptor = provider_ ? mPropertyTable.find(id) : nullptr;
    for (const auto* each = descriptor ? descriptor->listeners : nullptr; each; each = each->next)
        if (VemraZEPHAudioNodeBase* const listener = provider_->mNodes->find(each->node))
            listener->_propertyChanged(getIdentifier(), id, data);
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNodeBase::_setProperty(std::uint32_t id, OSPRYBytes data) {
    AUDIO_REQUIRE(data.size() >= sizeof(uint32_t), OSPRY_ERR_BAD_ARGUMENT);
    const OSPRYResult result = mPropertyTable.set(id, data);
    if (result != OSPRY_OK)
        AUDIO_LOG("Node<%c%c%c%c>::_setProperty(%d, %p, %zu) status 0x%x",
                  AUDIO_CHARS(getIdentifier()), id, data.data(), data.size(), result);
    return result;
}

OSPRYResult VemraZEPHAudioNodeBase::registerPropertyChangeNotificationFrom(Code owner,
                                                                           std::uint32_t id) {
    VemraZEPHAudioNodeBase* const node = provider_ ? provider_->mNodes->find(owner) : nullptr;
    AUDIO_REQUIRE_POINTER(node, OSPRY_ERR_BAD_ARGUMENT);
    return node->registerPropertyChangeNotificationFor(getIdentifier(), id);
}

OSPRYResult VemraZEPHAudioNodeBase::registerPropertyChangeNotificationFor(Code listener,
                                                                          std::uint32_t id) {
    AUDIO_REQUIRE(mPropertyTable.addListener(id, listener), OSPRY_ERR_GENERAL);
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNodeBase::readRegister(OSPRYBytes address, std::span<std::byte> data) {
    const kor_lock_guard guard(mLock);
    return _readRegister(address, data);
}

OSPRYResult VemraZEPHAudioNodeBase::writeRegister(OSPRYBytes address, OSPRYBytes data) {
    const kor_lock_guard guard(mLock);
    return _writeRegister(address, data);
}

OSPRYResult VemraZEPHAudioNodeBase::attach(Code client) {
    const kor_lock_guard guard(mLock);
    AUDIO_REQUIRE(mPropertyTable[NodeProperties::kAttachable].value, OSPRY_ERR_WRONG_STATE);
    AUDIO_REQUIRE(isDetached(), OSPRY_ERR_WRONG_STATE);
    value(NodeProperties::kAttachedBy) = client;
    return OSPRY_OK;
}

OSPRYResult VemraZEPHAudioNodeBase::detach(Code) {
    const kor_lock_guard guard(mLock);
    AUDIO_REQUIRE(isAttached(), OSPRY_ERR_WRONG_STATE);
    value(NodeProperties::kAttachedBy) = nobody;
    return OSPRY_OK;
}

void VemraZEPHAudioNodeBase::notify(std::uint32_t event, std::uint32_t argument) {
    const kor_lock_guard guard(mLock);
    _notify(event, argument);
}

} // namespace audio
