/*
 * Pairs each sensor's probe with the factory for its tuning parameters and sorts the pairs into
 * search lists, of which a camera's connectivities name one. Probes for focus, stabiliser, strobe
 * and storage chips follow as bare function pointers. Nothing is probed here: the tables are
 * constants, and whoever walks them makes the calls. The header has to be included before the
 * arrays, because its extern declarations give them external linkage, which a const array at
 * namespace scope lacks by default.
 */
#include "camera/system/probe_lists.h"

#include "camera/common/services/sensor_tunings.h"
#include "camera/drivers/FOCUS/CAutoFocusAD5840.h"
#include "camera/drivers/FOCUS/CAutoFocusAD5841.h"
#include "camera/drivers/FOCUS/CAutoFocusAD5842.h"
#include "camera/drivers/FOCUS/CAutoFocusAD5843.h"
#include "camera/drivers/FOCUS/CAutoFocusAD5844.h"
#include "camera/drivers/FOCUS/CAutoFocusROHM64293.h"
#include "camera/drivers/FOCUS/CAutoFocusROHM64303.h"
#include "camera/drivers/FOCUS/CAutoFocusROHM64305.h"
#include "camera/drivers/FOCUS/CAutoFocusSTAMFI.h"
#include "camera/drivers/FOCUS/CAutoFocusSX8750.h"
#include "camera/drivers/FOCUS/voice_coils.h"
#include "camera/drivers/NVSTORAGE/CAS24LS128/CNVStorageCAS24LS128.h"
#include "camera/drivers/SENSOR/IMX229/CImageSensorIMX229.h"
#include "camera/drivers/SENSOR/IMX257/CImageSensorIMX257.h"
#include "camera/drivers/SENSOR/IMX313/CImageSensorIMX313.h"
#include "camera/drivers/SENSOR/IMX343/CImageSensorIMX343.h"
#include "camera/drivers/SENSOR/IMX353T/CImageSensorIMX353T.h"
#include "camera/drivers/SENSOR/IMX354/CImageSensorIMX354.h"
#include "camera/drivers/SENSOR/IMX356/CImageSensorIMX356.h"
#include "camera/drivers/SENSOR/IMX403/CImageSensorIMX403.h"
#include "camera/drivers/SENSOR/IMX505/CImageSensorIMX505.h"
#include "camera/drivers/SENSOR/IMX514/CImageSensorIMX514.h"
#include "camera/drivers/SENSOR/IMX590/CImageSensorIMX590.h"
#include "camera/drivers/SENSOR/OV7736/CImageSensorOV7736.h"
#include "camera/drivers/SENSOR/OV7739/CImageSensorOV7739.h"
#include "camera/drivers/SENSOR/VD56/CImageSensorVD56G0.h"
#include "camera/drivers/STROBE/CStrobeBosk.h"
#include "camera/drivers/STROBE/CStrobeDunmor.h"
#include "camera/drivers/STROBE/CStrobeFenwa.h"
#include "camera/drivers/STROBE/CStrobeLM3566.h"
#include "camera/drivers/STROBE/CStrobeLM3567.h"

namespace {

constexpr sSensorProbe IMX229 = {CImageSensorIMX229::IsAttached, CSensorTuningParamIMX229::Create};
// Pairs with the base class's factory, as OV7736 and OV7739 do, where the other sensors name a
// tuning class of a particular sensor.
constexpr sSensorProbe IMX257 = {CImageSensorIMX257::IsAttached, CSensorTuningParam::Create};
// The classes for IMX303, IMX314, IMX353, IMX405 and IMX414 have no include of their own above and
// arrive through another header. Dropping a sensor together with its include can therefore take
// one of these away too.
constexpr sSensorProbe IMX303 = {CImageSensorIMX303::IsAttached, CSensorTuningParamIMX303::Create};
constexpr sSensorProbe IMX313 = {CImageSensorIMX313::IsAttached, CSensorTuningParamIMX313::Create};
constexpr sSensorProbe IMX314 = {CImageSensorIMX314::IsAttached, CSensorTuningParamIMX314::Create};
constexpr sSensorProbe IMX343 = {CImageSensorIMX343::IsAttached, CSensorTuningParamIMX343::Create};
constexpr sSensorProbe IMX353 = {CImageSensorIMX353::IsAttached, CSensorTuningParamIMX353::Create};
// Has a probe of its own but shares the tuning of IMX353, so a change to that tuning reaches both.
// Both lists that hold the two try this one first.
constexpr sSensorProbe IMX353T = {CImageSensorIMX353T::IsAttached,
                                  CSensorTuningParamIMX353::Create};
constexpr sSensorProbe IMX354 = {CImageSensorIMX354::IsAttached, CSensorTuningParamIMX354::Create};
constexpr sSensorProbe IMX356 = {CImageSensorIMX356::IsAttached, CSensorTuningParamIMX356::Create};
constexpr sSensorProbe IMX403 = {CImageSensorIMX403::IsAttached, CSensorTuningParamIMX403::Create};
constexpr sSensorProbe IMX405 = {CImageSensorIMX405::IsAttached, CSensorTuningParamIMX405::Create};
constexpr sSensorProbe IMX414 = {CImageSensorIMX414::IsAttached, CSensorTuningParamIMX414::Create};
constexpr sSensorProbe IMX505 = {CImageSensorIMX505::IsAttached, CSensorTuningParamIMX505::Create};
constexpr sSensorProbe IMX514 = {CImageSensorIMX514::IsAttached, CSensorTuningParamIMX514::Create};
constexpr sSensorProbe IMX590 = {CImageSensorIMX590::IsAttached, CSensorTuningParamIMX590::Create};
constexpr sSensorProbe OV7736 = {CImageSensorOV7736::IsAttached, CSensorTuningParam::Create};
constexpr sSensorProbe OV7739 = {CImageSensorOV7739::IsAttached, CSensorTuningParam::Create};
constexpr sSensorProbe VD56G0 = {CImageSensorVD56G0::IsAttached, CSensorTuningParamVD56G0::Create};

} // namespace

// The order decides between drivers whose chips give the same identity.
// clang-format off
const sSensorProbe sensorArray[] = {
    IMX343, IMX356, IMX353T, IMX353, IMX354, IMX403, IMX414, IMX514, VD56G0,
    IMX405, IMX505, IMX229, OV7736, OV7739, IMX257, {}};
// Keeps the relative order of sensorArray but leaves out IMX356, VD56G0, IMX405, IMX505 and
// IMX229, and tries IMX314 last. A change of order above probably belongs here as well.
const sSensorProbe sensorArrayQ5x_CH2[] = {
    IMX343, IMX353T, IMX353, IMX354, IMX403, IMX414, IMX514, OV7736, OV7739, IMX257, IMX314, {}};
// clang-format on
const sSensorProbe sensorArrayQ3x_CH2[] = {IMX354, IMX303, IMX313, IMX314, {}};
// The header declares these lists without a bound, so code elsewhere can't take their size; the
// closing {} with its null IsAttached is the only mark of the end.
const sSensorProbe sensorArrayQ3x_CH3[] = {VD56G0, IMX303, IMX313, {}};
// With a single candidate there is no order to settle: either this sensor answers or the search
// ends empty.
const sSensorProbe sensorArrayV6x_RCAM[] = {IMX229, {}};
const sSensorProbe sensorArrayV6x_FCAM[] = {IMX314, {}};
const sSensorProbe sensorArrayV7xWide[] = {IMX405, {}};
const sSensorProbe sensorArrayV7xFront[] = {IMX414, {}};
const sSensorProbe sensorArrayV7xSWide[] = {IMX505, {}};
const sSensorProbe sensorArrayQ8xQuiven[] = {IMX590, {}};

// Takes only the factory from the pairs above, so a fake sensor gets the same tuning as the real
// one. The header fixes the size at 3, two probes and the end mark; another entry won't compile
// until that number changes too.
const sSensorFakeProbe fakeSensorArray[] = {{CImageSensorIMX303::IsFakeAttached, IMX303.Create},
                                            {CImageSensorIMX314::IsFakeAttached, IMX314.Create},
                                            {}};

// These probes also receive the sensor's information, so an answer can depend on the sensor as
// well as on the focus chip.
const FocusProbe focusArray[] = {
    CAutoFocusROHM64305::IsAttached,       CAutoFocusROHM64303::IsAttached,
    CAutoFocusROHM64241::IsAttached,       CAutoFocusROHM64742::IsAttached,
    CAutoFocusROHM64290IMX149::IsAttached, CAutoFocusROHM64290OV5690::IsAttached,
    CAutoFocusROHM64293::IsAttached,       CAutoFocusDW9712::IsAttached,
    CAutoFocusAD5823::IsAttached,          CAutoFocusAD5816::IsAttached,
    CAutoFocusAD5816IMX149::IsAttached,    CAutoFocusAD5816OV5690::IsAttached,
    CAutoFocusAD5820::IsAttached,          CAutoFocusDW9717A::IsAttached,
    CAutoFocusDW9718::IsAttached,          CAutoFocusSTAMFI::IsAttached,
    CAutoFocusSX8750::IsAttached,          nullptr};
// Has the same probe type as focusArray but shares no entry with it, so a search of one list
// doesn't cover the other.
const FocusProbe oisArray[] = {CAutoFocusAD5844::IsAttached, CAutoFocusAD5843::IsAttached,
                               CAutoFocusAD5842::IsAttached, CAutoFocusAD5841::IsAttached,
                               CAutoFocusAD5840::IsAttached, nullptr};
// The place in this list doesn't rank the strobes, since the configurator goes by the sensor's
// number. A new strobe needs its case there, not just a line here.
const StrobeProbe strobeArray[] = {CStrobeFenwa::IsAttached,
                                   CStrobeLM3566::IsAttached,
                                   CStrobeBosk::IsAttached,
                                   CStrobeDisplay::IsAttached,
                                   CStrobeDunmor::IsAttached,
                                   CStrobeLM3567::IsAttached,
                                   nullptr};
const NVStorageProbe nvStorageArray[] = {CNVStorageCAS24LS128::IsAttached, nullptr};
