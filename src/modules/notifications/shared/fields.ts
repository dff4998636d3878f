/*
 * Captions for an announcement's fields; satisfies checks their names against the schema without
 * widening the object's own type.
 */
import type { AnnouncementJson } from "#schema/notification/notification_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

export const announcementFields = {
  [OF]: "notification.Announcement",
  title: { caption: "Título" },
  body: { caption: "Texto" },
  actionUrl: { caption: "Página que o aviso abre" },
} satisfies Fields<AnnouncementJson>;
