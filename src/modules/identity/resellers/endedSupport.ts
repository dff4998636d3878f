import type { AxiosError } from "axios";
import { $alert } from "@/core/dialogs";
import { switchOrg } from "@/core/session/switchOrg";
import { useAppStore } from "@/core/stores/app";
import { onCallFailure } from "@/core/services/http";

let isLeaving = false;

/** The access to a client company is over: the user goes back to his own, and his session goes on. */
async function leave({ response }: AxiosError): Promise<void> {
  const { code, message } = (response?.data ?? {}) as { code?: string; message?: string };
  const { currentOrg, infoLogin } = useAppStore();
  // Several calls of the page may fail at once, and pages of the client may still call from the background.
  const isThere = currentOrg.id && !infoLogin.orgs.some(({ id }) => id === currentOrg.id);
  if (code !== "SUPPORT_ACCESS_ENDED" || !isThere || isLeaving) return;
  isLeaving = true;
  try {
    const own = infoLogin.orgs.find(({ id }) => id === currentOrg.revendaId) ?? infoLogin.orgs[0];
    if (own) await switchOrg(own.id);
    void $alert({ title: "Acesso de suporte", text: message, icon: "info" });
  } finally {
    isLeaving = false;
  }
}

export const followEndedSupport = (): void => onCallFailure((failure) => void leave(failure));
