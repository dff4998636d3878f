/** Issues notes of services automatically for recurring sales, on the day that these name, and reports refusals. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, dayInMonth, type Day } from "../../../src/core/money/dueDates.ts";
import { isHalted, periodOf } from "../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { Context } from "../../core/context.ts";
import { quietly } from "../../core/dispatch.ts";
import { Refusal } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyDay, everyMinute, lastDayOfWork } from "../../core/starting.ts";
import type { Entry, Store } from "../../core/store.ts";
import { orders } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { debtsOfSale } from "../orders/shared/saleTitles.ts";
import { withSuccessors } from "../titles/shared/successors.ts";
import { methodOf, paidWith } from "../titles/shared/titles.ts";
import { findSigner } from "../settings/shared/installedCertificate.ts";
import { issueFromOrders } from "./shared/fromOrders.ts";
import { regimeFor } from "./shared/notes.ts";
import { SAME_NOTE } from "./shared/twins.ts";
import { missingRates } from "./taxes.ts";

/** Sales whose note is due, by id, for the whole installation. */
const DUE = "gateway.NfseDue";
/** Months of contracts whose note waits for their payment, such as that of a boleto. */
const UNPAID = "gateway.NfseUnpaid";
/** Sales for whose work somebody has typed a note: whether they need another one is for people to say. */
const NOTED = "gateway.NfseNoted";

const refused = defineEvent({
  key: "fiscal.nfse.automatica",
  name: "NFS-e automática não emitida",
  description: "Falta algo na nota que devia sair sozinha",
  group: "fiscal",
  permission: "fiscal.nfse.emite",
});

/** Whether the sale was paid by a method without automatic notes, also if that was changed or deleted since: past months got none. */
const isExempt = (context: Context, { pagamentos = [] }: PedidoJson): boolean =>
  pagamentos
    .filter(isEffective)
    .some((payment) =>
      [methodOf(context, payment.formaPagamentoId), paidWith(context, payment)].some(
        (method) => method?.naoEmiteNfseAutomatica,
      ),
    );

/** The contract was stopped before this period began: whatever was paid for it goes back. */
const isCalledOff = ({ contract = {}, createdAt }: PedidoJson): boolean =>
  isHalted(contract) &&
  Boolean(contract.statusChangedAt) &&
  (periodOf({ contract, createdAt })?.start ?? "") > dayOf(contract.statusChangedAt!);

export function isDue(order: PedidoJson, day: Day = today()): boolean {
  if (isCalledOff(order)) return false;
  const { dfe, contract, situacao, createdAt } = order;
  const {
    momento = dfe?.nfse?.nfseAutoEmite ? "MOMENTO_EMISSAO_PAGAMENTO" : undefined,
    diasAntes = 0,
    diaDoMes = 0,
  } = dfe?.emissaoAutomatica ?? {};
  // The system makes cycles some days before they begin.
  const made = dayOf(createdAt ?? new Date());
  const begin = [made, periodOf(order)?.start ?? made].sort()[1]!;
  switch (momento) {
    case "MOMENTO_EMISSAO_PAGAMENTO":
      return situacao === "FECHADO";
    case "MOMENTO_EMISSAO_CRIACAO":
      return day >= begin;
    case "MOMENTO_EMISSAO_DIAS_ANTES":
      return Boolean(contract?.dueDate) && day >= addDays(dayOf(contract!.dueDate!), -diasAntes);
    case "MOMENTO_EMISSAO_DIA_DO_MES": {
      // The first such day since the cycle began.
      const first = dayInMonth(begin, diaDoMes || 1);
      return day >= (first >= begin ? first : dayInMonth(addDays(`${begin.slice(0, 7)}-28`, 5), diaDoMes || 1));
    }
    default:
      return false;
  }
}

const isOpen = ({ situacao, tipo, servicos, nfseId, contract, valorTotal }: PedidoJson): boolean =>
  Boolean(servicos?.length) &&
  Number(valorTotal) > 0 &&
  !nfseId &&
  !contract?.courtesy &&
  !documentType(tipo).isOffer &&
  (situacao === "PENDENTE" || situacao === "FECHADO");

const owesNote = (context: Context, order: PedidoJson): boolean =>
  isOpen(order) && isDue(order) && !isExempt(context, order);

const isNotedOncePaid = ({ dfe }: PedidoJson): boolean =>
  dfe?.emissaoAutomatica?.momento === "MOMENTO_EMISSAO_PAGAMENTO";

/** What is still owed of a month whose note comes once it is paid, and when the rest was. */
function creditOf(context: Context, order: PedidoJson): { isOpen: boolean; paidAt?: string } {
  const { contract, pagamentos } = order;
  if (!contract || !isNotedOncePaid(order)) return { isOpen: false };
  const debts = withSuccessors(context, debtsOfSale(context, { pagamentos: pagamentos?.filter(isEffective) }));
  return {
    isOpen: debts.some(({ situacao }) => situacao === "PENDENTE"),
    paidAt: debts
      .flatMap(({ ultimoPagamentoEm = [] }) => ultimoPagamentoEm)
      .sort()
      .at(-1),
  };
}

everyDay((context) => {
  const { store, orgId } = context;
  for (const { id } of store.list(UNPAID, orgId)) {
    const order = orders(context).find(id);
    const { isOpen, paidAt } = order && owesNote(context, order) ? creditOf(context, order) : {};
    if (isOpen) continue;
    store.remove(UNPAID, orgId, id);
    if (paidAt) store.put(DUE, "", { id, data: { orgId, since: paidAt } });
  }
});

/** Since when the note is due. The gateway may have been off on its day, at the end of a month whose taxes it belongs to. */
function dueSince(context: Context, order: PedidoJson): string {
  const now = new Date().toISOString();
  const [last, made] = [lastDayOfWork(context) ?? today(), dayOf(order.createdAt ?? now)];
  let day = today();
  if (isNotedOncePaid(order)) return now;
  for (let before = addDays(day, -1); before > last && before >= made && isDue(order, before);)
    [day, before] = [before, addDays(before, -1)];
  return day === today() ? now : startOf(day);
}

function remember(context: Context, order: PedidoJson): void {
  const { store, orgId } = context;
  if (owesNote(context, order) && !store.get(DUE, "", order.id!) && !store.get(NOTED, orgId, order.id!))
    store.put(DUE, "", { id: order.id!, data: { orgId, since: dueSince(context, order) } });
}

joinSales("serviceNotes", {
  changed: (context, order) => remember(context, order),
  // Chosen for a month that is paid already. Those that are over were noted in another way.
  stored: (context, order, before) => {
    if (before && isNotedOncePaid(order) && !isNotedOncePaid(before) && (periodOf(order)?.end ?? "") > today())
      remember(context, order);
  },
});

/** Whoever was refused the note of a month has issued it elsewhere a week later, or wants none. */
const isOfPast = (order: PedidoJson, before: Day): boolean =>
  order.dfe?.emissaoAutomatica?.momento === "MOMENTO_EMISSAO_CRIACAO" && isDue(order, before);

everyDay((context) => {
  const weekAgo = addDays(today(), -7);
  // Months that began while the gateway was off still get theirs.
  const before = [lastDayOfWork(context) ?? weekAgo, weekAgo].sort()[0]!;
  const conditions = [
    {
      fieldName: "dfe.emissaoAutomatica.momento",
      operator: "IN" as const,
      value: "'MOMENTO_EMISSAO_CRIACAO','MOMENTO_EMISSAO_DIAS_ANTES','MOMENTO_EMISSAO_DIA_DO_MES'",
    },
  ];
  for (const order of orders(context).iterate({
    match: { tipo: "TIPO_CONTRACT", situacao: ["PENDENTE", "FECHADO"] },
    conditions,
  }))
    if (!isOfPast(order, before)) remember(context, order);
});

/** Tells users who may issue the note why it was not issued automatically. */
function tell(context: Context, order: PedidoJson, reason: string): void {
  const title = `NFS-e de ${documentLabel(order)} não emitida`;
  notify(context, { event: refused, title, body: reason, actionUrl: "/nfse" });
}

/** What all of a company's notes wait for. They go out by themselves once it is there. */
interface Wait {
  title: string;
  body: string;
  actionUrl: string;
}

const forRate: Wait = {
  title: "As NFS-e automáticas esperam a alíquota da CBS",
  body: "Elas saem sozinhas assim que a alíquota do ano estiver no sistema. Até lá, não emita as mesmas notas em outro lugar.",
  actionUrl: "/assistente-fiscal",
};

/** Whoever has no valid certificate for so long notes his services elsewhere, or not at all. */
const LONGEST_DAYS = 31;

function forCertificate(context: Context): Wait | undefined {
  try {
    findSigner(context);
    return undefined;
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure;
    return {
      title: "As NFS-e automáticas esperam o certificado",
      body: `${failure.message} Depois elas saem sozinhas: não emita as mesmas notas em outro lugar.`,
      actionUrl: "/configuracoes?aba=fiscal",
    };
  }
}

/** Says once that notes wait, so that nobody issues the same ones elsewhere. */
function tellWaiting(context: Context, waiting: readonly Entry[], wait: Wait): void {
  const [first] = waiting;
  if (waiting.some(({ data }) => data.told === wait.title)) return;
  context.transaction(() => {
    context.store.put(DUE, "", { id: first!.id, data: { ...first!.data, told: wait.title } });
    notify(context, { event: refused, ...wait });
  });
}

/** Issues all due notes, each once; after a refusal the user has to correct and send it. */
export async function issueDue(store: Store): Promise<void> {
  for (const [orgId, due] of Map.groupBy(store.list(DUE, ""), ({ data }) => String(data.orgId)))
    await quietly(() => issueOf(new Context(store, { orgId }), due));
}

async function issueOf(context: Context, due: readonly Entry[]): Promise<void> {
  // The note belongs to the day on which it became due, also when midnight comes first.
  const dayOfDue = ({ data }: Entry) => data.since as string | undefined;
  const uncertified = forCertificate(context);
  const earliest = startOf(addDays(today(), -LONGEST_DAYS));
  const waits = Map.groupBy(due, (one) => {
    const note = { dataCompetencia: dayOfDue(one) };
    if (missingRates(note, regimeFor(context, note))) return forRate;
    return (dayOfDue(one) ?? "") > earliest ? uncertified : undefined;
  });
  for (const [wait, waiting] of waits) if (wait) tellWaiting(context, waiting, wait);
  // After an internal error, try the sale again later, and go on with the others.
  for (const one of waits.get(undefined) ?? []) await quietly(() => issueOne(context, one.id, dayOfDue(one)));
}

async function issueOne(context: Context, id: string, dataCompetencia?: string): Promise<void> {
  const order = orders(context).find(id);
  try {
    // Its payment may have been taken back since.
    if (order && owesNote(context, order)) {
      if (creditOf(context, order).isOpen) context.store.put(UNPAID, context.orgId, { id, data: {} });
      else await issueFromOrders(context, { ids: [id], dataCompetencia });
    }
  } catch (failure) {
    if (!(failure instanceof Refusal)) throw failure;
    tell(context, order!, failure.message);
    if (failure.code === SAME_NOTE) context.store.put(NOTED, context.orgId, { id, data: {} });
  }
  context.store.remove(DUE, "", id);
}
everyMinute(issueDue);
