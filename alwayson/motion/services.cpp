// The objects of the motion services and of their modules, which start from the last to the first.

#include "alwayson/services.h"

#include "alwayson/motion/activity/VQMotionAlarms.h"
#include "alwayson/motion/activity/VQOnBodyDetection.h"
#include "alwayson/motion/bias/VQEmbeddedBiasEstimation.h"
#include "alwayson/motion/compass/VQGeomagneticModule.h"
#include "alwayson/motion/device_motion/VQOspryDMService.h"
#include "alwayson/motion/elevation/VQElevationTracker.h"
#include "alwayson/motion/gesture/VQGestureService.h"
#include "alwayson/motion/inputs/VQSampleBatcher.h"
#include "alwayson/motion/inputs/sensor_modules.h"
#include "alwayson/motion/orientation/VQOrientationService.h"
#include "alwayson/motion/service/VQOspryService.h"
#include "alwayson/motion/service/relays.h"
#include "alwayson/motion/stabilisation/VQOsprySensorFusionOIS.h"

namespace {

VQBiasReporter bias_reporter;
VQBiasFitModule bias_fit_module;
VQPressureModule pressure_module;
VQCompassModule compass_module;
VQActivityRelay activity_relay;
VQBiasTableModule bias_table_module;
VQGeomagneticModule geomagnetic_module;
VQMessageRelay message_relay;
VQGyroHub gyro_hub;
VQGyroRawHub gyro_raw_hub;
VQSampleBatcher sample_batcher;
VQMotionAlarms motion_alarms;
VQActivityModule activity_module;
VQElevationTracker elevation_tracker(activity_module);
VQOsprySensorFusionOIS stabilisation_module;
VQOnBodyDetection on_body_detection(activity_module);
VQOspryDMProvider device_motion_provider;
VQStepRelayModule step_relay;

VQOspryService motion_service;
VQGestureService gesture_service;
VQOrientationService orientation_service;
VQOspryDMService device_motion_6_service(VQOspryDMService::without_compass, device_motion_provider);
VQOspryDMService device_motion_service(VQOspryDMService::with_compass, device_motion_provider);
VQOspryDMService device_motion_10_service(VQOspryDMService::with_course, device_motion_provider);

} // namespace

namespace OSPRY_services {
constinit OSPRYService* const vqa = &motion_service;
constinit OSPRYService* const gesture = &gesture_service;
constinit OSPRYService* const orientation = &orientation_service;
constinit OSPRYService* const device_motion = &device_motion_service;
constinit OSPRYService* const device_motion_6 = &device_motion_6_service;
constinit OSPRYService* const device_motion_10 = &device_motion_10_service;
} // namespace OSPRY_services
