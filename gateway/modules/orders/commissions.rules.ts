/**
 * Pays out what sellers and technicians have earned with a sale. `commissionsOf` says how much that is at any moment; one
 * settlement brings their payables in line with it, whatever has changed the sale.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf, startOf, today } from "../../../src/core/money/days.ts";
import { addDays, addMonths, dayInMonth, type Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, toCents, type Cents } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { newId } from "../../core/records.ts";
import { accountNamed } from "../cash/shared/usualPlaces.ts";
import { debtOn, isBooked, principalLeft } from "../titles/shared/debt.ts";
import { afterReopening } from "../titles/shared/reopened.ts";
import { replacedBy } from "../titles/shared/successors.ts";
import {
  cancelTitle,
  keepTitle,
  lowerPayable,
  makeTitles,
  raisePayable,
  titles,
  type TitleLine,
} from "../titles/shared/titles.ts";
import {
  COMMISSION,
  REDUCTION,
  commissionsOf,
  earnsIn,
  givenWith,
  payablesOf,
  reductionPrefix,
  reductionsFor,
  type Commission,
  type Payables,
} from "./shared/commissions.ts";
import { joinSales } from "./shared/joining.ts";
import { orders, sellerRecord, withSellersCommissions } from "./shared/orders.ts";
import { salesSettings } from "./shared/settings.ts";

/** Due date of a commission: some days after the sale, or the next such day of a month; in shorter months the last day. */
export function commissionDay(sold: Day, kind = "n", amount = 0): Day {
  if (kind !== "d") return addDays(sold, amount);
  const day = dayInMonth(sold, amount);
  return day > sold ? day : dayInMonth(addMonths(sold, 1), amount);
}

/** The company's settings for commissions on products or on services. */
function termsOf(context: Context, kind: Commission["kind"]) {
  const settings = salesSettings(context);
  return kind === "produtos"
    ? {
        isOn: settings.geraComissaoProduto,
        dueFrom: (day: Day) =>
          commissionDay(day, settings.comissaoProdutoTipoVencimento, settings.comissaoProdutoVencimentoValor),
      }
    : {
        isOn: settings.geraComissaoServico,
        dueFrom: (day: Day) =>
          commissionDay(day, settings.comissaoServicoTipoVencimento, settings.comissaoServicoVencimentoValor),
      };
}

const isOpen = ({ situacao, faturaId }: ContasJson) => situacao === "PENDENTE" && !faturaId;

/** Settled with what he had been paid too much before, without any money: what he earns again is due with it. */
const isSetOff = ({ pagamentos = [] }: ContasJson): boolean => {
  const booked = pagamentos.filter(isBooked);
  return booked.length > 0 && booked.every(({ id }) => id?.startsWith(REDUCTION));
};

const change = (context: Context, title: ContasJson, changes: ContasJson): ContasJson =>
  keepTitle(context, { ...title, ...changes }, title);

// --- More and less

function makePayable(
  context: Context,
  order: PedidoJson,
  { kind, personId, standing, waived }: Payables,
  more: Cents,
  since: Day,
): void {
  const person = sellerRecord(context, personId);
  if (!person) return;
  const { comissaoPlanoContaId, comissaoPlanoContaNome } = salesSettings(context);
  const key = `${kind}:${personId}`;
  const line: TitleLine = {
    // Each difference has a payable of its own once the one before it is paid.
    key: standing.length || waived ? `${key}:${newId()}` : key,
    descricao: `Comissão de ${kind}: ${documentLabel(order)}`,
    valor: fromCents(more),
    vencimento: standing.find(isSetOff)?.vencimento ?? startOf(termsOf(context, kind).dueFrom(since)),
    ...accountNamed(context, comissaoPlanoContaId, comissaoPlanoContaNome),
    pessoaId: personId,
    pessoaNome: person.name,
    pessoaCpfCnpj: person.cpfCnpj,
    numDocumento: String(order.numero ?? ""),
  };
  makeTitles(context, { tipo: "pag", origem: COMMISSION, origemId: order.id! }, [line]);
}

/** Gives the seller more: first what was or will be taken off comes back, then an open payable rises, or he gets another one. */
function give(context: Context, order: PedidoJson, payables: Payables, cents: Cents, since: Day): void {
  const known = titles(context);
  const ids = payables.standing.map(({ id }) => id!);
  let more = cents;
  for (const id of ids) {
    const title = known.get(id);
    const kept = Math.min(more, toCents(title.aDescontar));
    if (kept) change(context, title, { aDescontar: fromCents(toCents(title.aDescontar) - kept) });
    more -= kept;
  }
  for (const id of ids) {
    for (const { titleId, payment } of reductionsFor(context, known.get(id)).reverse()) {
      if (!more) break;
      raisePayable(context, titleId, payment.id!, `${documentLabel(order)} voltou a gerar esta comissão`);
      // A reduction comes back as a whole. What of it is still right is taken off anew.
      const back = toCents(payment.valorDesconto);
      if (back > more) change(context, known.get(id), { aDescontar: fromCents(back - more) });
      more = Math.max(0, more - back);
    }
  }
  if (!more) return;
  const open = ids.map((id) => known.get(id)).find(isOpen);
  if (open) change(context, open, { valor: fromCents(toCents(open.valor) + more) });
  else makePayable(context, order, payables, more, since);
}

/** Takes from the seller what he has not earned any more: his open payables fall, and the rest waits for his next commissions. */
function take(context: Context, order: PedidoJson, { standing }: Payables, cents: Cents): void {
  let less = cents;
  for (const title of standing.filter(isOpen).reverse()) {
    const off = Math.min(less, principalLeft(title));
    const valor = fromCents(toCents(title.valor) - off);
    if (!valor)
      cancelTitle(context, { ...title, origemChave: "" }, `${documentLabel(order)} não gera mais esta comissão`);
    else if (off) change(context, title, { valor });
    less -= off;
  }
  for (const { id = "" } of less ? standing : []) {
    const title = titles(context).get(id);
    const off = title.situacao === "CANCELADO" ? 0 : Math.min(less, givenWith(context, title));
    if (off) change(context, title, { aDescontar: fromCents(toCents(title.aDescontar) + off) });
    less -= off;
  }
}

// --- What was paid too much

/** Whether the title is a commission, or has taken the place of one. */
const paysCommission = (context: Context, title: ContasJson): boolean =>
  title.origem === COMMISSION || replacedBy(context, title).some((part) => paysCommission(context, part));

/** Takes off a person's open commissions what he was paid too much before, the earliest due first. */
function takeOff(context: Context, pessoaId = ""): void {
  const known = titles(context);
  const owing = known.list({
    match: { origem: COMMISSION, pessoaId, situacao: ["PENDENTE", "QUITADO"] },
    conditions: [{ fieldName: "aDescontar", operator: "GT", value: "0" }],
  });
  if (!owing.length) return;
  const open = known
    .list({ match: { tipo: "pag", situacao: "PENDENTE", pessoaId }, orderBy: [{ fieldName: "vencimento" }] })
    .filter((title) => paysCommission(context, title));
  for (const { id: from = "", origemId = "" } of owing) {
    const sale = orders(context).find(origemId);
    for (const { id = "" } of open) {
      const [left, target] = [toCents(known.get(from).aDescontar), known.get(id)];
      const amount = Math.min(left, debtOn(target).open);
      if (!amount) continue;
      const prefix = reductionPrefix(from);
      const earlier = (target.pagamentos ?? []).filter((payment) => payment.id?.startsWith(prefix));
      lowerPayable(context, id, {
        id: `${prefix}${earlier.length + 1}`,
        amount,
        reason: `Comissão paga a mais, ${sale ? documentLabel(sale) : "venda excluída"}`,
      });
      change(context, known.get(from), { aDescontar: fromCents(left - amount), descontou: true });
    }
  }
}

// --- The settlement

/** Sales whose payables are being settled. What that changes in titles must not begin it again. */
const settling = new Set<string>();

/**
 * Brings the payables of a sale in line with what its people have earned. Earned = payables of this sale − what is still to be
 * taken off − what was taken off other payables for them. Called twice, it changes nothing.
 */
function settleCommissions(context: Context, order: PedidoJson, before = order): void {
  const { id = "" } = order;
  if (settling.has(id)) return;
  settling.add(id);
  try {
    const wasClosed = before.situacao === "FECHADO";
    const hadPayables = titles(context).listWithHidden({ match: { origem: COMMISSION, origemId: id } }).length > 0;
    const known = payablesOf(context, id);
    const earned = commissionsOf(order, earnsIn(context));
    const people = new Set<string | undefined>();
    for (const { kind, personId } of new Map(
      [...known, ...earned].map((one) => [`${one.kind}:${one.personId}`, one]),
    ).values()) {
      const isSame = (one: Pick<Commission, "kind" | "personId">) => one.kind === kind && one.personId === personId;
      const own = known.find(isSame);
      // What was owed already stays owed when the company ends its commissions.
      if (!own && !termsOf(context, kind).isOn) continue;
      const payables = own ?? { kind, personId, standing: [], waived: 0 };
      const cents = earned.find(isSame)?.cents ?? 0;
      const given = payables.standing.reduce((sum, title) => sum + givenWith(context, title), 0);
      const isLater = payables.standing.length || (wasClosed && !hadPayables);
      const since = isLater ? today() : dayOf(order.dataHoraFechamento ?? new Date());
      if (given > cents) take(context, order, payables, given - cents);
      if (given + payables.waived < cents) give(context, order, payables, cents - given - payables.waived, since);
      for (const { pessoaId } of payables.standing) people.add(pessoaId);
      people.add(personId);
    }
    for (const person of people) takeOff(context, person);
  } finally {
    settling.delete(id);
  }
}

/**
 * Whether the sale was closed before the company had commissions, or was imported: it has earned something and no payable was
 * ever made for it. It gets none later.
 */
function isFromBefore(context: Context, before: PedidoJson): boolean {
  if (before.situacao !== "FECHADO") return false;
  const hasEarned = commissionsOf({ ...before, valorDevolvido: {} }, earnsIn(context)).length > 0;
  return (
    (hasEarned || Boolean(before.importado)) &&
    !titles(context).listWithHidden({ match: { origem: COMMISSION, origemId: before.id } }).length
  );
}

joinSales("commissions", {
  /** On a closed sale another seller, after a merge or from a file, has his own rate. */
  complete: (context, order, before) =>
    before?.situacao === "FECHADO" &&
    order.situacao === "FECHADO" &&
    (before.vendedor?.id ?? "") !== (order.vendedor?.id ?? "")
      ? withSellersCommissions(context, order)
      : order,
  stored: (context, order, before) => {
    const earned = [order, before ?? {}].map((one) => JSON.stringify(commissionsOf(one, earnsIn(context))));
    if (earned[0] !== earned[1] && !(before && isFromBefore(context, before)))
      settleCommissions(context, order, before);
  },
});

/** What is open again pays first what its person was paid too much. */
afterReopening((context, title, payment) => {
  const [, from = ""] = /^comissao-([^:]+):/.exec(payment?.id ?? "") ?? [];
  const sale = from && orders(context).find(titles(context).find(from)?.origemId ?? "");
  if (sale) settleCommissions(context, sale);
  takeOff(context, title.pessoaId);
});
