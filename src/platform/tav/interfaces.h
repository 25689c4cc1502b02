/* The graphics, color and font layers are reached through interfaces. An interface is a named set of
 * methods, and a layer registers a procedure for each method. Callers look the interface up and call through
 * its typed members, so a client can replace a layer's procedures by its own.
 *
 * An interface is declared once, as a list of methods: name, name of the procedure, result, arguments.
 *
 *     #define QEL_FUNCTION_METHODS(METHOD)                                    \
 *       METHOD(GetType, "QELFunctionGetTypeProc", int32_t, QELFunction*)      \
 *       METHOD(GetDimIn, "QELFunctionGetDimInProc", int32_t, QELFunction*)
 *     TAV_INTERFACE(QELFunctionInterface, QEL_FUNCTION_METHODS)
 *
 * The layer fills it in and registers it when it starts; a method left out raises "not implemented" when
 * called:
 *
 *     TAVRegisterProcs(QELFunctionInterface{.GetType = functionType, .GetDimIn = functionInputs});
 *
 * Callers get it, or null when it is not registered or a method is missing:
 *
 *     if (const auto* functions = TAVGet<QELFunctionInterface>()) functions->GetType(function);
 */
#pragma once

#include <atomic>
#include <cstdint>
#include <cstring>

#include "tovk/bx.h"

namespace tovk {

struct TAVMethod {
  const char* method;
  const char* procedure;
};

#define TAV_INTERFACE(Interface, METHODS)                                \
  struct Interface {                                                     \
    METHODS(TAV_MEMBER)                                                  \
    static constexpr const char* interfaceName = #Interface;             \
    static constexpr ::tovk::TAVMethod methods[] = {METHODS(TAV_NAMES)}; \
  };
#define TAV_MEMBER(method, procedure, result, ...) result (*method)(__VA_ARGS__) = nullptr;
#define TAV_NAMES(method, procedure, ...) {#method, procedure},

/* ---- Registering ---- */

/* Registers one procedure. With a null address, calling the method raises "not implemented". */
void TAVRegisterProcAddress(const char* interfaceName, const char* method, const char* procedure,
                            BXProcedure address);
void TAVUnregisterInterface(const char* interfaceName);

template <class Interface>
void TAVRegisterProcs(const Interface& implementation) {
  static_assert(sizeof implementation == sizeof(BXProcedure) * std::size(Interface::methods));
  const auto* slots = reinterpret_cast<const char*>(&implementation);
  for (const TAVMethod& names : Interface::methods) {
    BXProcedure address;
    std::memcpy(&address, slots, sizeof address);
    slots += sizeof address;
    TAVRegisterProcAddress(Interface::interfaceName, names.method, names.procedure, address);
  }
}

template <class Interface>
void TAVUnregister() {
  TAVUnregisterInterface(Interface::interfaceName);
}

/* Offers each registered procedure to a client, which returns its replacement, or null to keep it. A
 * method without an implementation is offered as null. */
using TAVReplaceProc = BXProcedure (*)(const char* interfaceName, const char* method, const char* procedure,
                                       BXProcedure present, void* clientData);
void TAVOffer(TAVReplaceProc replace, void* clientData);

/* ---- Asking ---- */

/* Null when none is registered. */
BXProcedure TAVGetProcedure(const char* interfaceName, const char* method, const char* procedure);

/* Returns a counter that changes whenever an interface is registered, removed or replaced. Never 0. */
uint32_t TAVGetRegistrationStamp();

/* Fills `slots` with the procedures of `methods`; false when one is missing. */
bool TAVAcquireProcTable(const TAVMethod* methods, size_t count, const char* interfaceName, void* slots);

/* Returns the interface with its current procedures, or null. Every call returns the same static table. */
template <class Interface>
const Interface* TAVGet() {
  static Interface table;
  static std::atomic<uint32_t> stamp;
  const uint32_t now = TAVGetRegistrationStamp();
  if (stamp.load(std::memory_order_acquire) == now) [[likely]]
    return &table;
  if (!TAVAcquireProcTable(Interface::methods, std::size(Interface::methods), Interface::interfaceName,
                           &table))
    return nullptr;
  stamp.store(now, std::memory_order_release);
  return &table;
}

}  // namespace tovk
