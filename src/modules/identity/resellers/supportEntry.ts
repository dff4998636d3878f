import { defineStore } from "pinia";
import { shallowRef } from "vue";
import { loadOrgLoginData, upsertSessionOrg } from "@/core/session/orgs";
import { useAppStore } from "@/core/stores/app";
import { usePagesStore } from "@/core/stores/pages";
import { SupportAccessService } from "./SupportAccessService";

/** "empty": the user gave up before asking, and needs no message. */
export type AccessOutcome = "granted" | "denied" | "expired" | "empty";

export interface ClientOrg {
  id: string;
  name?: string;
}

/** The request for access to a client company that is being written or waits for its answer: one at a time. */
export const useSupportAccessStore = defineStore("supportAccess", () => {
  const client = shallowRef<ClientOrg>();
  let settle: (outcome: AccessOutcome) => void = () => {};

  /** Opens the dialog, and resolves once the client has answered or the user gave up. */
  function ask(org: ClientOrg): Promise<AccessOutcome> {
    settle("empty");
    client.value = org;
    return new Promise((resolve) => (settle = resolve));
  }

  function finish(outcome: AccessOutcome) {
    client.value = undefined;
    settle(outcome);
  }

  return { client, ask, finish };
});

/** A company of the user's own, or one whose access is still open, needs no new request. */
async function isOpen(orgId: string, userId: string): Promise<boolean> {
  if (useAppStore().infoLogin.orgs.some(({ id }) => id === orgId)) return true;
  const accesses = await new SupportAccessService().listAccesses(orgId);
  return accesses.some((access) => access.userId === userId && access.status === "SUPPORT_ACCESS_STATUS_ACTIVE");
}

/**
 * Enters a client company as support, once its user or a waiver allows it. The company becomes the current one without
 * joining the user's own; the organisation selector marks it as support.
 */
export async function openClientOrgAccess(
  org: ClientOrg | string,
  userId: string,
): Promise<{ ok: boolean; reason: "" | "failed" | Exclude<AccessOutcome, "granted"> }> {
  const client = typeof org === "string" ? { id: org } : org;
  if (!client.id || !userId) return { ok: false, reason: "empty" };
  const outcome = (await isOpen(client.id, userId)) ? "granted" : await useSupportAccessStore().ask(client);
  if (outcome !== "granted") return { ok: false, reason: outcome };
  const record = await loadOrgLoginData(client.id, userId);
  if (!record) return { ok: false, reason: "failed" };
  upsertSessionOrg(record);
  await usePagesStore().enterOrg(record.id);
  return { ok: true, reason: "" };
}
