#pragma once
// How audio code gives up: it logs what has failed and where, and returns a status. The texts come
// from the `check_formats` of the namespace that the code is in.

#include "alwayson/audio/wire.h"
#include "alwayson/kernel/log.h"
#include "kernel/abort.h"
#include "kernel/status.h"

/// Each takes the text of what was checked, the function, the line and the status.
struct AudioCheckFormats {
    const char *pointer, *condition, *expression, *kernel;
    const char* plain; ///< takes the status, the function and the line
};

#define AUDIO_LOG(...) OSPRY_log(OSPRY_level::information, __FILE_NAME__, __LINE__, __VA_ARGS__)

#define AUDIO_LOG_FAILURE(format, text, status)                                                    \
    AUDIO_LOG(check_formats.format, text, __func__, __LINE__, status)

#define AUDIO_CHECK(format, text, value, failed, status)                                           \
    do {                                                                                           \
        if (const auto checked = (value); failed) [[unlikely]] {                                   \
            AUDIO_LOG_FAILURE(format, text, status);                                               \
            return status;                                                                         \
        }                                                                                          \
    } while (false)

#define AUDIO_REQUIRE(what, status) AUDIO_CHECK(condition, #what, bool(what), !checked, status)
#define AUDIO_REQUIRE_POINTER(what, status) AUDIO_CHECK(pointer, #what, what, !checked, status)
/// Passes a failure on.
#define AUDIO_TRY(call) AUDIO_CHECK(expression, #call, call, checked != 0, checked)
/// Logs the kernel's status, and answers the given one.
#define AUDIO_TRY_KOR(call, status) AUDIO_TRY_KOR_AS(#call, call, status)

// The same with the text spelt out, where the log's established wording isn't that of the code.
#define AUDIO_REQUIRE_AS(text, what, status)                                                       \
    AUDIO_CHECK(condition, text, bool(what), !checked, status)
#define AUDIO_TRY_AS(text, call) AUDIO_CHECK(expression, text, call, checked != 0, checked)
#define AUDIO_TRY_KOR_AS(text, call, status)                                                       \
    do {                                                                                           \
        if (const kor_status failure = (call)) [[unlikely]]                                        \
            return AUDIO_LOG_FAILURE(kernel, text, failure), status;                               \
    } while (false)

/// The status, once it has been logged.
#define AUDIO_FAILURE(status) (AUDIO_LOG(check_formats.plain, status, __func__, __LINE__), status)

/// The form that the hub's other services use, at the level of an error.
#define AUDIO_LOG_ASSERTION(text)                                                                  \
    OSPRY_log(OSPRY_level::error, __FILE_NAME__, __LINE__, "AssertMacros: (%s) %s", text, "")
#define AUDIO_ASSERT_ARGUMENT(what)                                                                \
    do {                                                                                           \
        if (!(what)) return AUDIO_LOG_ASSERTION(#what), OSPRY_ERR_BAD_ARGUMENT;                    \
    } while (false)

/// For what is fixed when the firmware is built.
#define AUDIO_PANIC_IF(what)                                                                       \
    do {                                                                                           \
        if (what) KOR_abort("audio panic.. cond fail: " #what);                                    \
    } while (false)

/// The four arguments of a "%c%c%c%c".
#define AUDIO_CHARS(code)                                                                          \
    audio::printable((code) >> 24), audio::printable((code) >> 16), audio::printable((code) >> 8), \
        audio::printable(code)

namespace audio {

inline constexpr AudioCheckFormats check_formats{
    "ptr \"%s\" is null, cant cont, %s(), ln %d, stat %#x",
    "cond \"%s\" fail, %s() ln %d, stat %#x",
    "exp \"%s\" fail, %s(), ln %d, stat %#x",
    "KOR exp \"%s\" fail, %s(), ln %d, stat %#x",
    "fail, stat %#x, %s(), ln %d: ",
};

/// The low byte, or a space.
constexpr char printable(std::uint32_t bits) {
    const std::uint8_t byte = bits & 0xff;
    return byte >= 0x20 && byte <= 0x7e ? byte : ' ';
}

} // namespace audio
