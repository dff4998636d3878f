/** Customers who ring for this operator: somebody has to take them. */
import { onScopeDispose } from "vue";
import { $showMessage } from "@/core/dialogs";
import { useLoad } from "@/core/dialogs/useLoad";
import { useWorks } from "@/core/dialogs/useWork";
import { serverNow } from "@/core/services/serverClock";
import { closeDesktopNotice, notifyDesktop } from "@/modules/notifications/shared/desktopNotification";
import { ChatService } from "../shared/ChatService";
import { logged } from "../shared/logged";
import type { Bell } from "./bell";
import { addRing, rescueOf, type Ring, ringFromEvent, takesPart } from "./rings";
import type { CaseActions } from "./useCaseActions";
import type { CaseList } from "./useCaseList";
import { noticeTag } from "./useCaseOpening";
import type { Console } from "./state";

type RingData = Parameters<typeof ringFromEvent>[0];

export function useRings(desk: Console, list: CaseList, actions: CaseActions, bell: Bell) {
  const { state, rings, user } = desk;

  // The clock calls this every second, so it returns before touching rings when nothing is over; a
  // new array each time would set off all that depends on it. The desktop notice goes together
  // with its ring.
  function dropRings(isOver: (ring: Ring) => boolean) {
    const over = rings.value.filter(isOver);
    if (!over.length) return;
    rings.value = rings.value.filter((ring) => !isOver(ring));
    for (const { caseId } of over) void closeDesktopNotice(noticeTag(caseId));
  }

  function onRing(data: RingData) {
    const ring = ringFromEvent(data, serverNow());
    if (!ring) return;
    rings.value = addRing(rings.value, ring);
    bell.sound(state.preferences.ringTone);
    list.reloadSoon();
    // The ring is already in the list and has sounded by now. Only the desktop notice depends on
    // the preference and on the console being out of sight.
    if (!state.preferences.desktopNotifications || desk.isInView()) return;
    const name = ring.visitorName || ring.title || "Novo atendimento";
    void notifyDesktop(ring.rescue ? "Cliente sem resposta" : "Atendimento chamando você", {
      ...bell.notice(ring.caseId),
      body: ring.preview ? `${name}: ${ring.preview}` : name,
      actions: ring.rescue
        ? [{ action: "join", title: "Entrar na conversa" }]
        : [
            { action: "accept-ring", title: "Aceitar" },
            { action: "reject-ring", title: "Recusar" },
          ],
      backgroundActions: ["reject-ring"],
      requireInteraction: true,
    });
  }

  const asking = useLoad();
  /** Loads customers who were already waiting when the console was opened. */
  async function loadRescues() {
    const isWaiting = { fieldName: "rescuing", fieldType: "BOOLEAN", value: "true" };
    await asking.run(
      () => new ChatService().crudList({ queue: "all", advanced: { conditions: [isWaiting] }, limit: 50 }),
      (rows) => {
        // This also runs after a reconnection, so cases that already ring are passed over and do
        // not appear twice. Those where the user takes part need no rescue from him.
        for (const row of rows)
          if (row.status <= 2 && !takesPart(row, user.id) && !rings.value.some(({ caseId }) => caseId === row.id))
            rings.value = addRing(rings.value, rescueOf(row));
      },
      { lost: logged("ler quem está sem resposta") },
    );
  }

  const accepting = useWorks("Atender", "warning");
  async function accept(caseId: string) {
    // Read before dropRings removes it: its rescue flag decides between join and acceptRing, and
    // its name is needed for the closing message.
    const ring = rings.value.find((one) => one.caseId === caseId);
    dropRings((one) => one.caseId === caseId);
    // Remembers where the operator was and what he had written. If the draft grows from "Bom" to
    // "Bom dia" while the server answers, the accepted case is only announced and his writing is
    // not interrupted.
    const before = state.selectedId;
    const { text } = desk.draftOf(before);
    const take = async () => {
      const answer = ring?.rescue ? await desk.service.join(caseId) : await desk.service.acceptRing(caseId);
      if (answer?.id) actions.apply(answer.id, answer);
      if (state.tab === "inbox") list.setTab("mine");
      // Open the accepted case only if the operator is not writing in another one.
      if (state.selectedId === before && desk.draftOf(before).text === text) await list.openById(caseId);
      else
        $showMessage({ type: "success", message: `${ring?.visitorName || "O cliente"} está entre as suas conversas` });
    };
    await accepting(caseId).run(take, {
      failed: "Não foi possível aceitar o atendimento.",
      // The ring is gone already, so the list is read again to show how the case really stands.
      lost: () => void list.reload(),
    });
  }

  async function reject(caseId: string) {
    // The ring disappears before the server answers, and it does not come back if the refusal
    // fails; the failure is only logged.
    dropRings((one) => one.caseId === caseId);
    await desk.service.rejectRing(caseId).catch(logged("recusar o atendimento"));
  }

  const clock = setInterval(() => {
    const now = serverNow();
    // Measured with the server's clock, like the start of the ring in onRing, so a wrong clock on
    // this computer does not end rings early or late. A ring is over in the very millisecond of
    // expiresAt.
    dropRings(({ expiresAt }) => expiresAt <= now);
  }, 1000);
  onScopeDispose(() => clearInterval(clock));

  return { dropRings, onRing, loadRescues, accept, reject };
}
