import type { AxiosError, AxiosResponse } from "axios";
import { defineStore } from "pinia";
import { ref, shallowRef } from "vue";
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import type { ErrorDetail } from "@/core/services/errors";
import { httpClient, onCallFailure } from "@/core/services/http";

interface ApprovalQuestion {
  texto?: string;
  type?: string;
  recordId?: string;
  recordLabel?: string;
  scope?: ApprovalJson["scope"] | null;
  /** Company of the record; missing: the current one. */
  orgId?: string;
}

/** The question for a supervisor's consent: one at a time, for all who wait for it. */
export const useApprovalStore = defineStore("approval", () => {
  const texto = ref("");
  const type = ref("");
  const recordId = ref("");
  const recordLabel = ref("");
  const scope = shallowRef<ApprovalJson["scope"] | null>(null);
  const orgId = ref("");
  /** The request on the server, once it is sent. */
  const solicitacaoId = ref("");
  const aguardandoDecisao = ref(false);
  const visible = ref(false);
  const pendente = shallowRef<Promise<boolean> | null>(null);
  let answer: (granted: boolean) => void = () => {};

  /** Opens the dialog; true once the consent is given, false when it is refused or the dialog closed. */
  function pedir(question: ApprovalQuestion): Promise<boolean> {
    if (visible.value && pendente.value) return pendente.value;
    texto.value = question.texto || "Esta operação precisa da liberação de um usuário autorizado.";
    type.value = question.type ?? "";
    recordId.value = question.recordId ?? "";
    recordLabel.value = question.recordLabel ?? "";
    scope.value = question.scope ?? null;
    orgId.value = question.orgId ?? "";
    solicitacaoId.value = "";
    aguardandoDecisao.value = false;
    visible.value = true;
    pendente.value = new Promise((resolve) => (answer = resolve));
    return pendente.value;
  }

  /** Closes the dialog and tells everybody who waits. */
  function responder(granted: boolean) {
    visible.value = false;
    aguardandoDecisao.value = false;
    pendente.value = null;
    answer(granted);
  }

  /** Asks for the consent that a refused call needs, and sends the call again once it is given. */
  async function retryAfterAuthorization(
    failure: AxiosError,
    body: { details?: ErrorDetail[] },
  ): Promise<AxiosResponse> {
    const { reason, metadata = {} } = body.details?.[0] ?? {};
    // The call may come from a page whose company is not the one in front.
    const { headers } = failure.config!;
    const orgId = String(headers.get("Grpc-Metadata-tenant") || headers.get("org") || "");
    const granted = await pedir({ ...metadata, texto: reason, scope: parseScope(metadata.scope), orgId });
    if (!granted) throw failure;
    return httpClient.request(failure.config!);
  }

  return {
    texto,
    type,
    recordId,
    recordLabel,
    scope,
    orgId,
    solicitacaoId,
    aguardandoDecisao,
    visible,
    pendente,
    pedir,
    responder,
    retryAfterAuthorization,
  };
});

function parseScope(text?: string): ApprovalJson["scope"] | null {
  try {
    const scope = JSON.parse(text ?? "");
    return scope && typeof scope === "object" ? scope : null;
  } catch {
    return null;
  }
}

/** Makes calls that are refused for want of an approval ask for one, instead of failing at once. */
export function askForApprovals(): void {
  onCallFailure((failure) => {
    const body = failure.response?.data as { details?: ErrorDetail[] } | undefined;
    if (body?.details?.[0]?.metadata?.type) return useApprovalStore().retryAfterAuthorization(failure, body);
  });
}
