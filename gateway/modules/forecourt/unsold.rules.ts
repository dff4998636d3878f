/** Fuel that nobody has sold may have been paid in cash: whoever releases refunds reads each day what still waits for its sale. */
import type { AbastecimentoJson } from "#schema/abastecimento/abastecimento_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { countText, formataDinheiro, formataNumero } from "../../../src/core/format/numbers.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import type { Context } from "../../core/context.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { everyDay } from "../../core/starting.ts";
import { fillUps } from "./fillUps.ts";

const event = defineEvent({
  key: "posto.semVenda",
  name: "Abastecimentos sem venda",
  description: "O que saiu das bombas no dia anterior e ninguém vendeu",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

const HOUR = 3_600_000;
/** Who fills up shortly before midnight pays after it. */
const PAID_BY = 6 * HOUR;
/** Older ones were told, or came with the first data of the station. */
const FORGOTTEN = 30 * 24 * HOUR;
const TOLD = "gateway.UnsoldFuel";
const MOST_NAMED = 10;

/** Fuel in an open sale waits, too: that sale may never be paid. */
export function tellUnsoldFuel(context: Context): void {
  const { store, orgId } = context;
  const reportedAs = (...situacao: NonNullable<AbastecimentoJson["situacao"]>[]) => ({
    match: { situacao },
    conditions: [
      { fieldName: "createdAt", operator: "GTE", value: new Date(Date.now() - FORGOTTEN).toISOString() },
      { fieldName: "createdAt", operator: "LT", value: new Date(Date.now() - PAID_BY).toISOString() },
    ] as FilterConditionJson[],
  });
  // Some stations read their pumps, and sell without them.
  if (!fillUps(context).exists(reportedAs("SITUACAO_VENDIDO"))) return;
  const known = new Set((store.get(TOLD, orgId, "last")?.data as { ids: string[] } | undefined)?.ids);
  const all = fillUps(context).list(reportedAs("SITUACAO_PENDENTE", "SITUACAO_EM_VENDA"));
  const waiting = all.filter(({ id = "" }) => !known.has(id));
  context.transaction(() => {
    store.put(TOLD, orgId, { id: "last", data: { ids: all.map(({ id }) => id!) } });
    if (!waiting.length) return;
    const total = waiting.reduce((sum, { valorTotal }) => sum + toCents(valorTotal), 0);
    const lines = waiting.map(({ dataHora, numBico, volume, valorTotal, frentistaNome }) =>
      [
        formatDatetime(dataHora, "DD/MM HH:mm"),
        `bico ${numBico}`,
        `${formataNumero(volume, 3)} L`,
        formataDinheiro(valorTotal),
        frentistaNome,
      ]
        .filter(Boolean)
        .join(" · "),
    );
    notify(context, {
      event,
      title: `${countText(waiting.length, "abastecimento", "abastecimentos")} sem venda, ${formataDinheiro(fromCents(total))}`,
      body: [...lines.slice(0, MOST_NAMED), ...(lines.length > MOST_NAMED ? ["…"] : [])].join("\n"),
      actionUrl: "/posto/abastecimentos",
    });
  });
}
everyDay(tellUnsoldFuel);
