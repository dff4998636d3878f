/** Open sales with a fiscal note in the income statement: what is open of them was earned with the note. */
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { PedidoPagamentoJson } from "#schema/pedido/items_pb.js";
import { toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isEffective, keptCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { notedCents } from "../orders/shared/notedSales.ts";
import type { Entry, Wanted } from "./earnings.ts";
import { usualPlaces, type Places } from "./shared/usualPlaces.ts";

const later = (a = "", b = "") => (a > b ? a : b);
const isAt = (own: Places, { planoContaId = "", centroCustoId = "" }: Places) =>
  (own.planoContaId ?? "") === planoContaId && (own.centroCustoId ?? "") === centroCustoId;

export function* noteEntries(context: Context, { end, currency }: Wanted): Generator<Entry> {
  if (currency !== "BRL") return;
  const usual = usualPlaces(context, true);
  const movements = context.records(MovimentoCaixaSchema);
  const titles = context.records(ContasSchema);
  /** When and where a payment was booked, and what of it stayed here. One that was only planned has no such day. */
  const booked = (
    order: PedidoJson,
    payment: PedidoPagamentoJson,
  ): { at?: string; cents: Cents; own?: Places } | undefined => {
    const { id, createdAt, valorPago, encargosValor, situacao } = payment;
    if (situacao === "LANCADO") return undefined;
    const movement = movements.first({ match: { sourceKey: `PEDIDO:${id}` } });
    const title = titles.first({ match: { origem: "PEDIDO", origemId: `${id}-1` } });
    const isHere = isEffective(payment) || movement || payment.cartaCreditoId || payment.usarCarteiraCashback || title;
    if (!isHere) return undefined;
    const cents = isEffective(payment) ? keptCents(order, payment) : toCents(movement?.valor ?? valorPago);
    return { at: movement?.competence ?? createdAt, cents: cents - toCents(encargosValor), own: title ?? movement };
  };
  const noted = context.records(PedidoSchema).iterate({
    conditions: [
      { fieldName: "notaEm", operator: "NOT_NULL" },
      { fieldName: "notaEm", fieldType: "DATE_TIME", operator: "LTE", value: end.toISOString() },
    ],
  });
  for (const order of noted) {
    const { notaEm, mudancas = [], pagamentos = [] } = order;
    const changed = mudancas.reduce((sum, { valor }) => sum + toCents(valor), 0);
    const steps: { at?: string; cents: Cents; what: string; own?: Places }[] = [
      { at: notaEm, cents: notedCents(order) - changed, what: "Nota fiscal" },
      ...mudancas.map(({ em, valor }) => ({ at: em, cents: toCents(valor), what: "Mudança" })),
    ];
    for (const payment of pagamentos) {
      const { at, cents = 0, own } = booked(order, payment) ?? {};
      if (!cents) continue;
      // What comes in counts by itself, so the note's part of it is taken off again.
      steps.push({ at: later(notaEm, at), cents: -cents, what: "Já contado com a nota", own });
      if (!isEffective(payment))
        steps.push({ at: later(notaEm, payment.dataHoraCancelamento), cents, what: "Em aberto de novo" });
    }
    const entry = (accrual: string | undefined, cents: Cents, what: string, place: Places = usual): Entry => ({
      accrual,
      planoContaId: place.planoContaId ?? "",
      centroCustoId: place.centroCustoId ?? "",
      cents,
      what: `${what}: ${documentLabel(order)}`,
      person: order.pessoa?.nome,
    });
    /** What is open, by the days on which it was earned. */
    const waiting: { since?: string; cents: Cents }[] = [];
    let left = 0;
    for (const { at, cents, what, own } of steps.toSorted((a, b) => (a.at ?? "").localeCompare(b.at ?? ""))) {
      // What is paid beyond the notes waits for the next one.
      const change = Math.max(0, left + cents) - Math.max(0, left);
      left += cents;
      yield entry(at, change, what);
      if (change > 0) waiting.push({ since: at, cents: change });
      for (let less = -change; less > 0;) {
        // Money pays what was earned first. What a note takes off belongs to what came last.
        const earned = own ? waiting[0]! : waiting.at(-1)!;
        const part = Math.min(less, earned.cents);
        less -= part;
        earned.cents -= part;
        if (!earned.cents) waiting.splice(waiting.indexOf(earned), 1);
        const { since } = earned;
        if (!own || isAt(own, usual)) continue;
        // Where the money stands, it was earned as well.
        yield entry(since, -part, what);
        yield entry(since, part, what, own);
        yield entry(at, part, what);
        yield entry(at, -part, what, own);
      }
    }
  }
}
