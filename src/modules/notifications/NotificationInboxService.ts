/*
 * Turns each request about notices, settings and devices into one call of the schema's
 * NotificationService through the inherited transport. Optional filters pass through filled first,
 * so that empty ones are not sent. Nothing of the answers is kept here; the only state is the set
 * of keys that publishing uses.
 */
import { NotificationService } from "#schema/notification/notification_calls.js";
import type {
  AnnouncementJson,
  DeviceJson,
  ListInboxRequestJson,
  NotificationEventJson,
  PreviewAudienceRequestJson,
  UnregisterDeviceRequestJson,
} from "#schema/notification/notification_pb.js";
import { OnceKeys } from "@/core/services/once";
import { ServiceTransport } from "@/core/services/ServiceTransport";

/** Leaves out what has no value, so that the server takes its own default. */
const filled = <T extends object>(request: T): Partial<T> =>
  Object.fromEntries(Object.entries(request).filter(([, value]) => value)) as Partial<T>;

/** The user's notices, what the company and the user want to hear of, and the devices that ring. */
export class NotificationInboxService extends ServiceTransport {
  /**
   * Lives as long as this instance, so another instance of the service starts with keys of its
   * own.
   */
  private readonly once = new OnceKeys();

  listInbox(query: ListInboxRequestJson = {}) {
    const { unreadOnly = false, includeArchived = false, category, scope, search, pageSize } = query;
    // The two flags stay outside filled, which would drop a false. A page size of 0 counts as
    // missing and becomes 30.
    return this.call(NotificationService.listInbox, {
      unreadOnly,
      includeArchived,
      ...filled({ category, scope, search }),
      pageSize: pageSize || 30,
    });
  }

  /** Asks nothing: every answer of the inbox and its realtime channel bring the number of unread notices. */
  async countUnread(): Promise<Record<string, never>> {
    // Holds no number, so a caller must not read it as zero unread notices.
    return {};
  }

  markAsRead(ids: string[]) {
    return this.call(NotificationService.markAsRead, { ids });
  }

  markAllAsRead(category?: string) {
    // A missing or empty category leaves an empty request, which names no category.
    return this.call(NotificationService.markAllAsRead, filled({ category }));
  }

  archive(ids: string[]) {
    return this.call(NotificationService.archive, { ids });
  }

  getSettings() {
    return this.call(NotificationService.getSettings, {});
  }

  saveOrgSettings(events: NotificationEventJson[]) {
    return this.call(NotificationService.saveOrgSettings, { events });
  }

  saveUserSettings(events: NotificationEventJson[]) {
    return this.call(NotificationService.saveUserSettings, { events });
  }

  getPushConfig() {
    return this.call(NotificationService.getPushConfig, {});
  }

  registerDevice(device: DeviceJson) {
    return this.call(NotificationService.registerDevice, { device });
  }

  unregisterDevice(request: UnregisterDeviceRequestJson) {
    return this.call(NotificationService.unregisterDevice, request);
  }

  publish(notification: AnnouncementJson) {
    // The notice's JSON text is part of what the key is asked for, so a changed title or body asks
    // for another one.
    const once = this.once.of("publish", JSON.stringify(notification));
    return this.call(NotificationService.publish, { notification }, { once });
  }

  async getPublishScopes() {
    // An answer without the list becomes an empty array, so callers can loop over it at once.
    return (await this.call(NotificationService.getPublishScopes, {})).scopes ?? [];
  }

  previewAudience(request: PreviewAudienceRequestJson) {
    return this.call(NotificationService.previewAudience, request);
  }
}
