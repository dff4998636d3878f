import type { WidgetConfigJson } from "#schema/supportcenter/widget/widget_pb.js";
import { keep, kept, session } from "./siteMemory";

/** The word with which a site speaks first: once in a visit, whoever invites, and to nobody who talks already. */
export function makeInvitation(place: string, talks: () => boolean, show: (text: string) => void) {
  const wasInvited = () => Boolean(kept(`${place}.invited`, session));

  function invite(text: string) {
    if (talks() || wasInvited()) return;
    keep(`${place}.invited`, "1", session);
    show(text);
  }

  /** The widget's own, some time after the visit began, also where he has gone on to another page since. */
  function inviteLater({ invitation }: WidgetConfigJson, address: () => string) {
    const { enabled, afterSeconds = 30, text = "", page: part = "" } = invitation ?? {};
    if (!enabled || !text || wasInvited()) return;
    const began = Number(kept(`${place}.since`, session)) || Date.now();
    keep(`${place}.since`, String(began), session);
    const isThere = () => !part || address().includes(part);
    setTimeout(() => isThere() && invite(text), Math.max(0, began + afterSeconds * 1000 - Date.now()));
  }

  return { invite, inviteLater };
}
