/*
 * Sends a request for support access and polls until it is answered, withdrawn or over. `request`
 * registers it, `poll` asks for its status, and both close through `end`, which clears the state
 * before it reports the outcome. `requestId` marks the request being waited for, and `isOver`
 * tells a late answer that the dialog has ended.
 */
import { computed, onScopeDispose, reactive, ref } from "vue";
import { useWork } from "@/core/dialogs/useWork";
import type { AccessOutcome } from "@/modules/identity/resellers/supportEntry";
import type { SupportAccessService } from "@/modules/identity/resellers/SupportAccessService";

const POLL_MS = 3000;

/** A request for support access, from the form to the client's answer. `finish` hears how it ended. */
export function useSupportRequest(
  service: SupportAccessService,
  orgId: string,
  finish: (outcome: AccessOutcome) => void,
) {
  const form = reactive({ targetUserId: "", reason: "", waiver: false });
  const isWaiting = ref(false);
  const work = useWork("Pedido de acesso");
  // A reason of blanks doesn't count. A waiver takes the place of the chosen user.
  const isComplete = computed(() => Boolean(form.reason.trim() && (form.waiver || form.targetUserId)));
  let requestId = "";
  let isOver = false;
  let timer: ReturnType<typeof setInterval> | undefined;

  function stop() {
    clearInterval(timer);
    timer = undefined;
    isWaiting.value = false;
  }

  function end(outcome: AccessOutcome) {
    stop();
    isOver = true;
    // Clearing the id makes a status call still under way fail its comparison in `poll`, so the
    // outcome isn't reported twice.
    requestId = "";
    finish(outcome);
  }

  /** Nobody waits for the answer any more, so the client need not give one. */
  const withdraw = (id: string) =>
    service.end(id).catch((error) => console.warn("Pedido de acesso não encerrado:", error.message));

  async function poll() {
    // The id is kept across the wait: if the user gives up meanwhile, `requestId` is "" and the
    // late answer is dropped.
    const asked = requestId;
    if (!asked) return stop();
    // A lost answer changes nothing: the next look tells.
    const answer = await service.requestStatus(asked, orgId).catch(() => undefined);
    if (!answer || asked !== requestId || answer.status === "SUPPORT_ACCESS_STATUS_PENDING") return;
    // Any settled status other than active or denied counts as expired.
    if (answer.status === "SUPPORT_ACCESS_STATUS_ACTIVE") end("granted");
    else end(answer.status === "SUPPORT_ACCESS_STATUS_DENIED" ? "denied" : "expired");
  }

  async function send() {
    const { targetUserId, waiver } = form;
    const asked = {
      orgId,
      targetUserId: waiver ? "" : targetUserId,
      reason: form.reason.trim(),
      ...(waiver && { waiver }),
    };
    const answer = await service.requestAccess(asked).catch((failure: unknown) => {
      // The user has closed the dialog: do not show a failure.
      if (!isOver) throw failure;
    });
    if (!answer) return;
    const { id = "", status } = answer;
    // The user gave up before the id was known, so `giveUp` had nothing to withdraw; it happens
    // here.
    if (isOver) return void withdraw(id);
    requestId = id;
    // Access can be open at once, and then no timer starts.
    if (status === "SUPPORT_ACCESS_STATUS_ACTIVE") return end("granted");
    isWaiting.value = true;
    timer = setInterval(poll, POLL_MS);
  }

  async function request(): Promise<void> {
    if (!isComplete.value || isWaiting.value) return;
    await work.run(send, { failed: "Não foi possível registrar o pedido de acesso." });
  }

  function giveUp() {
    // Must come before `end`, which empties the id.
    if (requestId) void withdraw(requestId);
    end("empty");
  }

  // Without this the timer would go on polling after the component is gone.
  onScopeDispose(stop);
  return { form, isComplete, work, isWaiting, request, giveUp };
}
