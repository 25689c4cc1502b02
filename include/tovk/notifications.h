/* The events that the library tells of. For each there is its number, kBXNotify<Event>, and the type of its
 * procedures, BXNotify<Event>Proc:
 *
 *     static void opened(PDDoc doc, void* clientData) { ... }
 *     BXNotifyDocDidOpenProc procedure = opened;
 *     BWExtensionMgrRegisterNotification(kBXNotifyDocDidOpen, NULL, (BXProcedure)procedure, NULL);
 */
#ifndef TOVK_NOTIFICATIONS_H
#define TOVK_NOTIFICATIONS_H

#include "tovk/pd/events.h"

#define TOVK_NOTIFICATION(selector, name, ...) kBXNotify##name = selector,
enum {
#include "tovk/notifications.def"
};
#undef TOVK_NOTIFICATION

#define TOVK_NOTIFICATION(selector, name, ...) \
  typedef void (*BXNotify##name##Proc)(__VA_ARGS__ void* clientData);
#include "tovk/notifications.def"
#undef TOVK_NOTIFICATION

#endif
