/*
 * Creates the channels and spreads settings that concern all cameras. Settings are also stored
 * outside the channels, in this object or its region managers, since a channel may not exist yet
 * when they are made.
 */
#include "camera/filters/Algorithm/PDAF/filter/Cameras.h"

#include "pellum/make.h"

namespace PDAF {

Cameras::Cameras() { setLogging(0); }

// The place must be empty. A new channel takes over the stored logging mask and debug setting,
// because setLogging() reaches only channels that exist.
Channel& Cameras::create(std::size_t ch) {
    PELLUM_CHECK_TEXT(ASSERT, "this->_pChannels[ch] == nullptr", at(ch) == nullptr);
    channels[ch] = pellum::make<Channel>("pChannel != nullptr", ch, roiManagers[ch]);
    Channel* const pChannel = channels[ch].get();
    pChannel->setLogging(logging);
    pChannel->debug = debug[ch];
    return *pChannel;
}

void Cameras::setLogging(std::uint32_t mask) {
    logging = pool.logging = mask;
    each([mask](Channel& it) { it.setLogging(mask); });
}

// A negative state clears the category's bit, a positive one sets it, and zero leaves the
// manager's choice: -1 for category 2 clears mask bit 4.
void Cameras::forceCategories() {
    for (ROIManager& manager : roiManagers)
        for (int category = 0; category < categories; ++category) {
            if (categoryStates[category] < 0) manager.objectCategoryMask &= ~(1u << category);
            if (categoryStates[category] > 0) manager.objectCategoryMask |= 1u << category;
        }
}

void Cameras::setIntent(Intent intent) {
    intentOverride = static_cast<std::int8_t>(intent);
    for (ROIManager& manager : roiManagers)
        manager.intent = intent;
    each([intent](Channel& it) { it.intent = intent; });
}

} // namespace PDAF
