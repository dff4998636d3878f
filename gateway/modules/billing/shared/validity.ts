/** Whether customers can still pay the boletos that they hold. */
import { BoletoSchema, type BoletoJson, type BoletoSituacaoJson } from "#schema/boleto/boleto_pb.js";
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { exchange } from "../../../../src/core/money/currencies.ts";
import { dayOf, startOf } from "../../../../src/core/money/days.ts";
import type { Day } from "../../../../src/core/money/dueDates.ts";
import { fromCents, toCents } from "../../../../src/core/money/money.ts";
import type { Context } from "../../../core/context.ts";
import { debtOn, lastDiscountDay, withoutDiscount } from "../../titles/shared/debt.ts";

export const openStates: BoletoSituacaoJson[] = ["EMITIDO", "REMESSA_GERADA", "REGISTRADO"];

/** The title's discount for early payment, as a boleto that is issued on that day bears it. */
export function discountOf(
  title: ContasJson,
  issued: Day,
  { cotacaoMoeda }: Pick<BoletoJson, "cotacaoMoeda"> = title,
): Pick<BoletoJson, "descontoValor" | "descontoAte"> {
  const until = lastDiscountDay(title);
  const discount = until >= issued ? exchange(debtOn(title, until).discount, cotacaoMoeda || 1, 1) : 0;
  return discount ? { descontoValor: fromCents(discount), descontoAte: startOf(until) } : {};
}

/**
 * Whether the boleto's amount is still what the title owes on that day; after a partial payment it is too high. One that bears no
 * discount itself asks for what is owed on its due date.
 */
export const isRight = ({ valor, vencimento, cotacaoMoeda, descontoValor }: BoletoJson, title: ContasJson): boolean =>
  toCents(valor) ===
  exchange(debtOn(descontoValor ? withoutDiscount(title) : title, dayOf(vencimento!)).total, cotacaoMoeda || 1, 1);

function hasDiscount(boleto: BoletoJson, title: ContasJson): boolean {
  const { descontoValor, descontoAte } = discountOf(title, dayOf(boleto.emissao!), boleto);
  return toCents(boleto.descontoValor) === toCents(descontoValor) && dayOf(boleto.descontoAte!) === dayOf(descontoAte!);
}

/** Why an issued boleto no longer matches its title; empty if it does. */
export function whyOutdated(boleto: BoletoJson, title: ContasJson): string {
  const { vencimento, emissao, pessoaId } = boleto;
  if (title.baixadoSistema && title.faturaId) return "A conta faz parte de outra";
  if (title.situacao === "QUITADO") return "A conta foi paga de outra forma";
  if (title.situacao !== "PENDENTE") return "A conta foi cancelada";
  if ((pessoaId ?? "") !== (title.pessoaId ?? "")) return "O cliente da conta mudou: emita outro boleto";
  // If the title was overdue when the boleto was issued, the boleto was due on that day.
  if (dayOf(vencimento!) !== [dayOf(title.vencimento!), dayOf(emissao!)].sort()[1])
    return "O vencimento da conta mudou: emita outro boleto";
  if (!isRight(boleto, title)) return "O valor da conta mudou: emita outro boleto";
  return !boleto.descontoValor || hasDiscount(boleto, title) ? "" : "O desconto da conta mudou: emita outro boleto";
}

/** The boleto of a wallet with which the customer can pay what he owes. */
export const payableBoleto = (context: Context, title: ContasJson): BoletoJson | undefined =>
  context
    .records(BoletoSchema)
    .list({ match: { contaId: title.id, situacao: openStates } })
    .find((boleto) => !whyOutdated(boleto, title));

/** Why the customer can't pay what he owes with his last boleto any more; empty if he can, or has none. */
export function boletoFault(context: Context, title: ContasJson): string {
  if (title.tipo !== "rec" || title.situacao !== "PENDENTE" || title.boletoUrl) return "";
  const held = context.records(BoletoSchema).list({ match: { contaId: title.id } });
  const last = held.toSorted((a, b) => Number(b.numero) - Number(a.numero))[0];
  // Whoever has cancelled it himself wants none.
  if (!last || last.situacao === "CANCELADO") return "";
  const isOver = !openStates.includes(last.situacao!);
  return whyOutdated(last, title) || (isOver ? "O banco não recebe mais o boleto: emita outro" : "");
}

/** The titles whose boletos, online or of a wallet, a change has made worthless: somebody has to send others. */
export function withLostBoleto(
  context: Context,
  before: readonly ContasJson[],
  now: readonly ContasJson[],
): ContasJson[] {
  const ids = before.map(({ id }) => id!);
  const held = Map.groupBy(
    ids.length ? context.records(BoletoSchema).list({ match: { contaId: ids, situacao: openStates } }) : [],
    ({ contaId }) => contaId,
  );
  const changed = new Map(now.map((title) => [title.id, title]));
  return before.filter((title) => {
    const next = changed.get(title.id) ?? {};
    if (title.boletoUrl && !next.boletoUrl) return true;
    return held.get(title.id)?.some((boleto) => !whyOutdated(boleto, title) && whyOutdated(boleto, next));
  });
}

/** Asks for other boletos where changed titles had some; `before` may hold other titles too. */
export function boletoAdvice(context: Context, before: readonly ContasJson[], now: readonly ContasJson[]): string {
  const changed = new Set(now.map(({ id }) => id));
  const lost = withLostBoleto(
    context,
    before.filter(({ id }) => changed.has(id)),
    now,
  ).length;
  return lost ? (lost === 1 ? " Gere o boleto de novo." : " Gere os boletos de novo.") : "";
}

/** What a title asks for now, and whether its boleto asks for something else. */
export function owedText(context: Context, before: readonly ContasJson[], now: ContasJson): string {
  const { numero, valorAberto } = now;
  if (!toCents(valorAberto)) return `A conta nº ${numero} não tem mais nada em aberto.`;
  return `A conta nº ${numero} agora tem ${formataDinheiro(valorAberto)} em aberto.${boletoAdvice(context, before, [now])}`;
}
