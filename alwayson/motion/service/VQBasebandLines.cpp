/*
 * Passes the device's motion to the modem and takes in the modem's speed reports. A change of
 * activity becomes a context, which an override may replace, and goes out by GPIO, by message and,
 * if the modem has asked for it, as a notice. A second value, the line's, comes from overrides
 * alone. Both senders remember what they sent last and stay silent on a repeat unless forced.
 */
#include "alwayson/motion/service/VQBasebandLines.h"

#include "alwayson/OSPRY/board/OSPRYBoard.h"
#include "alwayson/OSPRY/core/forwarding.h"

VQBasebandLines::Context VQBasebandLines::contextOf(const VQActivityState& state) {
    const auto is_one_of = [&](std::initializer_list<std::uint32_t> words) {
        return std::ranges::find(words, state.word) != words.end();
    };
    // Code 0 means unknown whatever the word holds. Words are compared whole, so a combination
    // that isn't listed is unknown too.
    if (state.code == 0) return unknown;
    if (is_one_of({1, 2})) return still;
    if (is_one_of({0x10, 0x20, 0x40, 0x90040, 0xa0040, 0xb0010, 0xc0010})) return on_foot;
    if (is_one_of({0x100, 0x200, 0x1000, 0x2000, 0x3000, 0x4000, 0x61000, 0x71000, 0x81000}))
        return in_vehicle;
    return is_one_of({0xc, 0xd000c, 0xe000c, 0x100000}) ? semi_stationary : unknown;
}

void VQBasebandLines::start(RunLoop* loop) {
    fTrovikService = OSPRY_service_named("mms");
    // Its absence is only logged; setBasebandGpioMotion then leaves out the message.
    if (!fTrovikService) VQ_log("Cannot find trovik.");
    // It captures nothing, so it can serve as a plain function pointer; the object comes back
    // through `self`.
    const auto heard = [](void* self, const OSPRYReport& report) {
        static_cast<VQBasebandLines*>(self)->speedReported(report);
    };
    if (OSPRYServiceRecord* const modem = OSPRY_service_named("baseband"))
        if (const OSPRYResult result =
                OSPRY_service_register_data_callback(modem, heard, this, this))
            VQ_log("Baseband service registration failed: 0x%08x", result);
    fState.subscribe<&VQBasebandLines::activityChanged>(this, loop);
    fState.activate();

    const std::uint64_t now = OSPRY_get_current_timestamp();
    notify(vq::BasebandNotice::started, std::nullopt, now);
    // Forced, because the context starts as unknown and an unchanged one wouldn't be sent.
    setBasebandGpioMotion(now, true);
}

void VQBasebandLines::activityChanged() {
    const VQActivityState state = fState.read();
    // Overrides and configurations can arrive on other threads and touch the same fields.
    const kor_lock_guard guard(fLock);
    fMotionContext = contextOf(state);
    setBasebandGpioMotion(state.time, false);
}

void VQBasebandLines::speedReported(const OSPRYReport& report) {
    const OSPRYRequest data{.data = report.payload};
    const auto packet = data.read<vq::SpeedPacket>();
    // Nothing of the packet is used until its size and its first byte have been checked.
    if (report.payload.size() != sizeof packet || packet.first != packet.letter)
        return VQ_log("Invalid speed packet!");
    VQ_channels.basebandSpeed.publish(packet);
    fService.send(vq::ShortReport{vq::Kind::speed, data.read<std::uint32_t>(1)});
}

void VQBasebandLines::overrideGpio(const vq::OverrideGpio& wanted) {
    constexpr std::uint8_t first_line_value = 5, line_values[] = {0, 0x81, 1};
    VQ_log("OverrideGpio,enabled,%d,value,%02x", wanted.enabled, wanted.value);
    const kor_lock_guard guard(fLock);
    // Remembered so that an override's coming or going is sent even where the value stays the
    // same.
    const bool had_context = fOverrideValue.has_value(), had_line = fLineOverrideValue.has_value();
    if (!wanted.enabled) {
        fOverrideValue.reset();
        fLineOverrideValue.reset();
    } else if (wanted.value < first_line_value) {
        fOverrideValue = static_cast<Context>(wanted.value);
    } else if (wanted.value < first_line_value + std::size(line_values)) {
        fLineOverrideValue = line_values[wanted.value - first_line_value];
    }
    setBasebandGpioMotion(OSPRY_get_current_timestamp(), had_context != fOverrideValue.has_value());
    sendLineValue(had_line != fLineOverrideValue.has_value());
}

OSPRYResult VQBasebandLines::recvBBUartConfig(std::uint16_t config,
                                              const OSPRYReplyHandler& reply) {
    using Message = vq::BasebandUartConfig;
    // Any bit besides these two flags makes the configuration a bad argument.
    const bool is_known = config <= (Message::context_notices | Message::line_notices);
    // Packed, since its bytes are the answer and padding would shift or lengthen them.
    const struct [[gnu::packed]] {
        OSPRYResult result;
        std::uint8_t code;
    } answer{is_known ? OSPRY_OK : OSPRY_ERR_BAD_ARGUMENT, Message::own_code};

    const kor_lock_guard guard(fLock);
    fBasebandConfig = config;
    // In place of a status the modem's service gets the flags with which to send the answer.
    reply.function(reply.context, config & Message::context_notices ? 0 : vq::BasebandNotice::flags,
                   OSPRY_bytes_of(answer));
    VQ_log("recvBBUartConfig,config,0x%02x,result,0x%08x", config, answer.result);
    // Notices may just have been switched on, so both current values are sent at once, after the
    // answer.
    if (is_known) {
        setBasebandGpioMotion(OSPRY_get_current_timestamp(), true);
        sendLineValue(true);
    }
    return answer.result;
}

void VQBasebandLines::setBasebandGpioMotion(std::uint64_t time, bool forced) {
    const Context context = fOverrideValue.value_or(fMotionContext);
    // The exchange comes first, so the remembered context is right even when the call is forced.
    if (std::exchange(fSentMotionContext, context) == context && !forced) return;
    if (const OSPRYResult result =
            radio_set_motion_gpio(context == semi_stationary ? unknown : context))
        VQ_log("setBasebandGpioMotion,context,0x%x,result,0x%08x", context, result);
    if (fBasebandConfig & vq::BasebandUartConfig::context_notices)
        notify(vq::BasebandNotice::context, context, time);
    // This is the context from the activity, which an override doesn't touch; the other four bytes
    // are zero.
    const std::uint8_t message[5] = {fMotionContext};
    if (fTrovikService)
        OSPRY_service_send_message(fTrovikService, message, sizeof message, &fOwner);
}

void VQBasebandLines::sendLineValue(bool forced) {
    const std::uint8_t value = fLineOverrideValue.value_or(0);
    // The value is remembered even while line notices are off, hence the forced call after a new
    // configuration.
    if (std::exchange(fSentLineValue, value) == value && !forced) return;
    if (fBasebandConfig & vq::BasebandUartConfig::line_notices)
        notify(vq::BasebandNotice::line, value, OSPRY_get_current_timestamp());
}

void VQBasebandLines::notify(std::uint8_t code, std::optional<std::uint8_t> value,
                             std::uint64_t time) {
    // `!value` is 1 when there is no value, so such a notice is one byte shorter.
    const auto length = static_cast<std::uint8_t>(sizeof(vq::BasebandNotice) - !value);
    const vq::BasebandNotice notice{
        .length = length, .time = time, .code = code, .value = value.value_or(0)};
    OSPRY_service_publish(fOwner.record, notice.type, notice.flags, time, &notice, length);
}
