/**
 * Makes and settles titles for all modules, within the caller's transaction: `makeTitles`, `takeBackTitles`, `bookPayment`, `cancelPayment`. A
 * key for each line of a document prevents duplicates.
 */
import type { MovimentoCaixaJson } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { ContasSchema, type ContasJson, type PagamentoJson } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { PaymentMethodSchema, type PaymentMethodJson } from "#schema/PaymentMethod/payment_method_pb.js";
import type { PagamentoParcelaJson } from "#schema/pedido/items_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { exchange, isForeign, isSameCurrency } from "../../../../src/core/money/currencies.ts";
import { dayOf, dayText, today } from "../../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../../src/core/money/dueDates.ts";
import { addCents, fromCents, proportion, share, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { instalmentsOf } from "../../../../src/modules/titles/shared/instalments.ts";
import type { TitleKind } from "../../../../src/modules/titles/shared/kinds.ts";
import {
  accountFor,
  cardTypes,
  isCard,
  paysByOwnCard,
  settlesTitles,
} from "../../../../src/modules/titles/shared/paymentTypes.ts";
import { aboutAsMuch, likeliest, likeliestUnnamed } from "../../../../src/modules/titles/shared/sameBill.ts";
import { isRecurring } from "../../../../src/modules/titles/shared/recurring.ts";
import { isOperators, titleSourceFacts, type TitleSource } from "../../../../src/modules/titles/shared/titleSources.ts";
import { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { newId, type Records } from "../../../core/records.ts";
import {
  accountOf,
  accountUntilPaid,
  demandActive,
  findAccount,
  ownCard,
  SALES_ACCOUNT,
  staysInDrawer,
} from "../../cash/shared/accounts.ts";
import { groupsOthers } from "../../cash/shared/chart.ts";
import { findMovement, placeMovements, postFee, postMovement, reverseMovement } from "../../cash/shared/movements.ts";
import { tellPaidOut } from "../../cash/shared/paidOut.ts";
import { demandRate, noRate, rateNow } from "../../cash/shared/rates.ts";
import { joinTurn } from "../../cash/shared/turns.ts";
import { placesOf, usualPlaces } from "../../cash/shared/usualPlaces.ts";
import { isOtherCustomer } from "../../people/shared/otherCustomer.ts";
import { tellPaidByCard } from "./cardPayments.ts";
import { returnCashback, spendCashback } from "./cashback.ts";
import { demandFree, demandUnspent, letterOf, returnToLetter, spendLetter } from "./creditLetters.ts";
import { followSale, forgetSale, holdSales, releaseSales, turnToUndo } from "./receivables.ts";
import { ownPaymentId, paymentOf } from "./paymentIds.ts";
import { tellReopened } from "./reopened.ts";
import { replacedBy, replacementText, successorsOf, withSiblings } from "./successors.ts";
import { debtOf, debtOn, divide, inReais, isBooked, isReturn, principalLeft, principalOf, settled } from "./debt.ts";

export const titles = (context: Context): Records<typeof ContasSchema> => context.records(ContasSchema);

/** Describes a title for messages: "a conta nº 17 (Ana Reis, R$ 80,50, vence em 10/01/2027)". */
export function titleLabel({ numero, pessoaNome, valor, tipoMoeda, vencimento }: ContasJson): string {
  const facts = [pessoaNome, formataDinheiro(valor, tipoMoeda), vencimento && `vence em ${dayText(dayOf(vencimento))}`];
  return `a conta nº ${numero} (${facts.filter(Boolean).join(", ")})`;
}

export const capital = (text: string): string => text[0].toUpperCase() + text.slice(1);

// --- Storing

/** Leaves out card payments, which the acquirer owes and not the customer. */
export const ownDebt = { fieldName: "tipoPagamento", operator: "IN", value: cardTypes.join(), not: true } as const;

/** Only those that a file has brought from another system. */
export const broughtDebt = { fieldName: "importadaEm", operator: "NOT_NULL" } as const;

/** The customer's own open debt, in reais. */
export const outstandingBalance = (context: Context, pessoaId: string): number =>
  pessoaId
    ? fromCents(
        toCents(
          titles(context).sum("valorAberto", {
            match: { tipo: "rec", situacao: "PENDENTE", pessoaId },
            conditions: [ownDebt],
          }),
        ),
      )
    : 0;

export const hasBoughtOnCredit = (context: Context, pessoaId: string): boolean =>
  titles(context).exists({ match: { tipo: "rec", pessoaId }, conditions: [ownDebt] });

export function tellPerson(context: Context, pessoaId = ""): void {
  const person = pessoaId ? context.records(PersonSchema).find(pessoaId) : undefined;
  if (!person) return;
  const saldoDevedor = outstandingBalance(context, pessoaId);
  if (toCents(person.cliente?.saldoDevedor) === toCents(saldoDevedor)) return;
  const cliente = { ...person.cliente, saldoDevedor };
  // Store it without a new version in the person's history, since no user has changed him.
  context.store.put(PersonSchema.typeName, context.orgId, { id: pessoaId, data: { ...person, cliente } as JsonObject });
}

/** Applies the current exchange rate to a title in a foreign currency, as long as it is open. */
export function atDaysRate(context: Context, title: ContasJson, before: ContasJson = title): ContasJson {
  if (!isForeign(title.tipoMoeda)) return isForeign(before.tipoMoeda) ? { ...title, cotacaoMoeda: 0 } : title;
  const rate = debtOn(title).open > 0 && rateNow(context, title.tipoMoeda);
  return rate ? { ...title, cotacaoMoeda: rate } : title;
}

/** The customer's agreement for this payment method. A stored title keeps its agreement, even if that changes its method or ends. */
function agreementFor(context: Context, title: ContasJson, before?: ContasJson): string | undefined {
  const methodIdOf = ({ formaPagamentoPadrao }: ContasJson) => formaPagamentoPadrao?.formaPagamentoId ?? "";
  const { tipo, pessoaId, tipoPagamento, origem } = title;
  const formaPagamentoId = methodIdOf(title);
  if (before && before.pessoaId === pessoaId && methodIdOf(before) === formaPagamentoId) return before.convenioId;
  if (tipo !== "rec" || !pessoaId || !formaPagamentoId || isCard(tipoPagamento)) return undefined;
  // An invoice must not go into another one: it would never be overdue.
  if (titleSourceFacts(origem).gathers) return undefined;
  return context.records(ConvenioSchema).first({ match: { pessoaId, formaPagamentoId, ativo: true } })?.id;
}

/** Whether the title has another debtor now. */
const isHandedOn = (was: Pick<ContasJson, "pessoaId" | "pessoaNome">, is: ContasJson): boolean =>
  isOtherCustomer({ id: was.pessoaId, nome: was.pessoaNome }, { id: is.pessoaId, nome: is.pessoaNome });

/** The moment at which a title is earned or owed. */
export const earnedAt = ({ periodicidade = "PERIODICIDADE_UNSPECIFIED", vencimento, createdAt }: ContasJson): string =>
  (periodicidade === "PERIODICIDADE_UNSPECIFIED" ? createdAt : vencimento) ?? new Date().toISOString();

/** Whether the month of the title is over, so that its owner has read the income statement. */
const isOfPast = (title: ContasJson): boolean => dayOf(earnedAt(title)).slice(0, 7) < today().slice(0, 7);

/** What was sold for the title: a card company owes less, without its fee. */
export const soldFor = ({ valorVendido, valor }: ContasJson): Cents => toCents(valorVendido || valor);

const worth = ({ situacao, valor, valorVendido }: ContasJson) =>
  situacao === "CANCELADO" ? [0, 0] : [toCents(valor), toCents(valorVendido)];

/** Notes how much a title has changed after its month, or lost of what another record has earned. */
function withChange(title: ContasJson, before: ContasJson): ContasJson {
  const [was, is] = [worth(before), worth(title)];
  const [valor, vendido] = is.map((cents, index) => fromCents(cents - was[index]));
  const { heldBy, countsItself } = titleSourceFacts(title.origem);
  const isElsewhere = heldBy && !countsItself && vendido;
  if (!(isOfPast(before) || isElsewhere) || (!valor && !vendido)) return title;
  return { ...title, mudancas: [...(title.mudancas ?? []), { em: new Date().toISOString(), valor, vendido }] };
}

/** Until when the income statement counts more of the title than its amount. */
export function countedUntil(title: ContasJson): string | undefined {
  const { pagamentos = [], mudancas = [], rateioContaId, encargos, origem } = title;
  const isShared = Boolean(rateioContaId || encargos) || titleSourceFacts(origem).gathers;
  const own = pagamentos.filter(
    ({ movimentoCaixaId, valorMulta, valorJuros, valorDesconto }) =>
      isShared || !movimentoCaixaId || toCents(valorMulta) || toCents(valorJuros) || toCents(valorDesconto),
  );
  const moments = [
    ...(isShared ? [earnedAt(title)] : []),
    ...mudancas.map(({ em }) => em),
    ...own.flatMap(({ dataHora, canceladoEm }) => [dataHora, canceladoEm]),
  ];
  return moments.reduce((latest, moment) => (moment && !(latest && latest > moment) ? moment : latest), undefined);
}

interface Keeping {
  /** The new amount was right from the start, or counts elsewhere: then no month has changed since. */
  isCorrection?: boolean;
}

/** Who says that a bill comes each month, and not how often, means that it goes on. */
const withEnd = (title: ContasJson, before?: ContasJson): ContasJson =>
  isRecurring(title) && !title.periodicidadeQuantidade && before?.periodicidade !== title.periodicidade
    ? { ...title, periodicidadeIndeterminada: true }
    : title;

/** Stores a title with its calculated members, and updates the customer's debt. */
export function keepTitle(
  context: Context,
  sent: ContasJson,
  before?: ContasJson,
  { isCorrection }: Keeping = {},
): ContasJson {
  return context.transaction(() => {
    const changed = before && !isCorrection ? withChange(sent, before) : sent;
    const title = { ...withEnd(changed, before), apuradoAte: countedUntil(changed) };
    const isMoved = before && (before.planoContaId ?? "") !== (title.planoContaId ?? "");
    const moved = isMoved ? { ...title, rateioContaId: "", rateioContaNome: "", rateioPercentual: 0 } : title;
    // Remove boleto and payment link, which the former debtor has.
    const own = before && isHandedOn(before, title) ? { ...moved, ...withoutBoleto, checkoutUrl: "" } : moved;
    const next = settled(atDaysRate(context, { ...own, convenioId: agreementFor(context, title, before) }, before));
    const kept = before ? titles(context).update(before.id!, next) : titles(context).create(next, title.id || newId());
    if (isMoved || (before && (before.centroCustoId ?? "") !== (title.centroCustoId ?? "")))
      placeMovements(context, { source: "TITULO", sourceId: kept.id! }, kept);
    if (kept.tipo === "rec") tellPerson(context, kept.pessoaId);
    if (before?.tipo === "rec" && before.pessoaId !== kept.pessoaId) tellPerson(context, before.pessoaId);
    return kept;
  });
}

export function removeTitle(context: Context, title: ContasJson, hard = false): void {
  demandNoPayments(context, title, "excluída");
  context.transaction(() => {
    titles(context).delete(title.id!, hard);
    if (title.tipo === "rec") tellPerson(context, title.pessoaId);
  });
}

// --- Making titles

const NEAR_DAYS = 5;

/**
 * Finds a similar title (same person, amount and time), so that a bill is not paid twice if it was typed before its note came. What comes each month,
 * such as light, was entered ahead with about what it costs.
 */
export function likeTitle(
  context: Context,
  title: ContasJson,
  { onlyTyped = false, situacao = ["PENDENTE", "QUITADO"] }: { onlyTyped?: boolean; situacao?: string[] } = {},
): ContasJson | undefined {
  const { tipo, pessoaId, valor, vencimento, tipoMoeda } = title;
  if (!vencimento) return undefined;
  const around = (days: number) => addDays(dayOf(vencimento), days);
  const near = (match: ContasJson) =>
    titles(context)
      .list({
        match: { tipo, situacao, ...match },
        conditions: [
          ...("valor" in match ? [] : aboutAsMuch(valor)),
          { fieldName: "vencimento", fieldType: "DATE", operator: "GTE", value: around(-NEAR_DAYS) },
          { fieldName: "vencimento", fieldType: "DATE", operator: "LTE", value: around(NEAR_DAYS) },
        ],
      })
      .filter((one) => !one.baixadoSistema && !(onlyTyped && one.origem) && isSameCurrency(one.tipoMoeda, tipoMoeda));
  const known = likeliest(pessoaId ? near({ pessoaId }) : [], valor);
  return known || tipo !== "pag" ? known : likeliestUnnamed(near(pessoaId ? { valor } : {}), title);
}

/**
 * What a supplier, such as a laboratory, bills together at the month's end, while somebody has entered each of his deliveries. The instalments of an
 * earlier purchase are no such deliveries.
 */
export function gatheredBy(context: Context, { pessoaId, valor, tipoMoeda }: ContasJson): ContasJson[] {
  const open = titles(context)
    .list({ match: { tipo: "pag", situacao: "PENDENTE", pessoaId }, orderBy: [{ fieldName: "createdAt" }] })
    .filter((one) => !isRecurring(one) && !(one.parcelas! > 1) && isSameCurrency(one.tipoMoeda, tipoMoeda));
  const months = Map.groupBy(open, ({ createdAt = "" }) => dayOf(createdAt).slice(0, 7));
  const isBilled = (list: readonly ContasJson[]) =>
    list.length > 1 && toCents(sum(list.map(({ valorAberto }) => valorAberto))) === toCents(valor);
  return [open, ...months.values()].find(isBilled) ?? [];
}

/** A title that a document makes. `key` identifies it within the document: "entrada", a payment's id, "2". */
export interface TitleLine extends ContasJson {
  key: string;
}

interface TitleOrigin {
  tipo: TitleKind;
  origem: TitleSource;
  origemId: string;
}

/** Fits a description to the length that the form accepts. */
export const describe = (text: string): string => {
  const trimmed = text.trim().slice(0, 120);
  return trimmed.length < 5 ? `Conta ${trimmed}`.trim().padEnd(5, ".") : trimmed;
};

export function makeTitles(
  context: Context,
  { tipo, origem, origemId }: TitleOrigin,
  lines: readonly TitleLine[],
): ContasJson[] {
  const org = context.orgs.find(context.orgId);
  const usual = usualPlaces(context, tipo === "rec");
  return context.transaction(() =>
    lines.map(({ key, ...line }) => {
      const origemChave = `${origem}:${origemId}:${key}`;
      const known = titles(context).first({ match: { origemChave } });
      if (known) return known;
      if (toCents(line.valor) <= 0) throw invalid(`O valor de "${line.descricao}" deve ser maior que zero.`, "valor");
      return keepTitle(context, {
        ...line,
        ...placesOf(groupsOthers(context, line.planoContaId) ? { ...line, planoContaId: "" } : line, usual),
        tipo,
        descricao: describe(line.descricao ?? ""),
        vencimento: line.vencimento ?? new Date().toISOString(),
        numero: titles(context).nextNumber("numero"),
        pagamentos: [],
        origem,
        origemId,
        origemChave,
        orgId: context.orgId,
        orgNome: companyName(org),
      });
    }),
  );
}

/** Sets the creation date of an imported title, by which the income statement counts it. Calls from outside can't set it. */
export function dateBack({ store, orgId }: Context, id: string, createdAt: string): void {
  const stored = store.get(ContasSchema.typeName, orgId, id)!;
  store.put(ContasSchema.typeName, orgId, { ...stored, data: { ...stored.data, createdAt } });
}

/** The titles of a document, without cancelled ones. */
export const titlesOf = (context: Context, origem: TitleSource, origemId: string): ContasJson[] =>
  titles(context).list({ match: { origem, origemId, situacao: ["PENDENTE", "QUITADO"] } });

/**
 * Cancels the titles of a document, or deletes them with `remove`. Refuses if one has payments, since these would lose their reason. Afterwards
 * the document can make titles again.
 */
export function takeBackTitles(
  context: Context,
  origin: { origem: TitleSource; origemId: string; keys?: readonly string[] },
  motivo: string,
  { remove = false } = {},
): void {
  const { origem, origemId, keys } = origin;
  const wanted = keys && new Set(keys.map((key) => `${origem}:${origemId}:${key}`));
  context.transaction(() => {
    const isWanted = ({ origemChave = "" }: ContasJson) => !wanted || wanted.has(origemChave);
    if (titleSourceFacts(origem).heldBy) forgetSales(context, { origem, origemId }, isWanted);
    for (const title of titlesOf(context, origem, origemId).filter(isWanted)) {
      // Cancel it first if its month is over, which goes on counting it.
      const taken = remove && !isOfPast(title) ? title : cancelTitle(context, { ...title, origemChave: "" }, motivo);
      if (remove) removeTitle(context, taken);
    }
  });
}

/** Titles of the document that were taken back after their month no longer count in it: the document makes them again, for another day. */
export function forgetTakenBack(context: Context, match: Partial<TitleOrigin>): void {
  for (const entry of titles(context).hidden({ match }))
    if (entry.data.mudancas?.length)
      context.store.put(ContasSchema.typeName, context.orgId, {
        ...entry,
        data: { ...entry.data, mudancas: [] } as JsonObject,
      });
}

/**
 * Undoes what has left the sale's account for its titles, also for those that were cancelled or deleted before: the sale takes its whole amount
 * with it.
 */
function forgetSales(context: Context, match: Partial<TitleOrigin>, isWanted: (title: ContasJson) => boolean): void {
  const known = titles(context).list({ match }).filter(isWanted);
  const deleted = titles(context).hidden({ match });
  for (const title of [...known, ...deleted.map(({ data }) => data).filter(isWanted)]) forgetSale(context, title);
  for (const title of known)
    if (title.situacao === "CANCELADO" && title.origemChave)
      titles(context).update(title.id!, { ...title, origemChave: "" });
  for (const entry of deleted.filter(({ data }) => isWanted(data)))
    context.store.put(ContasSchema.typeName, context.orgId, {
      ...entry,
      data: { ...entry.data, origemChave: "" } as JsonObject,
    });
}

function demandNoPayments(context: Context, title: ContasJson, done: string, counts = isBooked): void {
  if (title.pagamentos?.some(counts)) {
    const { open } = debtOn(title);
    const money = (cents: Cents) => formataDinheiro(fromCents(cents), title.tipoMoeda);
    const rest = open
      ? ` Se só o resto de ${money(open)} não será pago, mude o valor da conta para ${money(toCents(title.valor) - open)}.`
      : "";
    throw invalid(
      `${capital(titleLabel(title))} tem pagamentos. Cancele-os antes: assim o dinheiro também é estornado.${rest}`,
    );
  }
  if (title.faturaId)
    throw invalid(
      `${capital(titleLabel(title))} ${replacementText(context, title)} e não pode ser ${done} sozinha. Cancele essa outra conta.`,
    );
}

/** Moves reductions without money, such as withheld taxes, from the cancelled titles to those that are open again: those of their sale first. */
function moveReductions(context: Context, from: readonly ContasJson[], to: readonly ContasJson[]): void {
  const lowered = from.flatMap(({ pagamentos = [] }) => pagamentos.filter((one) => isBooked(one) && isReturn(one)));
  for (const payments of Map.groupBy(lowered, ({ id }) => id).values()) {
    const [payment] = payments;
    let amount = addCents(payments.map(({ valorDesconto }) => toCents(valorDesconto)));
    for (const isOfSale of [true, false]) {
      const open = to
        .filter(({ id = "" }) => Boolean(payment.contaIds?.includes(id)) === isOfSale)
        .map(({ id = "" }) => titles(context).get(id));
      const left = open.map(principalLeft);
      const off = Math.min(amount, addCents(left));
      if (off <= 0) continue;
      const shares = share(off, left);
      amount -= off;
      for (const [index, title] of open.entries()) {
        if (!shares[index]) continue;
        const own = title.pagamentos?.find(({ id }) => id === payment.id);
        const before = own && isBooked(own) ? toCents(own.valorDesconto) : 0;
        const others = (title.pagamentos ?? []).filter((one) => one !== own);
        const moved = { ...payment, valorDesconto: fromCents(before + shares[index]) };
        keepTitle(context, { ...title, pagamentos: [...others, moved] }, title);
      }
    }
  }
}

/** How much the new titles are higher or lower than those that they have replaced. */
export const difference = (made: readonly ContasJson[], replaced: readonly ContasJson[]): Cents =>
  made.reduce((sum, { valor }) => sum + toCents(valor), 0) -
  replaced.reduce((sum, title) => sum + principalLeft(title), 0);

/** What the instalments of a joined title remember when it is cancelled: only the difference was earned with it. */
function takenApart(all: readonly ContasJson[], parts: readonly ContasJson[]): (one: ContasJson) => ContasJson {
  const change = { em: new Date().toISOString(), valor: fromCents(-difference(all, parts)), vendido: 0 };
  const reuniuIds = parts.map(({ id }) => id!);
  return (one) => ({
    reuniuIds,
    ...(one === all[0] && change.valor && isOfPast(one) && { mudancas: [...(one.mudancas ?? []), change] }),
  });
}

/** Cancels a title, with all instalments of its renegotiation. The titles that it had replaced are open again. */
export function cancelTitle(context: Context, title: ContasJson, motivo: string): ContasJson {
  if (title.situacao === "CANCELADO") return title;
  const all = withSiblings(context, title);
  const parts = replacedBy(context, title);
  const isPaid = (payment: PagamentoJson) => isBooked(payment) && !(parts.length && isReturn(payment));
  for (const one of all) demandNoPayments(context, one, "cancelada", isPaid);
  const { user } = context.caller;
  const cancelled: ContasJson = {
    situacao: "CANCELADO",
    motivoCancelamento: motivo,
    cancelamentoPessoaId: user?.id,
    cancelamentoPessoa: user?.name ?? "Sistema",
    boletoUrl: "",
    boletoLinhaDigitavel: "",
    boletoVencimento: undefined,
    checkoutUrl: "",
  };
  const memory = parts.length ? takenApart(all, parts) : undefined;
  return context.transaction(() => {
    for (const part of parts) {
      keepTitle(
        context,
        { ...part, baixadoSistema: false, faturaId: "", situacao: "PENDENTE", dataHoraQuitacao: undefined },
        part,
      );
    }
    if (parts.length) moveReductions(context, all, parts);
    const kept = all.map((one) => {
      const pagamentos = one.pagamentos?.map((payment) =>
        isBooked(payment) ? { ...payment, situacao: "CANCELADO", motivoCancelamento: motivo } : payment,
      );
      const gone = { ...one, pagamentos, ...cancelled, ...memory?.(one) };
      return keepTitle(context, gone, titles(context).get(one.id!), { isCorrection: Boolean(memory) });
    });
    for (const { id = "" } of parts) tellReopened(context, titles(context).get(id));
    return kept[all.indexOf(title)];
  });
}

export const withoutBoleto: ContasJson = {
  boletoUrl: "",
  boletoLinhaDigitavel: "",
  boletoVencimento: undefined,
  boletoFormaPagamentoId: "",
};

// --- Payments

export interface Payment extends PagamentoJson {
  /** "LANCADO": typed by a user; "EFETIVADO": from a sale, a bank, a card or a bank statement. */
  situacao?: "LANCADO" | "EFETIVADO";
  /** An existing movement of the account, such as a reconciled line of a bank statement: no new one is made. */
  movimentoCaixaId?: string;
  /** If a card pays several titles at once: the one with the acquirer's fixed fee. */
  fixedFeeOn?: string;
  /** Whether the amount settles the title, since somebody else (such as the bank) has calculated fine and interest. */
  isWhole?: boolean;
  /** The billing wallet through which the money came. */
  wallet?: Pick<MovimentoCaixaJson, "walletId" | "walletNome">;
  /** Where its cash lay and who gave it, if that was before. */
  place?: Pick<MovimentoCaixaJson, "turnoId" | "gaveta" | "userId" | "userName">;
}

export const methodOf = (context: Context, id = ""): PaymentMethodJson | undefined =>
  id ? context.records(PaymentMethodSchema).find(id) : undefined;

/** The payment method as it was at that moment, for the terms that were agreed on then. */
export function methodAt(context: Context, id = "", moment = ""): PaymentMethodJson | undefined {
  if (!id) return undefined;
  const methods = context.records(PaymentMethodSchema);
  const now = methods.find(id);
  if (now?.updatedAt && now.updatedAt <= moment) return now;
  const then = methods.versions(id).find(({ at, action }) => at <= moment && action !== "DELETE");
  return then ? (then.data as PaymentMethodJson) : now;
}

/** How something was paid, though its method was changed or deleted since. */
export const paidWith = (
  context: Context,
  { formaPagamentoId, createdAt }: Pick<PagamentoJson, "formaPagamentoId" | "createdAt">,
): PaymentMethodJson | undefined => methodAt(context, formaPagamentoId, createdAt);

/** Fine and interest of the payment method; an instalment may have its own interest. */
export const lateCharges = (
  { juros, multa, parcelas }: PaymentMethodJson,
  instalment = 0,
): Pick<ContasJson, "jurosMesPercentual" | "multaPercentual"> => ({
  jurosMesPercentual: parcelas?.[instalment - 1]?.juros || juros,
  multaPercentual: multa,
});

/** Why nothing can be done with a title any more. What was gathered or renegotiated is not paid by that. */
export const closedText = ({ situacao, baixadoSistema }: ContasJson): string =>
  situacao === "CANCELADO" ? "foi cancelada" : baixadoSistema ? "foi substituída por outra" : "já está quitada";

function demandPayable(context: Context, title: ContasJson): void {
  const name = capital(titleLabel(title));
  if (title.situacao === "CANCELADO") throw invalid(`${name} foi cancelada.`);
  if (title.baixadoSistema && title.faturaId)
    throw invalid(`${name} ${replacementText(context, title)}. Pague essa outra conta.`);
  if (title.situacao === "QUITADO") throw invalid(`${name} já está quitada.`);
}

/** The time of the payment, never in the future. */
function paidAt(dataHora = new Date().toISOString()): string {
  if (Date.parse(dataHora) <= Date.now() + 60_000) return dataHora;
  if (dayOf(dataHora) === today()) return new Date().toISOString();
  throw invalid("A data do pagamento não pode estar no futuro.", "pagamento.dataHora");
}

/**
 * Books a payment of a title. Payment, account movement and used credit are stored in one transaction. Without an amount it pays the whole debt.
 * A payment with an id is booked once (idempotency key).
 */
export function bookPayment(
  context: Context,
  titleId: string,
  { fixedFeeOn = titleId, isWhole, wallet, place, ...payment }: Payment,
): { title: ContasJson; payment: PagamentoJson } {
  return context.transaction(() => {
    const title = titles(context).get(titleId);
    const known = paymentOf(title, payment.id);
    if (known) return { title, payment: known };
    demandPayable(context, title);
    const dataHora = paidAt(payment.dataHora);
    const reckoned = debtOn(title, dayOf(dataHora));
    const amount = payment.valor == null ? reckoned.total : toCents(payment.valor);
    const debt = isWhole ? debtOf(amount, reckoned) : reckoned;
    if (amount <= 0) throw invalid("Informe o valor do pagamento.", "pagamento.valor");
    if (amount > debt.total) {
      const hint =
        title.tipo === "rec" ? " Receba a dívida, e deixe o que sobrou em uma carta de crédito do cliente." : "";
      throw invalid(
        `O valor (${formataDinheiro(fromCents(amount), title.tipoMoeda)}) passa da dívida de ${formataDinheiro(fromCents(debt.total), title.tipoMoeda)}.${hint}`,
        "pagamento.valor",
      );
    }
    const method = methodOf(context, payment.formaPagamentoId);
    // Refuse a deleted method, or the payment would count as cash.
    if (payment.formaPagamentoId && !method && payment.situacao !== "EFETIVADO")
      throw invalid(
        "A forma de pagamento escolhida não está mais no cadastro. Escolha outra.",
        "pagamento.formaPagamentoId",
      );
    if (method && payment.situacao !== "EFETIVADO" && !settlesTitles(title.tipo === "rec")(method)) {
      throw invalid(
        `${method.nome} não quita uma conta. Escolha a forma em que o dinheiro chega.`,
        "pagamento.formaPagamentoId",
      );
    }
    const chosen = payment.situacao !== "EFETIVADO" && findAccount(context, payment.caixaId);
    if (chosen) demandActive(chosen, "pagamento.caixaId");
    const booked: PagamentoJson = {
      ...payment,
      id: payment.id ? ownPaymentId(context, "TITULO", title, payment.id, { personId: title.pessoaId }) : newId(),
      situacao: payment.situacao ?? "LANCADO",
      dataHora,
      valor: fromCents(amount),
      ...divide(amount, debt),
      formaPagamentoNome: method?.nome ?? payment.formaPagamentoNome,
      tipoPagamento: method?.tipoPagamento ?? payment.tipoPagamento,
      userId: context.caller.user?.id,
      userName: context.caller.user?.name,
      createdAt: new Date().toISOString(),
    };
    const rated = atRateOf(context, title, dayOf(dataHora), payment.cotacaoMoeda);
    const moved = moveMoney(context, rated, booked, amount, method, { ...wallet, ...place });
    // A movement that was there before was told of then.
    if (moved.movimentoCaixaId && !payment.movimentoCaixaId && !place) tellUnprovenPart(context, rated, moved);
    // Remove the boleto after a partial payment, since its amount is too high now.
    const isPart = amount < debt.total;
    const kept = keepTitle(
      context,
      { ...rated, ...(isPart && withoutBoleto), pagamentos: [...(title.pagamentos ?? []), moved] },
      title,
    );
    releaseSales(context, kept, moved);
    const terms = { ...method, ...(fixedFeeOn !== titleId && { taxaValorFixo: 0 }) };
    if (isOwedByAcquirer(title, payment, method)) oweByAcquirer(context, rated, moved, terms);
    else if (!payment.movimentoCaixaId) keepFee(context, rated, moved, terms);
    return { title: kept, payment: kept.pagamentos!.find(({ id }) => id === booked.id)! };
  });
}

/** What somebody pays for a supplier's note beyond all that it asked for, whatever he has typed into its bills since. */
function beyondNote(context: Context, { origem = "", origemId }: ContasJson, valor?: number): number {
  if (!origemId || !["NFE_ENTRADA", "ENTRADA"].includes(origem)) return 0;
  const records = titles(context);
  const bills = records.list({ match: { origem, origemId } });
  const asked = bills.map(({ id = "" }) => -Number(records.versions(id).at(-1)?.data.valor ?? 0));
  const booked = bills.flatMap(({ pagamentos = [] }) => pagamentos.filter((one) => isBooked(one) && !isReturn(one)));
  return Math.min(Number(valor), sum([...booked.map((one) => one.valor), valor, ...asked]));
}

/** A bill that somebody has typed, or what he has paid beyond that of a document. */
function tellUnprovenPart(context: Context, title: ContasJson, { valor, valorMulta, valorJuros }: PagamentoJson): void {
  const { id, tipo, numero, origem, pessoaNome, descricao = "", userId = "" } = title;
  if (tipo !== "pag") return;
  const isTyped = !origem || titleSourceFacts(origem).gathers;
  const unproven = isTyped ? Number(valor) : Math.max(sum([valorMulta, valorJuros]), beyondNote(context, title, valor));
  const amount = toCents(inReais(title, unproven));
  // To look for one like it takes time, also where many are paid at once.
  if (!amount) return;
  tellPaidOut(context, {
    what: `Conta nº ${numero}`,
    amount,
    to: pessoaNome || descricao,
    isAgain: Boolean(likeTitle(context, title, { situacao: ["QUITADO"] })),
    actionUrl: `/contas-pagar?id=${id}`,
    // Some are settled by themselves on their day.
    by: context.caller.user ?? context.users.find(userId),
  });
}

// --- Customers who pay a title by card

const CARD_PAYMENT = "TITULO" as const;
const acquirersTitle = (paymentId = "") => ({ origem: CARD_PAYMENT, origemId: `${paymentId}-1` });

/** Whether the acquirer of the card pays later, so that the payment creates a receivable from him. */
const isOwedByAcquirer = (
  { tipo, tipoPagamento }: ContasJson,
  { movimentoCaixaId }: PagamentoJson,
  method?: PaymentMethodJson,
): boolean =>
  tipo === "rec" &&
  !movimentoCaixaId &&
  Boolean(method?.lancarContasReceber) &&
  isCard(method?.tipoPagamento) &&
  !isCard(tipoPagamento);

export const feesIn = (parts: readonly PagamentoParcelaJson[] = []): Cents =>
  parts.reduce((sum, { taxaAdmValor, taxaValorFixo }) => sum + toCents(taxaAdmValor) + toCents(taxaValorFixo), 0);

/** Books the fee of a customer's payment whose money came at once, such as by Pix. */
function keepFee(context: Context, title: ContasJson, payment: PagamentoJson, method: PaymentMethodJson): void {
  const receipt = findMovement(context, "TITULO", payment.id!);
  if (!receipt || title.tipo !== "rec" || isOperators(title)) return;
  const amount = toCents(inReais(title, Number(payment.valor)));
  postFee(context, receipt, feesIn(instalmentsOf(amount, 1, dayOf(payment.dataHora!), method)));
}

/** The acquirer's fee for an instalment, as members of the title. */
export const feesOf = ({ valor, taxaAdmValor, taxaValorFixo }: PagamentoParcelaJson): ContasJson => ({
  taxaAdm: toCents(valor) ? Math.round((toCents(taxaAdmValor) / toCents(valor)) * 10_000) / 100 : 0,
  taxaValorFixo,
});

/** Creates the receivables from the acquirer: the paid amount less his fee, as with a sale by card. */
function oweByAcquirer(context: Context, title: ContasJson, payment: PagamentoJson, method: PaymentMethodJson): void {
  const { numero, pessoaId, pessoaNome, pessoaCpfCnpj, planoContaId, planoContaNome, centroCustoId, centroCustoNome } =
    title;
  const [part] = instalmentsOf(toCents(inReais(title, Number(payment.valor))), 1, dayOf(payment.dataHora!), method);
  const valor = toCents(part.valor) - toCents(part.taxaAdmValor) - toCents(part.taxaValorFixo);
  if (valor <= 0) return;
  const earlier = proportion(toCents(title.encargos), principalOf(payment), toCents(title.valor));
  const { origem, origemId } = acquirersTitle(payment.id);
  const owed = makeTitles(context, { tipo: "rec", origem, origemId }, [
    {
      key: origemId,
      descricao: `Conta nº ${numero} ${method.nome}`,
      valor: fromCents(valor),
      valorVendido: part.valor,
      encargos: inReais(title, sum([payment.valorMulta, payment.valorJuros, fromCents(earlier)])),
      ...feesOf(part),
      vencimento: part.vencimento,
      parcelas: 1,
      tipoPagamento: method.tipoPagamento,
      numDocumento: String(numero ?? ""),
      planoContaId,
      planoContaNome,
      centroCustoId,
      centroCustoNome,
      pessoaId: method.adquirenteId,
      pessoaNome: method.adquirenteNome || method.nome,
      pessoaCpfCnpj: method.adquirenteCnpj,
      pessoaReferenciaId: pessoaId,
      pessoaReferenciaNome: pessoaNome,
      pessoaReferenciaCpfCnpj: pessoaCpfCnpj,
      formaPagamentoPadrao: {
        formaPagamentoId: method.id,
        formaPagamentoNome: method.nome,
        caixaId: method.caixaId,
        caixaNome: method.caixaNome,
      },
    },
  ]);
  tellPaidByCard(context, payment, owed);
}

/**
 * Lowers a payable without a payment, such as for returned goods. `id` is the idempotency key, and `amount` is in reais, whatever the title's
 * currency. `debts` are all titles of the sale that it is for, and those that have taken their place. `at`: when it happened, if not now.
 */
export function lowerPayable(
  context: Context,
  titleId: string,
  {
    id,
    amount,
    reason,
    debts,
    at,
  }: { id: string; amount: Cents; reason: string; debts?: readonly ContasJson[]; at?: string },
): ContasJson {
  return context.transaction(() => {
    const title = titles(context).get(titleId);
    if (title.pagamentos?.some((payment) => payment.id === id)) return title;
    demandPayable(context, title);
    const { user } = context.caller;
    const now = new Date().toISOString();
    const { tipoMoeda, cotacaoMoeda, valorAberto } = title;
    const rate = isForeign(tipoMoeda) ? Number(cotacaoMoeda) : 0;
    const off = !rate ? amount : amount < toCents(valorAberto) ? exchange(amount, 1, rate) : debtOn(title).open;
    const payment: PagamentoJson = {
      id,
      situacao: "EFETIVADO",
      valorDesconto: fromCents(off),
      ...(rate && { cotacaoMoeda: rate }),
      formaPagamentoNome: reason,
      ...(titleSourceFacts(title.origem).gathers && { contaIds: debts?.map((debt) => debt.id!) }),
      dataHora: at || now,
      createdAt: now,
      userId: user?.id,
      userName: user?.name,
    };
    // Remove the customer's boleto, whose amount is wrong now. A supplier's boleto stays, and is paid with a discount.
    return keepTitle(
      context,
      { ...title, ...(title.tipo === "rec" && withoutBoleto), pagamentos: [...(title.pagamentos ?? []), payment] },
      title,
    );
  });
}

/**
 * Undoes `lowerPayable`. If the title was replaced since, the last of its replacements is raised instead. Returns the changed title. `never`: it was
 * somebody else's from the start.
 */
export function raisePayable(
  context: Context,
  titleId: string,
  paymentId: string,
  motivo: string,
  never = false,
): ContasJson {
  return context.transaction(() => {
    const title = titles(context).get(titleId);
    const payment = title.pagamentos?.find(({ id }) => id === paymentId);
    if (!payment || !isBooked(payment)) return title;
    if (!title.faturaId) {
      const kept = cancelPayment(context, titleId, paymentId, motivo, { never });
      followSale(context, kept);
      return kept;
    }
    const canceladoEm = new Date().toISOString();
    const cancelled = { ...payment, situacao: "CANCELADO", motivoCancelamento: motivo, canceladoEm };
    const pagamentos = title.pagamentos!.map((other) => (other === payment ? cancelled : other));
    let last = keepTitle(context, { ...title, pagamentos }, title);
    while (last.faturaId) {
      const successors = successorsOf(context, last);
      const next = successors.findLast(({ situacao }) => situacao === "PENDENTE") ?? successors.at(-1);
      if (!next) break;
      const valor = fromCents(toCents(next.valor) + toCents(payment.valorDesconto));
      last = keepTitle(context, { ...next, valor, ...withoutBoleto }, next, { isCorrection: true });
    }
    followSale(context, last);
    return last;
  });
}

/** Bills paid by Pix or card don't belong to a till turn, since there is nothing to count. A customer's cheque may be passed on from there. */
function turnOf({ tipo }: ContasJson, { tipoPagamento = "DINHEIRO" }: PagamentoJson, account?: CaixaJson) {
  const isCounted = tipoPagamento === "DINHEIRO" || (tipoPagamento === "CHEQUE" && account?.nome === SALES_ACCOUNT);
  return tipo === "pag" && !isCounted ? "" : undefined;
}

/**
 * What customers pay to somebody who only receives payments counts in his turn, whatever day and account he names: cash that he
 * called a Pix of last week would be asked for by no count.
 */
function tillTurn(
  context: Context,
  { tipo }: ContasJson,
  { tipoPagamento = "DINHEIRO", situacao }: PagamentoJson,
  { tipoMoeda }: CaixaJson,
): string | undefined {
  if (tipo !== "rec" || tipoPagamento === "DINHEIRO" || situacao === "EFETIVADO" || isForeign(tipoMoeda))
    return undefined;
  if (!context.caller.user || context.can("financeiro.contas_receber.altera")) return undefined;
  return joinTurn(context).id;
}

/** Applies the exchange rate of the payment's day. */
function atRateOf(context: Context, title: ContasJson, day: Day, agreed = 0): ContasJson {
  const cotacaoMoeda = isForeign(title.tipoMoeda) ? agreed || rateNow(context, title.tipoMoeda, day) : 0;
  return cotacaoMoeda ? { ...title, cotacaoMoeda } : title;
}

/** Whether the title can be paid in reais: its exchange rate has to be known. */
export const canBePaid = ({ tipoMoeda, cotacaoMoeda }: ContasJson): boolean =>
  !isForeign(tipoMoeda) || Number(cotacaoMoeda) > 0;

function demandReais(title: ContasJson, amount: Cents): Cents {
  if (!canBePaid(title)) throw noRate(title.tipoMoeda);
  return toCents(inReais(title, fromCents(amount)));
}

/** The debt on a day, in reais. */
export const toPay = (title: ContasJson, day?: Day): Cents => demandReais(title, debtOn(title, day).total);

const noAccount = { caixaId: "", caixaNome: "" };

/** Pays with the customer's credit letter or cashback, without a movement in an account. */
function spendCredit(
  context: Context,
  title: ContasJson,
  payment: PagamentoJson,
  amount: Cents,
  method?: PaymentMethodJson,
): PagamentoJson | undefined {
  const { pessoaId: personId = "", pessoaNome: personName, pessoaCpfCnpj: personCpfCnpj, descricao } = title;
  if (payment.cartaCreditoId || payment.tipoPagamento === "CARTA CREDITO") {
    if (title.tipo === "pag")
      throw invalid("Uma carta de crédito só paga contas a receber.", "pagamento.cartaCreditoId");
    const reference = letterOf(context, { id: title.pessoaId, nome: personName }, payment.cartaCreditoId, {
      amount: demandReais(title, amount),
      documentId: title.id!,
    });
    const letter = spendLetter(context, {
      reference,
      amount: demandReais(title, amount),
      personId,
      key: payment.id,
    });
    const paid = demandReais(title, amount);
    demandFree(context, letter, paid, paid + toCents(letter.saldo));
    return { ...payment, ...noAccount, cartaCreditoId: letter.id };
  }
  if (!method?.usarCarteiraCashback) return undefined;
  const spent = {
    originId: payment.id!,
    amount: demandReais(title, amount),
    description: descricao,
    documentId: title.id,
  };
  spendCashback(context, { personId, personName, personCpfCnpj }, spent);
  return { ...payment, ...noAccount };
}

/** With a method that brings no money a customer's debt is forgiven: who only receives payments takes those that sales offer. */
function demandOffered(context: Context, { tipo }: ContasJson, { nome, disponivelVenda }: PaymentMethodJson): void {
  if (tipo !== "rec" || disponivelVenda || !context.caller.user || context.can("financeiro.contas_receber.altera"))
    return;
  throw invalid(
    `${nome} não traz dinheiro e não é oferecida nas vendas. Escolha outra forma.`,
    "pagamento.formaPagamentoId",
  );
}

function moveMoney(
  context: Context,
  title: ContasJson,
  given: PagamentoJson,
  amount: Cents,
  method?: PaymentMethodJson,
  known?: Payment["wallet"] & Payment["place"],
): PagamentoJson {
  const { tipoMoeda, cotacaoMoeda } = title;
  const payment = isForeign(tipoMoeda) && cotacaoMoeda ? { ...given, cotacaoMoeda } : given;
  if (payment.movimentoCaixaId) return payment;
  const credited = spendCredit(context, title, payment, amount, method);
  if (credited) return credited;
  if (method?.naoMovimentaCaixa) {
    demandOffered(context, title, method);
    return { ...payment, ...noAccount };
  }

  // The title's proposed account may be deleted by now: payments that have arrived are then booked in the default account.
  const planned = findAccount(context, accountFor(title.formaPagamentoPadrao ?? {}, method, title.tipo).caixaId)?.id;
  const isOwnCard = paysByOwnCard(title.tipo, payment.tipoPagamento);
  const place =
    title.tipo === "rec" && staysInDrawer(context, method?.tipoPagamento)
      ? method?.caixaId
      : payment.caixaId || (isOwnCard ? planned || ownCard(context, method?.caixaId).id : method?.caixaId || planned);
  const otherwise = payment.situacao === "EFETIVADO" ? SALES_ACCOUNT : undefined;
  const aReceber = isOwedByAcquirer(title, payment, method);
  const account = aReceber ? accountUntilPaid(context, place, otherwise) : accountOf(context, place, otherwise);
  const isSame = isSameCurrency(tipoMoeda, account.tipoMoeda);
  const into = isSame ? 0 : demandRate(context, account.tipoMoeda, dayOf(payment.dataHora!));
  const moved = isSame ? amount : exchange(demandReais(title, amount), 1, into);
  const movement = postMovement(context, {
    aReceber,
    account: account.id,
    amount: title.tipo === "pag" ? -moved : moved,
    source: "TITULO",
    sourceId: title.id!,
    key: payment.id!,
    competence: payment.dataHora,
    createdAt: payment.dataHora,
    turnoId: turnOf(title, payment, account) ?? tillTurn(context, title, payment, account),
    descricao:
      `${title.tipo === "pag" ? "Pagamento" : "Recebimento"} da conta nº ${title.numero}: ${title.descricao}`.slice(
        0,
        200,
      ),
    pessoaId: title.pessoaId,
    pessoaNome: title.pessoaNome,
    planoContaId: title.planoContaId,
    planoContaNome: title.planoContaNome,
    centroCustoId: title.centroCustoId,
    centroCustoNome: title.centroCustoNome,
    tipoPagamento: payment.tipoPagamento,
    formaPagamentoId: payment.formaPagamentoId,
    formaPagamentoNome: payment.formaPagamentoNome,
    docNumber: title.numDocumento,
    ...known,
  });
  return {
    ...payment,
    ...(isForeign(account.tipoMoeda) && into && { cotacaoMoeda: into }),
    caixaId: account.id,
    caixaNome: account.nome,
    movimentoCaixaId: movement.id,
  };
}

/**
 * Cancels a payment with a reversing movement. With `remove`, a typed payment is also removed from the title. `never`: its money was somebody
 * else's from the start. `on`: when it went back, if a bank's statement tells it later.
 */
export function cancelPayment(
  context: Context,
  titleId: string,
  wantedId: string,
  motivo: string,
  { remove = false, never = false, on = "" } = {},
): ContasJson {
  return context.transaction(() => {
    const title = titles(context).get(titleId);
    const payment = paymentOf(title, wantedId);
    // Cancelled already, by another user or by a first try whose answer was lost.
    if (!payment || !isBooked(payment)) return title;
    const paymentId = payment.id!;
    if (title.origem === "CARTA_CREDITO" && title.tipo === "rec") demandUnspent(context, title.origemId ?? "");
    if (title.faturaId)
      throw invalid(
        `${capital(titleLabel(title))} ${replacementText(context, title)}. Cancele essa outra conta antes.`,
      );
    const then = never ? payment.dataHora : on;
    const counter = payment.movimentoCaixaId
      ? reverseMovement(context, payment.movimentoCaixaId, motivo, {
          turnoId: turnOf(title, payment, findAccount(context, payment.caixaId)),
          ...(then && { competence: then, createdAt: then }),
        })
      : undefined;
    takeBackTitles(context, acquirersTitle(paymentId), motivo);
    holdSales(context, title, paymentId, motivo);
    if (payment.cartaCreditoId) returnToLetter(context, payment.cartaCreditoId, paymentId);
    else if (!payment.movimentoCaixaId && paidWith(context, payment)?.usarCarteiraCashback)
      returnCashback(
        context,
        { personId: title.pessoaId ?? "", personName: title.pessoaNome, personCpfCnpj: title.pessoaCpfCnpj },
        paymentId,
      );
    const cancelled = {
      ...payment,
      situacao: "CANCELADO",
      motivoCancelamento: motivo,
      canceladoEm: then || new Date().toISOString(),
      canceladoPor: context.caller.user?.name ?? "Sistema",
    };
    // A payment of a past month stays, cancelled: its fine or discount was read there. So does a cheque that came back, on a later day.
    const paidOn = dayOf(payment.dataHora ?? "");
    const isOfNow = title.tipoPagamento === "CHEQUE" ? paidOn === today() : paidOn.slice(0, 7) === today().slice(0, 7);
    const isGone = remove && isOfNow;
    const pagamentos = title.pagamentos!.flatMap((other) => (other !== payment ? other : isGone ? [] : cancelled));
    const kept = keepTitle(context, { ...title, pagamentos }, title);
    followSale(context, kept, counter ? counter.turnoId : turnToUndo(context, title, payment));
    tellReopened(context, kept, payment);
    return titles(context).get(titleId);
  });
}

/** The name of the account that a title proposes. */
export const accountName = (context: Context, id = ""): string =>
  (id && context.records(CaixaSchema).find(id)?.nome) || "";
