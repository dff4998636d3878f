/**
 * What fiscal notes change in what a customer owes for his sales: taxes and insurance that a note of goods adds, and taxes that he withholds from
 * a note of services. While a sale is open, its `valorNotas` says it. A closed sale stays as it was paid: what it lacks is asked for with a title
 * of its own, and what was paid too much is a credit letter.
 */
import { CartaCreditoSchema, type CartaCreditoJson } from "#schema/cartacredito/carta_credito_pb.js";
import { TransactionSchema, type TransactionJson } from "#schema/checkout/checkout_pb.js";
import { ContasSchema, type ContasJson } from "#schema/contas/contas_pb.js";
import { ConvenioSchema } from "#schema/convenio/convenio_pb.js";
import { DevolucaoSchema, type DevolucaoJson } from "#schema/devolucao/devolucao_pb.js";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeDuplicataJson, NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfseSchema, type NfseJson } from "#schema/nfse/nfse_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { isSameOwner } from "../../../../src/core/format/text.ts";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import { fromCents, proportion, round, share, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { keyOfLine, lineNamed } from "../../../../src/modules/orders/shared/lineKeys.ts";
import { serviceNotesOn } from "../../../../src/modules/orders/shared/notes.ts";
import {
  isEffective,
  keptForTaxes,
  owedCents,
  paidCents,
  paidCharges,
} from "../../../../src/modules/orders/shared/totals.ts";
import { proximoFechamento } from "../../../../src/modules/titles/shared/agreements.ts";
import { isPassedOn } from "../../../../src/modules/titles/shared/paymentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { boletoAdvice } from "../../billing/shared/validity.ts";
import { stepsOf } from "../../orders/shared/joining.ts";
import { orders, withEvent } from "../../orders/shared/orders.ts";
import { withFittingPlan } from "../../orders/shared/plannedPayments.ts";
import { debtsOfSale } from "../../orders/shared/saleTitles.ts";
import { cancelLetter, issueLetter, raiseLetter } from "../../titles/shared/creditLetters.ts";
import { isBooked } from "../../titles/shared/debt.ts";
import { followSale } from "../../titles/shared/receivables.ts";
import { withSuccessors } from "../../titles/shared/successors.ts";
import {
  cancelPayment,
  cancelTitle,
  keepTitle,
  lateCharges,
  lowerPayable,
  makeTitles,
  methodAt,
  raisePayable,
  takeBackTitles,
  titlesOf,
  withoutBoleto,
} from "../../titles/shared/titles.ts";
import { piecesOn } from "./bearing.ts";
import { notes } from "./notes.ts";
import { hasSales, isOfSale, orderOrigin, ordersOf, storeTold } from "./noteSales.ts";

/** Origin of titles and letters that exist because of a sale's notes; `origemId` is the sale. */
const NOTES = "NFE" as const;
/** Id of the instalment for added amounts on the note. */
const BILLED = "acrescimos";

type Note = NfeJson | NfseJson;
const isOfServices = (note?: Note): note is NfseJson => Boolean(note?.situacao?.startsWith("SITUACAO_"));

const money = (cents: Cents): string => formataDinheiro(fromCents(cents));
const total = <T>(list: readonly T[], amountOf: (item: T) => Cents): Cents =>
  list.reduce((cents, item) => cents + amountOf(item), 0);

// --- What notes say

/** Whether the note may ask its buyers for more than their sales do. */
export const addsToSales = ({ tipo = "", finalidadeEmissao = "nor", importada, ...note }: NfeJson): boolean =>
  ["nfe", "nfce"].includes(tipo) && finalidadeEmissao === "nor" && !importada && hasSales(note);

/** Taxes that the buyer pays on top of the price. ICMS that he is relieved of is not in the note's total. */
const taxesOn = ({ impostos: { icms, ipi } = {} }: NfeProdutoJson): number =>
  sum([icms?.stValor, icms?.stFcpValor, ipi?.valor, -Number(icms?.desoneracaoValor ?? 0)]);

const addedBy = ({ produtos = [], totalSeguro }: NfeJson): Cents =>
  toCents(sum([...produtos.map(taxesOn), totalSeguro]));

/** The instalments in the note, including the added amounts, which are due with the first one. */
export function billedWithSurcharges(note: NfeJson): NfeDuplicataJson[] {
  // Remove the added instalment first, in case the note is sent again.
  const [first, ...others] = (note.duplicatas ?? []).filter(({ id }) => id !== BILLED);
  if (!first) return [];
  const amountOf = (list: readonly { valor?: NfeDuplicataJson["valor"] }[] = []) =>
    toCents(sum(list.map(({ valor }) => valor)));
  // Who pays after his first note was issued has its taxes in his instalments already.
  const billed = Math.max(amountOf([first, ...others]), amountOf(note.pagamentos));
  const missing = note.total === undefined ? Infinity : toCents(note.total) - billed;
  const valor = fromCents(Math.min(addedBy(note), missing));
  if (!addsToSales(note) || valor <= 0) return [first, ...others];
  return [first, { id: BILLED, vencimento: first.vencimento, valor }, ...others].map((row, index) => ({
    ...row,
    numero: String(index + 1),
  }));
}

const salesOf = (context: Context, note: Note): PedidoJson[] =>
  ordersOf(note).flatMap((id) => orders(context).find(id) ?? []);

/** The lines of the note's sales that its items name. */
function linesOf(context: Context, note: NfeJson): { saleId?: string; lineId?: string }[] {
  const sales = salesOf(context, note);
  const lines = sales.flatMap((sale) => (sale.produtos ?? []).map((line) => ({ sale, line })));
  const named = new Map(
    lines.toReversed().flatMap((one) => [one.line.id, keyOfLine(one.sale, one.line)].map((key) => [key, one])),
  );
  return (note.produtos ?? []).map(({ vendaItemId, produtoId, variationProductId = "" }) => {
    // Older notes have no link to the lines: match items by product, in order.
    const place = vendaItemId
      ? -1
      : lines.findIndex(
          ({ line }) => line.produtoId === produtoId && (line.variationProductId ?? "") === variationProductId,
        );
    const found = vendaItemId ? named.get(vendaItemId) : lines.splice(place < 0 ? lines.length : place, 1)[0];
    return { saleId: found?.sale.id ?? sales[0]?.id, lineId: found?.line.id };
  });
}

/** A note's amount for one of its sales, by what each has on it. */
function partOf(amount: Cents, note: Note, orderId: string, worthOf: (saleId: string) => number): Cents {
  const sales = ordersOf(note);
  return share(amount, sales.map(worthOf))[sales.indexOf(orderId)] ?? 0;
}

const isAuthorised = ({ situacao }: Note): boolean => situacao === "AUTORIZADA" || situacao === "SITUACAO_AUTORIZADA";

const returnsOf = (context: Context, { id: vendaId }: PedidoJson): DevolucaoJson[] =>
  context.records(DevolucaoSchema).list({ match: { vendaId, situacao: "FINALIZADA" } });

/** The note that bears the sale's goods and counts. One whose taxes were given back with returned goods counts until the next one takes its place. */
function goodsNoteOf(context: Context, order: PedidoJson): NfeJson | undefined {
  const { id = "", nfeId, nfceId } = order;
  const isOwn = (note: NfeJson): boolean => isOfSale(note, id) && addsToSales(note);
  const own = [nfeId, nfceId]
    .flatMap((noteId) => (noteId && notes(context).find(noteId)) || [])
    .find((note) => isOwn(note) && isAuthorised(note));
  if (own) return own;
  if (!returnsOf(context, order).some(({ valorImpostos }) => toCents(valorImpostos) > 0)) return undefined;
  return notes(context)
    .list({
      match: { tipo: "nfe", situacao: "CANCELADA" },
      conditions: [{ fieldName: "origens", operator: "IN", value: `'${orderOrigin(id)}'` }],
    })
    .filter(isOwn)
    .toSorted((a, b) => (a.dataHoraCancelamento ?? "").localeCompare(b.dataHoraCancelamento ?? ""))
    .at(-1);
}

/** What the sale's note adds to each of its lines, and besides them. */
function addedTo(context: Context, order: PedidoJson): { lines: Map<string, Cents>; insurance: Cents } {
  const note = goodsNoteOf(context, order);
  const lines = new Map<string, Cents>();
  if (!note) return { lines, insurance: 0 };
  const places = linesOf(context, note);
  const worth = new Map<string | undefined, number>();
  for (const [index, item] of (note.produtos ?? []).entries()) {
    const { saleId, lineId = "" } = places[index]!;
    worth.set(saleId, (worth.get(saleId) ?? 0) + Number(item.total ?? 0));
    if (saleId === order.id) lines.set(lineId, (lines.get(lineId) ?? 0) + toCents(taxesOn(item)));
  }
  const insurance = partOf(toCents(note.totalSeguro), note, order.id!, (id) => worth.get(id) ?? 0);
  return { lines, insurance };
}

/** Whether a note asks for anything besides its sales, which is asked for each of them. */
const adding = new WeakMap<NfeJson, boolean>();
function adds(note: NfeJson): boolean {
  const known = adding.get(note) ?? Boolean(note.totalSeguro || note.produtos?.some(taxesOn));
  adding.set(note, known);
  return known;
}

/** What the sale's note adds to it in all. */
function allAddedTo(context: Context, order: PedidoJson): Cents {
  const note = goodsNoteOf(context, order);
  if (!note || !adds(note)) return 0;
  const { lines, insurance } = addedTo(context, order);
  return total([...lines.values()], (cents) => cents) + insurance;
}

/** Taxes that returns gave back for pieces which the sale's note leaves out. A former note had added them. */
function givenBack(context: Context, order: PedidoJson): Cents {
  const note = goodsNoteOf(context, order);
  const all = note ? returnsOf(context, order) : [];
  if (!note || !all.some(({ valorImpostos }) => toCents(valorImpostos) > 0)) return 0;
  const missing = new Map(
    (order.produtos ?? []).map((line) => [line.id, Number(line.quantidade) - piecesOn(note, order, line)]),
  );
  // What came back first is what the note leaves out, also if no note had taxed it.
  const items = all
    .toSorted((a, b) => (a.dataHoraFinalizacao ?? "").localeCompare(b.dataHoraFinalizacao ?? ""))
    .flatMap(({ produtos = [] }) => produtos);
  return total(items, ({ vendaItemId, quantidade, valorImpostos }) => {
    const left = Math.max(0, round(missing.get(vendaItemId) ?? 0, 3));
    const taken = Math.min(left, Number(quantidade));
    missing.set(vendaItemId, left - taken);
    return proportion(toCents(valorImpostos), taken, quantidade);
  });
}

/** The price of a sale's services on the note. */
function servedOn(context: Context, note: NfseJson, orderId: string): number {
  const sale = orders(context).find(orderId);
  const own = new Set([...(sale?.servicos ?? []), ...(sale?.produtos ?? [])].map((line) => line.id));
  return sum(
    (note.servicos ?? [])
      .filter(({ vendaItemId }) => sale && own.has(lineNamed(sale, vendaItemId)))
      .map((item) => item.total),
  );
}

/** What the note withholds from one of its sales. */
const withheldFrom = (context: Context, note: NfseJson, orderId: string): Cents =>
  partOf(toCents(note.impostos?.valorRetido), note, orderId, (id) => servedOn(context, note, id));

const serviceNotes = (context: Context) => context.records(NfseSchema);

const validServiceNotes = (context: Context, order: PedidoJson): NfseJson[] =>
  serviceNotesOn(order)
    .flatMap(({ id }) => serviceNotes(context).find(id) ?? [])
    .filter((note) => isAuthorised(note) && !note.importada && isOfSale(note, order.id!));

/** What the sale's valid notes change in what the customer owes. He may have kept his taxes before a note said so. */
function wantedFor(context: Context, order: PedidoJson): Cents {
  const withheld = total(validServiceNotes(context, order), (note) => withheldFrom(context, note, order.id!));
  return allAddedTo(context, order) + givenBack(context, order) - Math.max(0, withheld - keptForTaxes(order));
}

// --- Where it was asked for, or given

/** Titles that the settlement has made for the sale. Those that people cancelled or deleted count too, so that nothing is charged twice. */
function ownTitles(context: Context, origemId: string): ContasJson[] {
  const titles = context.records(ContasSchema);
  const match = { origem: NOTES, origemId };
  return [...titles.list({ match }), ...titles.hidden({ match }).map(({ data }) => data)].filter(
    ({ origemChave }) => origemChave,
  );
}

const chargedWith = ({ valorNotas, valor }: ContasJson): Cents => toCents(valorNotas ?? valor);

function letters(context: Context, origemId: string): CartaCreditoJson[] {
  const records = context.records(CartaCreditoSchema);
  const match = { origem: NOTES, origemId };
  return [...records.list({ match }), ...records.hidden({ match }).map(({ data }) => data)];
}

const REDUCTION = "nfse-";
/** Id of the reduction in a title. That of a note for several sales names the sale too. */
const reductionId = (note: Note, orderId: string): string =>
  `${REDUCTION}${note.id}${ordersOf(note).length > 1 ? `:${orderId}` : ""}`;

/** The sale's titles, with invoices and renegotiated instalments that have replaced them. */
const titlesFor = (context: Context, order: PedidoJson): ContasJson[] =>
  withSuccessors(context, debtsOfSale(context, order));

interface Reduction {
  title: ContasJson;
  id: string;
  cents: Cents;
  note?: NfseJson;
}

/** What service notes took off the sale's titles. */
const reductionsFor = (context: Context, order: PedidoJson): Reduction[] =>
  titlesFor(context, order).flatMap((title) =>
    (title.pagamentos ?? []).filter(isBooked).flatMap(({ id = "", valorDesconto }) => {
      if (!id.startsWith(REDUCTION)) return [];
      const [noteId = "", saleId] = id.slice(REDUCTION.length).split(":");
      const note = serviceNotes(context).find(noteId);
      if (saleId ? saleId !== order.id : note && !isOfSale(note, order.id!)) return [];
      const whole = toCents(valorDesconto);
      // Older notes have one reduction for all of their sales.
      const isShared = !saleId && note && ordersOf(note).length > 1 && toCents(note.impostos?.valorRetido) > 0;
      const part = isShared ? withheldFrom(context, note, order.id!) / toCents(note.impostos?.valorRetido) : 1;
      return [{ title, id, cents: Math.round(whole * part), note }];
    }),
  );

/** What was charged because of the sale's notes besides the sale itself, less what was given. */
const besideSale = (context: Context, order: PedidoJson): Cents =>
  total(ownTitles(context, order.id!), chargedWith) -
  total(reductionsFor(context, order), ({ cents }) => cents) -
  total(letters(context, order.id!), ({ valor }) => toCents(valor));

/** What the sale's notes ask for beyond what was charged because of them; 0 when all is settled. */
export const unsettledBy = (context: Context, order: PedidoJson): Cents =>
  wantedFor(context, order) - toCents(order.valorNotas) - besideSale(context, order);

/** Taxes that the sale's note added to each line, and which are refunded with a return. Insurance is not, nor what was waived. */
export function taxesByLine(context: Context, order: PedidoJson): Map<string, Cents> {
  const { lines, insurance } = addedTo(context, order);
  const amounts = [...lines.values(), insurance];
  const waived = total(ownTitles(context, order.id!), (title) => {
    const isGone = title.situacao === "CANCELADO" || !context.records(ContasSchema).find(title.id!);
    return isGone ? chargedWith(title) : Math.max(0, chargedWith(title) - toCents(title.valor));
  });
  if (!waived) return lines;
  const shares = share(Math.max(0, total(amounts, (cents) => cents) - waived), amounts.map(fromCents));
  return new Map([...lines.keys()].map((id, index) => [id, shares[index]!]));
}

// --- Changing titles and letters

const REASON = "Impostos da nota fiscal";

/** Lowers a title of the settlement, or cancels it when nothing is left. Answers how much of the amount that was. */
function lowerOwn(context: Context, title: ContasJson, amount: Cents): Cents {
  const charged = chargedWith(title);
  if (title.situacao !== "PENDENTE" || title.faturaId || !context.records(ContasSchema).find(title.id!)) return 0;
  const isPaidInPart = title.pagamentos?.some(isBooked);
  const off = Math.min(amount, charged, isPaidInPart ? toCents(title.valorAberto) : charged);
  if (off === charged && !isPaidInPart) {
    // Without its key it doesn't count any more.
    cancelTitle(context, { ...title, origemChave: "" }, REASON);
    return off;
  }
  const valor = toCents(title.valor) - off;
  const next = { ...title, ...withoutBoleto, valorNotas: fromCents(charged - off) };
  // People may have waived the rest of it.
  if (valor <= 0) cancelTitle(context, next, REASON);
  else keepTitle(context, { ...next, valor: fromCents(valor) }, title);
  return off;
}

const customerOf = ({ pessoa }: PedidoJson, note?: Note) =>
  pessoa?.id || !note ? pessoa : ((isOfServices(note) ? note.tomador : note.pessoa) ?? pessoa);

/** Asks for an amount after the sale was closed, on the terms on which it was sold. */
function askFor(context: Context, order: PedidoJson, amount: Cents, note?: Note): ContasJson {
  const { id: origemId = "", pagamentos = [] } = order;
  const customer = customerOf(order, note);
  const payments = pagamentos.filter((payment) => isEffective(payment) && !isPassedOn(payment.tipoPagamento));
  const own = debtsOfSale(context, order);
  const payment = payments.find(({ id = "" }) => own.some((title) => title.origemId?.startsWith(id))) ?? payments[0];
  const method = payment && methodAt(context, payment.formaPagamentoId, payment.createdAt);
  const { id: formaPagamentoId = "", nome: formaPagamentoNome, caixaId, caixaNome } = method ?? {};
  const agreement =
    own.length && customer?.id && formaPagamentoId
      ? context.records(ConvenioSchema).first({ match: { pessoaId: customer.id, formaPagamentoId, ativo: true } })
      : undefined;
  const closing = agreement && proximoFechamento(agreement);
  const [next] = titlesFor(context, order)
    .filter(({ situacao, vencimento }) => situacao === "PENDENTE" && vencimento && dayOf(vencimento) >= today())
    .map(({ vencimento }) => vencimento!)
    .toSorted();
  const count = context.records(ContasSchema).count({ match: { origem: NOTES, origemId } });
  const deleted = context.records(ContasSchema).hidden({ match: { origem: NOTES, origemId } }).length;
  const [title] = makeTitles(context, { tipo: "rec", origem: NOTES, origemId }, [
    {
      key: `${BILLED}-${count + deleted + 1}`,
      valor: fromCents(amount),
      valorNotas: fromCents(amount),
      vencimento: closing ? startOf(dayOf(closing.vence)) : next,
      descricao: note?.numero
        ? isOfServices(note)
          ? `NFS-e ${note.numero}: impostos sem retenção`
          : `NF-e ${note.numero}: impostos e seguro somados à venda`
        : `${documentLabel(order)}: impostos da nota`,
      numDocumento: String(note?.numero ?? order.numero ?? ""),
      pessoaId: customer?.id,
      pessoaNome: customer?.nome,
      pessoaCpfCnpj: customer?.cpfCnpj,
      vendedorId: order.vendedor?.id,
      ...(method && !agreement && lateCharges(method)),
      ...(own.length && {
        tipoPagamento: payment?.tipoPagamento,
        formaPagamentoPadrao: { formaPagamentoId, formaPagamentoNome, caixaId, caixaNome },
      }),
    },
  ]);
  return title!;
}

const livingLetter = (context: Context, origemId: string): CartaCreditoJson | undefined =>
  context.records(CartaCreditoSchema).first({ match: { origem: NOTES, origemId, situacao: ["ABERTA", "UTILIZADA"] } });

/** Takes back what is left in the sale's letter, up to an amount. Answers how much that was. */
function takeFromLetter(context: Context, origemId: string, amount: Cents = Infinity): Cents {
  const letter = livingLetter(context, origemId);
  const back = Math.min(amount, toCents(letter?.saldo));
  if (letter && back) raiseLetter(context, letter.id!, -back);
  return back;
}

/** Gives the customer a letter for what he has paid too much. Without a record he gets none. */
function giveLetter(context: Context, order: PedidoJson, amount: Cents, note?: Note): CartaCreditoJson | undefined {
  const { id, nome, cpfCnpj } = customerOf(order, note) ?? {};
  const known = livingLetter(context, order.id!);
  if (known) raiseLetter(context, known.id!, amount);
  else if (id)
    issueLetter(context, {
      pessoa: { id, nome, cpfCnpj },
      valor: fromCents(amount),
      origem: NOTES,
      origemId: order.id,
      origemNumero: String(order.numero ?? ""),
      obs: `Pago a mais em ${documentLabel(order)}, por causa dos impostos da nota`,
    });
  return livingLetter(context, order.id!);
}

const listed = (titles: readonly ContasJson[]): string => {
  const numbers = [...new Set(titles.map(({ numero }) => String(numero)))];
  return `${numbers.length === 1 ? "conta" : "contas"} nº ${new Intl.ListFormat("pt-BR").format(numbers)}`;
};

const isNamed = ({ tomador }: NfseJson, id?: string, cpfCnpj?: string): boolean =>
  Boolean(tomador?.id && tomador.id === id) || isSameOwner(tomador?.cpfCnpj, cpfCnpj);
export const owes = ({ pessoaId, pessoaCpfCnpj }: ContasJson, note: NfseJson): boolean =>
  isNamed(note, pessoaId, pessoaCpfCnpj);
/** Advice where the note names somebody else than the debt. */
export const inNameOf = (debtor = "", payer = ""): string =>
  `O que falta pagar está em nome de ${debtor}: se quem paga é ${payer}, troque o cliente em "Contas a receber".`;

/** Takes withheld taxes off the sale's open titles, or off those that took their place. Answers how much that was. */
function lowerSold(context: Context, order: PedidoJson, note: NfseJson, amount: Cents): { off: Cents; told: string[] } {
  const id = reductionId(note, order.id!);
  const debts = titlesFor(context, order);
  const open = debts.filter(
    ({ situacao, valorAberto, pagamentos = [] }) =>
      situacao === "PENDENTE" && toCents(valorAberto) > 0 && !pagamentos.some((payment) => payment.id === id),
  );
  // Whoever the note names withholds, such as an insurer: what others pay of the sale falls only by what his part can't bear.
  const [his = [], others = []] = [true, false].map((isHis) => open.filter((title) => owes(title, note) === isHis));
  let off = 0;
  const lowered = [his, others].flatMap((list) => {
    const owed = total(list, ({ valorAberto }) => toCents(valorAberto));
    const part = Math.max(0, Math.min(amount - off, owed));
    off += part;
    const shares = share(
      part,
      list.map(({ valorAberto }) => valorAberto),
    );
    return list.flatMap((title, place) => {
      if (!shares[place]) return [];
      const reason = `Impostos retidos, NFS-e ${note.numero}`;
      const kept = lowerPayable(context, title.id!, { id, amount: shares[place], reason, debts });
      followSale(context, kept);
      return [kept];
    });
  });
  if (!off) return { off, told: [] };
  const verb = lowered.length === 1 ? "saem da" : "saem das";
  // Whoever withholds pays, such as an insurer. Else its debt is asked of the car's owner.
  const [{ pessoaNome = "" } = {}] = his.length ? [] : lowered;
  const payer = note.tomador?.nome;
  const whose = pessoaNome && payer ? ` ${inNameOf(pessoaNome, payer)}` : "";
  return {
    off,
    told: [
      `O cliente retém ${money(off)}, que ${verb} ${listed(lowered)}.${whose}${boletoAdvice(context, open, lowered)}`,
    ],
  };
}

/**
 * What a note withholds from the part of an open sale that is charged already, such as the first half of a job. What was charged first is for its
 * goods, and then for the services in the order of their notes.
 */
function withheldFromCharged(context: Context, order: PedidoJson, note: NfseJson, back: Cents): Cents {
  const former = serviceNotes(context).find(note.notaSubstituta?.nfseIdSubstituida ?? "");
  const withheldBefore = former ? withheldFrom(context, former, order.id!) : 0;
  // What was charged after the former note was charged without its taxes.
  if (withheldBefore) return proportion(withheldFrom(context, note, order.id!), back, withheldBefore);
  const others = validServiceNotes(context, order).filter(({ id }) => id !== note.id);
  const goods = toCents(order.valorTotal) - toCents(sum((order.servicos ?? []).map((line) => line.total)));
  const noted = total(others, (other) => toCents(servedOn(context, other, order.id!)));
  const before = goods + noted + toCents(order.valorNotas);
  const served = toCents(servedOn(context, note, order.id!));
  // An insurer withholds all of it from the part that it pays for the customer.
  const isHis =
    !isNamed(note, order.pessoa?.id, order.pessoa?.cpfCnpj) &&
    titlesFor(context, order).some((title) => owes(title, note));
  const charged = isHis ? served : Math.min(served, Math.max(0, paidCents(order) - paidCharges(order) - before));
  const known = reductionsFor(context, order).filter(({ id }) => id === reductionId(note, order.id!));
  return proportion(withheldFrom(context, note, order.id!), charged, served) - total(known, ({ cents }) => cents);
}

/** Undoes what notes that are no longer valid took off the sale's titles. */
function raiseSold(context: Context, order: PedidoJson): { back: Cents; told: string[] } {
  const over = reductionsFor(context, order).filter((one) => !one.note || !isAuthorised(one.note));
  const before = over.length ? titlesFor(context, order) : [];
  const raised = over.map(({ title, id }) => raisePayable(context, title.id!, id, `${REASON} sem efeito`));
  const back = total(over, ({ cents }) => cents);
  if (!back) return { back, told: [] };
  const advice = boletoAdvice(context, before, raised);
  return { back, told: [`O cliente volta a dever ${money(back)}, que a nota retinha: ${listed(raised)}.${advice}`] };
}

// --- Settling

/** The customer owes more than he was asked for: his letter pays for it first, then he gets a title. */
function askMore(context: Context, order: PedidoJson, more: Cents, note?: Note): { left: Cents; told: string[] } {
  const told: string[] = [];
  const letter = livingLetter(context, order.id!);
  const used = takeFromLetter(context, order.id!, more);
  if (used) told.push(`${money(used)} saem da carta de crédito nº ${letter!.numero}.`);
  let left = more - used;
  const raised = left ? raiseSold(context, order) : { back: 0, told: [] };
  told.push(...raised.told);
  left -= raised.back;
  if (left <= 0) return { left, told };
  const title = askFor(context, order, left, note);
  const isAdded = note && !isOfServices(note) && isAuthorised(note);
  const why = isAdded ? `A nota soma ${money(left)}, que` : `Sem a retenção da nota são mais ${money(left)}, que`;
  told.push(`A venda já estava fechada. ${why} o cliente ainda deve: ${listed([title])}, sem boleto.`);
  return { left: 0, told };
}

/** The customer owes less than he was asked for: open titles fall, and the rest is his. */
function askLess(context: Context, order: PedidoJson, less: Cents, note?: Note): string[] {
  const told: string[] = [];
  let left = less;
  for (const title of ownTitles(context, order.id!)) {
    const off = left && lowerOwn(context, title, left);
    if (off) told.push(`Da conta nº ${title.numero} saem ${money(off)}.`);
    left -= off;
  }
  if (left && isOfServices(note) && isAuthorised(note)) {
    const lowered = lowerSold(context, order, note, left);
    told.push(...lowered.told);
    left -= lowered.off;
  }
  if (!left) return told;
  const letter = giveLetter(context, order, left, note);
  const place = letter
    ? `O valor está na carta de crédito nº ${letter.numero}. Para devolvê-lo em dinheiro, exclua a carta e lance a saída no caixa.`
    : "Ele não está no cadastro, e por isso não recebe uma carta de crédito.";
  const isFollowed = note && !isOfServices(note) && !isAuthorised(note);
  told.push(`O cliente pagou ${money(left)} a mais. ${place}${isFollowed ? " A próxima nota desta venda o usa." : ""}`);
  return told;
}

/** A closed sale stays as it was paid. */
function settleClosed(context: Context, order: PedidoJson, note?: Note): string[] {
  const more = unsettledBy(context, order);
  const { left, told } = more > 0 ? askMore(context, order, more, note) : { left: more, told: [] };
  return left < 0 ? [...told, ...askLess(context, order, -left, note)] : told;
}

function openText(order: PedidoJson, change: Cents, note?: Note): string {
  const owed = owedCents(order);
  const rest = owed ? `faltam ${money(owed)}.` : "está tudo pago.";
  if (note && isAuthorised(note) && change)
    return change > 0
      ? `A nota soma ${money(change)} de impostos: ${rest}`
      : `O cliente retém ${money(-change)} de impostos: ${rest}`;
  return `Sem os impostos da nota, ${rest}`;
}

/** An open sale asks for its taxes itself, but never for less than was paid of it: then it closes. */
function settleOpen(context: Context, order: PedidoJson, note?: Note): string[] {
  const { id = "", valorTotal, valorAbatido } = order;
  for (const title of ownTitles(context, id))
    if (!title.pagamentos?.some(isBooked)) lowerOwn(context, title, chargedWith(title));
  const paid = paidCents(order) - paidCharges(order);
  const least = paid + toCents(valorAbatido) - toCents(valorTotal);
  const wanted = () => wantedFor(context, order) - besideSale(context, order);
  // A month that is worth nothing any more asks for nothing: what was paid for its taxes is the customer's.
  const held = toCents(livingLetter(context, id)?.saldo);
  const his = paid > 0 ? 0 : Math.max(0, least - wanted() + held);
  takeFromLetter(context, id, Math.max(0, held - his));
  const { told, back } = raiseSold(context, order);
  if (isOfServices(note) && isAuthorised(note))
    told.push(...lowerSold(context, order, note, withheldFromCharged(context, order, note, back)).told);
  if (his > held) told.push(...askLess(context, order, his - held, note));
  const valorNotas = Math.max(wanted(), least);
  const change = valorNotas - toCents(order.valorNotas);
  if (!change) return told;
  const charges = (status: TransactionJson["status"], ids?: string[]) =>
    context.records(TransactionSchema).list({ match: { originId: id, status, ...(ids && { id: ids }) } });
  const asked = charges("TRANSACTION_STATUS_PENDING").map((charge) => charge.id!);
  const next = withFittingPlan({ ...order, valorNotas: fromCents(valorNotas) }, order, isOfServices(note));
  const stored = storeTold(context, next, order);
  const ended = asked.length ? charges("TRANSACTION_STATUS_CANCELED", asked) : [];
  return [
    ...told,
    openText(stored, change, note),
    ...(stored.situacao === "FECHADO" ? settleClosed(context, stored, note) : []),
    ...ended.map(({ value }) => `A cobrança de ${formataDinheiro(value)} não vale mais. Envie outra.`),
  ];
}

/**
 * Brings sale, titles and letter in line with the valid notes. `note` is the one that has changed. Answers what that means for the customer's debt,
 * for whoever has issued or cancelled the note. Called twice, it changes nothing.
 */
export const settleNoteDebts = (context: Context, orderId: string, note?: Note): string =>
  context.transaction(() => {
    const order = orders(context).find(orderId);
    if (!order || documentType(order.tipo).isOffer) return "";
    const settle = { PENDENTE: settleOpen, FECHADO: settleClosed }[order.situacao ?? ""];
    const text = settle?.(context, order, note).join(" ") ?? "";
    for (const follow of stepsOf("noted", order)) follow(context, orders(context).get(orderId));
    const now = orders(context).get(orderId);
    // Who has no record is owed it each time.
    if (!text || now.events?.some(({ description }) => description === text)) return "";
    const told = withEvent(context, now, "PEDIDO_EVENT_TYPE_FISCAL_NOTE", text);
    orders(context).update(orderId, { ...told, revisao: (now.revisao ?? 0) + 1 }, { version: false });
    return text;
  });

/** Ends what was asked for and given because of a sale's notes, together with the sale. Refuses if the customer has used his letter. */
export function endNoteDebts(context: Context, { id: origemId = "" }: PedidoJson, reason: string): void {
  for (const { id = "" } of letters(context, origemId)) cancelLetter(context, id);
  for (const { id = "", pagamentos = [] } of titlesOf(context, NOTES, origemId))
    for (const payment of pagamentos) cancelPayment(context, id, payment.id!, reason);
  takeBackTitles(context, { origem: NOTES, origemId }, reason);
}

/** Hands titles and letters of a merged sale on to the one that it went into. */
export function passNoteDebts(
  context: Context,
  { id: from = "" }: PedidoJson,
  { id: origemId = "" }: PedidoJson,
): void {
  const titles = context.records(ContasSchema);
  for (const title of titles.list({ match: { origem: NOTES, origemId: from } }))
    titles.update(title.id!, {
      ...title,
      origemId,
      origemChave: title.origemChave?.replace(from, `${origemId}:${from}`),
    });
  const records = context.records(CartaCreditoSchema);
  // One that holds nothing and paid nothing stays. A sale has one letter, and both may have had one.
  for (const letter of records.list({ match: { origem: NOTES, origemId: from } }))
    if (toCents(letter.valor)) records.update(letter.id!, { ...letter, origemId });
}

/** Gives the parts of a merged sale back what `passNoteDebts` has taken from them, before that sale ends. */
export function returnNoteDebts(context: Context, { id: from = "" }: PedidoJson, parts: readonly PedidoJson[]): void {
  const titles = context.records(ContasSchema);
  const records = context.records(CartaCreditoSchema);
  const match = { origem: NOTES, origemId: from };
  for (const { id: origemId = "", numero } of parts) {
    const own = `${from}:${origemId}`;
    for (const title of titles.list({ match }).filter(({ origemChave = "" }) => origemChave.includes(own)))
      titles.update(title.id!, { ...title, origemId, origemChave: title.origemChave!.replace(own, origemId) });
    for (const letter of records.list({ match: { ...match, origemNumero: String(numero) } }))
      records.update(letter.id!, { ...letter, origemId });
  }
}
