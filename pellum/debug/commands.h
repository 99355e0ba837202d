#pragma once
// What the agent does for each request, by subject.

#include "pellum/debug/Request.h"

namespace pellum::debug {

// objects.cpp: the tree
Status root(const Request& request, Known& record);
Status environment(const Request& request, Known& record);
Status object_by_name(const Request& request, ObjectByName& record);
Status children(const Request& request, Value& record);
Status child(const Request& request, Child& record);
Status object_list(const Request& request, ReportOn& record);
Status info(const Request& request, ReportOn& record);
Status info_recursive(const Request& request, ReportOn& record);
Status level(const Request& request, Value& record);
Status set_level(const Request& request, Value& record);
Status set_levels(const Request& request, Value& record);
Status special_function(const Request& request, SpecialFunction& record);

// machines.cpp: state machines
Status machines(const Request& request, Count& record);
Status machine(const Request& request, Machine& record);
Status machine_by_name(const Request& request, MachineByName& record);
Status machine_level(const Request& request, Value& record);
Status set_machine_level(const Request& request, Value& record);
Status machine_log(const Request& request, ReportOn& record);

// reports.cpp: the firmware as a whole
Status configuration(const Request& request, Report& record);
Status task_times(const Request& request, Report& record); ///< verbose, too
Status tasks(const Request& request, Report& record);
Status interrupts(const Request& request, Report& record);
Status kernel_objects(const Request& request, Report& record);
Status mmu_log(const Request& request, Report& record);
Status unit_tests(const Request& request, UnitTests& record);

} // namespace pellum::debug
