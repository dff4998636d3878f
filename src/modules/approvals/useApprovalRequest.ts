import { computed, onScopeDispose, ref, shallowRef, watch } from "vue";
import type { ApprovalJson } from "#schema/approval/approval_pb.js";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWork } from "@/core/dialogs/useWork";
import { subscribeRealtime } from "@/core/realtime";
import { useAppStore } from "@/core/stores/app";
import { ApprovalService } from "./shared/ApprovalService";
import { situationOf } from "./requests";
import { useSharedNow } from "./sharedNow";
import { useApprovalStore } from "./shared/store";

/** The hub tells of a decision at once; where it cannot be reached, the page asks for itself. */
const POLL_MS = 5000;

/** The request behind the open dialog: who may decide, sending it, and waiting for what is decided. */
export function useApprovalRequest() {
  const store = useApprovalStore();
  const service = new ApprovalService(store.orgId);
  const now = useSharedNow();
  const approvers = ref<string[]>();
  const request = shallowRef<ApprovalJson>();
  const situation = computed(() => request.value && situationOf(request.value, now.value));
  const names = useLoad();
  const sending = useWork("", "inPlace");
  /** Once the request is sent, a failure to load the approvers' names matters no more. */
  const error = computed(() => sending.failure || (request.value ? "" : names.failure));

  void names.run(
    () => service.quemLibera(store.type),
    (found) => (approvers.value = found),
  );

  async function check() {
    if (!store.aguardandoDecisao) return;
    try {
      request.value = await service.buscar(store.solicitacaoId);
    } catch (failure) {
      // The next look may succeed; the user sees meanwhile that there is no decision.
      console.warn("Liberação não consultada:", failure);
    }
  }

  const send = () =>
    sending.run(async () => {
      const { texto: text, type, recordId, recordLabel, scope, pendente } = store;
      const sent = await service.solicitar({ type, text, recordId, recordLabel, scope: scope ?? undefined });
      // The dialog was closed meanwhile, and may ask something else by now.
      if (store.pendente !== pendente) return;
      request.value = sent;
      store.solicitacaoId = sent.id!;
      store.aguardandoDecisao = true;
    });

  watch(situation, (next) => {
    if (next !== "pending") store.aguardandoDecisao = false;
    if (next === "granted") store.responder(true);
  });
  // Nobody waits for an answer in a session that has ended.
  watch(
    () => useAppStore().isAuthenticated,
    (isSignedIn) => isSignedIn || store.responder(false),
  );

  const unsubscribe = subscribeRealtime("approvals", {
    ...(store.orgId && { params: { org: store.orgId } }),
    onMessage: check,
    onReconnect: check,
  });
  const timer = setInterval(check, POLL_MS);
  onScopeDispose(() => {
    unsubscribe();
    clearInterval(timer);
  });

  return { approvers, request, error, sending, situation, now, send };
}
