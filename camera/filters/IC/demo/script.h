#pragma once
// The firmwares of the demonstration and of the benchmark speak to their host through the log.

inline constexpr char raw_text_mark[] = "| "; ///< the rest of the line is for people
inline constexpr char raw_save_format[] =
    "save %s %zx %zu\n"; ///< a file's name, an address, a size
inline constexpr char raw_mute[] = "mute\n", raw_unmute[] = "unmute\n";
/// The scene becomes a textured card: so many mm away, under so many lux.
inline constexpr char raw_card_format[] = "card %u %u\n";
/// The subject, by its number; then lux, kelvin, and the hertz of the mains or 0.
inline constexpr char raw_scene_format[] = "scene %u %u %u %u\n";
enum RawSubject : unsigned { RAW_GREY_CARD, RAW_CHART, RAW_TWO_CARDS };
/// A time-of-flight sensor is there, too, on the tele camera's bus and link.
inline constexpr char raw_depth[] = "depth\n";
/// The wide camera gets a dot projector, and the lights go out.
inline constexpr char raw_projector[] = "projector\n";
inline constexpr char raw_look[] = "look\n"; ///< the host tells what lens and flash do
inline constexpr char raw_count_begins[] = "count\n";
inline constexpr char raw_count_mark[] = "counted: "; ///< the limit follows, and what was counted
inline constexpr char raw_good[] = "finished: good\n", raw_bad[] = "finished: bad\n";

class CImageCaptureWrapper;

/// Each firmware has its own. It runs while the rear cameras have power; false: it has failed.
bool raw_script(CImageCaptureWrapper& cameras);

#define SAY(format, ...) CLogger::Print("%s" format "\n", raw_text_mark __VA_OPT__(, ) __VA_ARGS__)
