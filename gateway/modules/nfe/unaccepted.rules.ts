/** A supplier's note brings its bills once it is accepted: of one that lies here, nobody would see that it is due. */
import type { NfeDuplicataJson, NfeJson } from "#schema/nfe/nfe_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { dayOf, dayText, startOf, today } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { isBilledBefore, lowersDebt } from "../../../src/modules/nfe/shared/codes.ts";
import type { Context } from "../../core/context.ts";
import { notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { broughtBills } from "../titles/shared/brought.ts";
import { typedBefore } from "./shared/acceptance.ts";
import { toBeChecked } from "./shared/issuerCancelled.ts";
import { labelOf, notes } from "./shared/notes.ts";

const TOLD = "gateway.UnacceptedNotes";
/** So long before it is due, a bill can still be paid in time. */
const AHEAD = 3;
/** What has been due for longer is left to those who look at the list. */
const LATE = 7;
/** Whoever accepts suppliers' notes has done so in this time. */
const LATELY = 60;

const firstDue = ({ duplicatas = [] }: NfeJson): NfeDuplicataJson | undefined =>
  duplicatas.filter(({ vencimento }) => vencimento).toSorted((a, b) => a.vencimento!.localeCompare(b.vencimento!))[0];

function isDue(note: NfeJson): boolean {
  const due = firstDue(note)?.vencimento;
  return Boolean(due) && dayOf(due!) >= addDays(today(), -LATE) && dayOf(due!) <= addDays(today(), AHEAD);
}

const isKnown = (context: Context, note: NfeJson): boolean =>
  isBilledBefore(note) ||
  lowersDebt(note.naturezaOperacao) ||
  typedBefore(context, note).length > 0 ||
  broughtBills(context, note).size > 0;

/** Names each note once. Who doesn't work with suppliers' notes hears nothing of them. */
export function tellUnaccepted(context: Context): void {
  const { store, orgId } = context;
  const lately = { fieldName: "dataHoraEmissao", operator: "GTE", value: startOf(addDays(today(), -LATELY)) } as const;
  const incoming = (situacao: string) => ({ match: { tipo: "nfeentrada", situacao }, conditions: [lately] });
  if (!notes(context).exists(incoming("ACEITA"))) return;
  const due = notes(context)
    .list(incoming("PENDENTE"))
    .filter((note) => isDue(note) && !isKnown(context, note));
  const told = (store.get(TOLD, orgId, "last")?.data.ids ?? []) as string[];
  const found = due.filter(({ id }) => !told.includes(id!));
  store.put(TOLD, orgId, { id: "last", data: { ids: due.map(({ id }) => id!) } });
  if (!found.length) return;
  const lines = found.map((note) => {
    const { valor, vencimento } = firstDue(note)!;
    return `${labelOf(note)}, ${note.pessoa?.nome}: ${formataDinheiro(valor)} em ${dayText(dayOf(vencimento!))}`;
  });
  notify(context, {
    event: toBeChecked,
    title: `${countText(found.length, "nota de fornecedor vence", "notas de fornecedores vencem")} sem aceite`,
    body: [...lines, "O que elas cobram só entra em Contas a pagar com o aceite."].join("\n"),
    actionUrl: found.length === 1 ? `/nfe-entrada?id=${found[0]!.id}` : "/nfe-entrada",
  });
}
everyDay(tellUnaccepted);
