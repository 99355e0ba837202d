#include "pellum/debug/commands.h"
#include "pellum/debug/names.h"
#include "pellum/link/CEnvironment.h"
#include "pellum/objects/CObjectTree.h"
#include "pellum/objects/CRoot.h"
#include "pellum/profile.h"

namespace pellum::debug {

namespace {

/// Null when the request has failed.
CObject* find(const Request& request, std::uint32_t handle) {
    const auto differs = [](CObject* object, const void* wanted) {
        return handle_of(object) != *static_cast<const std::uint32_t*>(wanted) ? 1 : 0;
    };
    if (const CObjectTree* const node = CObjectTree::Base()->Match(differs, &handle))
        return node->Owner();
    wrong_component(request, handle);
    return nullptr;
}

CObject* find_or_root(const Request& request, std::uint32_t handle) {
    return handle == 0 ? CRoot::Instance() : find(request, handle);
}

Object describe(const CObject* object) {
    Object it = {.handle = handle_of(object),
                 .name = {},
                 .level = static_cast<std::uint32_t>(object->DbgLevelGet()),
                 .children = static_cast<std::uint32_t>(object->ChildTot())};
    copy(it.name, object->NameGet());
    return it;
}

void ObjectListInternal(const CObject* object, int& counter, int depth, PellumPrinter print) {
    constexpr int deepest = 9;
    print("  [%03d] %.*s+ %p - %s\n", counter++, std::min(depth, deepest), "|||||||||", object,
          object->NameGet());
    for (int i = 0; const CObject* const below = object->Child(i); ++i)
        ObjectListInternal(below, counter, depth + 1, print);
}

} // namespace

Status root(const Request& request, Known& record) {
    record.object = describe(CRoot::Instance());
    request.say("%s: ROOT GET - Root handle : %p\n", CRoot::Instance());
    return Status::done;
}

Status environment(const Request& request, Known& record) {
    record.object = describe(CEnvironment::instance);
    request.say("%s: ENV GET - Environment handle : %p\n", CEnvironment::instance);
    return Status::done;
}

Status object_by_name(const Request& request, ObjectByName& record) {
    const CObject* const object = by_name(request, record.name, CObject::GetByName);
    if (object == nullptr) return Status::failed;
    const Object it = describe(object);
    record.handle = it.handle;
    record.level = it.level;
    record.children = it.children;
    request.say("%s: OBJECT BY NAME - handle : %p, name %s\n", object, record.name);
    return Status::done;
}

Status children(const Request& request, Value& record) {
    const CObject* const object = find(request, record.handle);
    if (object == nullptr) return Status::failed;
    record.value = static_cast<std::uint32_t>(object->ChildTot());
    request.say("%s: CHILDREN TOT - handle : %p [%s], children %d\n", object, object->NameGet(),
                record.value);
    return Status::done;
}

Status child(const Request& request, Child& record) {
    const CObject* const object = find(request, record.handle);
    if (object == nullptr) return Status::failed;
    if (const CObject* const below = object->Child(static_cast<int>(record.index))) {
        record.child = describe(below);
        request.say("%s: CHILD BY INDEX - handle : %p [%s], child[%03d] %p [%s]\n", object,
                    object->NameGet(), record.index, below, record.child.name);
        return Status::done;
    }
    record.child.handle = 0;
    request.say("%s:  CMD = %x - handle : %p [%s] - Wrong child index: %d > %d\n",
                static_cast<unsigned>(request.command()), object, object->NameGet(), record.index,
                object->ChildTot());
    // The camera's host knows the end of a walk by the handle, the others' by the status.
    return pellum::profile.strict ? Status::done : Status::failed;
}

Status object_list(const Request& request, ReportOn& record) {
    const CObject* const object = find_or_root(request, record.handle);
    if (object == nullptr) return Status::failed;
    const PellumPrinter print = request.printer(record);
    const Frame frame(print);
    int counter = 0;
    ObjectListInternal(object, counter, 0, print);
    return Status::done;
}

Status info(const Request& request, ReportOn& record) {
    CObject* const object = find(request, record.handle);
    if (object == nullptr) return Status::failed;
    object->Info(request.printer(record));
    return Status::done;
}

Status info_recursive(const Request& request, ReportOn& record) {
    CObject* const object = find_or_root(request, record.handle);
    if (object == nullptr) return Status::failed;
    object->InfoRecursive(request.printer(record));
    return Status::done;
}

Status level(const Request& request, Value& record) {
    const CObject* const object = find(request, record.handle);
    if (object == nullptr) return Status::failed;
    record.value = static_cast<std::uint32_t>(object->DbgLevelGet());
    request.say("%s: GET DEBUG LEVEL - object: %p - level = %d\n", object, record.value);
    return Status::done;
}

Status set_level(const Request& request, Value& record) {
    CObject* const object = find(request, record.handle);
    if (object == nullptr) return Status::failed;
    const int wanted = level_of(record.value);
    record.value = static_cast<std::uint32_t>(object->DbgLevelSet(wanted));
    request.say("%s: SET DEBUG LEVEL - object: %p - level = %d [before = %d]\n", object, wanted,
                record.value);
    return Status::done;
}

Status set_levels(const Request& request, Value& record) {
    CObject* const object = find_or_root(request, record.handle);
    if (object == nullptr) return Status::failed;
    const int wanted = level_of(record.value);
    record.value = static_cast<std::uint32_t>(object->DbgRecursiveSet(wanted));
    request.say("%s: SET RECURSIVE DEBUG LEVEL - root: %p - level = %d\n", object, wanted);
    return Status::done;
}

Status special_function(const Request& request, SpecialFunction& record) {
    CObject* const object = find(request, record.handle);
    if (object == nullptr) return Status::failed;
    const auto [a, b, c, d] = record.arguments;
    const unsigned long long result = object->SpecialFn(a, b, c, d);
    request.say("%s: SPECIAL FN - object: %p - return = %llX \n", object, result);
    return Status::done;
}

} // namespace pellum::debug
