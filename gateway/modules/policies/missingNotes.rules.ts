/** Goods that come back need a note as well, or their tax is paid for nothing: each morning whoever issues notes hears what is missing. */
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { startOf, today } from "../../../src/core/money/days.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { returns } from "./shared/returns.ts";

const missing = defineEvent({
  key: "fiscal.devolucao",
  name: "Devoluções sem nota",
  description: "Mercadorias que saíram com nota voltaram, e a nota da devolução não foi emitida",
  group: "fiscal",
  permission: "fiscal.nfe.emite",
});

const withoutNote: FilterConditionJson[] = [
  { fieldName: "situacao", value: "FINALIZADA" },
  { fieldName: "chaveNfeOrigem", operator: "NOT_NULL" },
  { fieldName: "nfeId", operator: "NULL" },
];
const TOLD = "gateway.MissingReturnNotes";

/** Tells of all that are missing once one has come to them since the last time. */
export function tellMissingNotes(context: Context): void {
  const { store, orgId } = context;
  const until = startOf(today());
  const before = { fieldName: "dataHoraFinalizacao", operator: "LT", value: until } as const;
  const last = String(store.get(TOLD, orgId, "last")?.data.until ?? "");
  const conditions = [...withoutNote, before];
  const since = last ? [{ fieldName: "dataHoraFinalizacao", operator: "GTE", value: last } as const] : [];
  if (!returns(context).exists({ conditions: [...conditions, ...since] })) return;
  const count = returns(context).count({ conditions });
  context.transaction(() => {
    store.put(TOLD, orgId, { id: "last", data: { until } });
    notify(context, {
      event: missing,
      title: `${countText(count, "devolução espera", "devoluções esperam")} a nota`,
      body: "Enquanto a nota da devolução não sai, o imposto da venda continua a ser pago.",
      actionUrl: "/devolucoes",
    });
  });
}
everyDay(tellMissingNotes);
