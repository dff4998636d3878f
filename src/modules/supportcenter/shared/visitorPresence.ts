/** Who is on the company's sites, and which operators are at their consoles: once for the whole page. */
import { reactive, shallowReactive } from "vue";
import type { OperatorViewingJson } from "#schema/supportcenter/operator/operator_pb.js";
import { subscribeRealtime } from "@/core/realtime";
import { newUuid } from "@/core/services/records";
import { useAppStore } from "@/core/stores/app";
import { criaRastreadorPresenca } from "./presenceTracker";
import { OperatorService } from "./registers";
import { VisitorService } from "./VisitorService";

/** Visitors who are online, of the company that was opened last. */
export const presencaVisitantes = shallowReactive({ online: new Set<string>(), pronto: false });

interface Follower {
  count: number;
  end: () => void;
}

/** One subscription for each company: several can be open in one page. */
const followed = new Map<string, Follower>();
let shown = "";
let service: VisitorService | undefined;

function follow(org: string): Follower {
  const tracker = criaRastreadorPresenca({
    aoMudar: () => shown === org && (presencaVisitantes.online = tracker.online()),
  });
  let newest = 0;
  const tiraRetratoPresenca = async () => {
    const own = ++newest;
    tracker.comecaRetrato();
    try {
      const entries = await (service ??= new VisitorService()).presence();
      // Drop the answer if a newer snapshot was asked for meanwhile.
      if (own !== newest) return;
      tracker.retrato(entries);
      if (shown === org && followed.has(org)) presencaVisitantes.pronto = true;
    } catch (error) {
      if (own === newest) tracker.falhouRetrato();
      console.warn("[Atendimento] Falha ao ler quem está no site:", error);
    }
  };
  const end = subscribeRealtime("supportcenter-visitors-presence", {
    params: { org },
    onConnect: () => void tiraRetratoPresenca(),
    onJoin: tracker.entrada,
    onLeave: tracker.saida,
  });
  return { count: 0, end };
}

export function assinaPresencaVisitantes(org: string): () => void {
  if (shown !== org) Object.assign(presencaVisitantes, { online: new Set(), pronto: false });
  shown = org;
  const own = followed.get(org) ?? follow(org);
  followed.set(org, own);
  own.count++;
  let isReleased = false;
  return () => {
    if (isReleased) return;
    isReleased = true;
    if (--own.count > 0) return;
    own.end();
    followed.delete(org);
    if (shown === org) presencaVisitantes.pronto = false;
  };
}

/** Debounce: changes that follow each other within this time are reported once. */
const REPORT_AFTER = 1000;
const TRY_AGAIN = 2000;

interface Screen {
  available: boolean;
  caseId: string;
}

function makeOperators() {
  const state = reactive({ vendo: {} as Record<string, string[]>, disponiveis: 0, online: [] as string[] });
  const service = new OperatorService();
  const screenId = newUuid();
  let screen: Screen | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let ends: (() => void)[] = [];

  function take(viewing: readonly OperatorViewingJson[] = [], count = 0) {
    const byOperator: Record<string, string[]> = {};
    for (const { operatorId = "", caseId = "" } of viewing) (byOperator[operatorId] ??= []).push(caseId);
    state.vendo = byOperator;
    state.disponiveis = count;
  }

  async function send() {
    timer = undefined;
    if (!screen) return;
    try {
      const { viewing, availableOperatorCount } = await service.updatePresence({
        available: screen.available,
        viewingCaseId: screen.caseId,
        screenId,
      });
      take(viewing, availableOperatorCount);
    } catch {
      timer ??= setTimeout(() => void send(), TRY_AGAIN);
    }
  }

  function report(next: Screen) {
    if (screen?.available === next.available && screen.caseId === next.caseId) return;
    screen = next;
    clearTimeout(timer);
    timer = setTimeout(() => void send(), REPORT_AFTER);
  }

  /** Starts following operators while a console is open; `onOwn` takes events for this operator alone. */
  // eslint-disable-next-line @typescript-eslint/no-explicit-any -- each event has a form of its own
  function begin(onOwn: (event: string, data: any) => void): void {
    const { currentOrg, infoLogin } = useAppStore();
    const org = currentOrg.id;
    ends = [
      // An operator counts as present only while this channel is connected.
      subscribeRealtime("supportcenter-operator", {
        params: { org, user: infoLogin.userId },
        onMessage: (data, event) => onOwn(event, data),
        onConnect: () => void send(),
      }),
      subscribeRealtime("supportcenter-operators", {
        params: { org },
        onMessage: (data) => {
          take((data.viewing as OperatorViewingJson[]) ?? [], data.available_operator_count as number);
          state.online = (data.online_user_ids as string[]) ?? [];
        },
      }),
    ];
  }

  function leave(): void {
    clearTimeout(timer);
    timer = undefined;
    if (screen) void service.updatePresence({ available: false, leaving: true, screenId }).catch(() => undefined);
    screen = undefined;
    for (const end of ends.splice(0)) end();
  }

  return { state, begin, report, leave };
}

let operators: ReturnType<typeof makeOperators> | undefined;
export const usaPresencaOperadores = () => (operators ??= makeOperators());
