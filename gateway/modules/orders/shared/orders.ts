/**
 * Reads and changes sales documents. Each change starts from the stored document and touches only its own part, so that several people can work
 * on one order at the same time.
 */
import { formatDatetime } from "../../../../src/core/format/dates.ts";
import { foldWords, onlyCpfCnpj, onlyNumber } from "../../../../src/core/format/text.ts";
import type { DescMessage, MessageJsonType } from "@bufbuild/protobuf";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import {
  PedidoSchema,
  type PedidoAlteracaoJson,
  type PedidoEventJson,
  type PedidoEventTypeJson,
  type PedidoJson,
} from "#schema/pedido/pedido_pb.js";
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { companyName } from "../../../../src/core/config/companyName.ts";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { asPercent, type Cents, fromCents, percentOf, toCents } from "../../../../src/core/money/money.ts";
import { channelAddress } from "../../../../src/core/realtime/channels.ts";
import { documentLabel, documentType, documentTypes } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { noteName, sentNotesOn } from "../../../../src/modules/orders/shared/notes.ts";
import { DISCOUNT_RIGHT, exceeds, limitsOfOrder, unreleased } from "../../../../src/modules/orders/shared/limits.ts";
import {
  changeCents,
  grossCents,
  isCash,
  isCovered,
  isEffective,
  isService,
  paidCents,
  paidCharges,
  payableCents,
  sellersDiscount,
  settleOrder,
} from "../../../../src/modules/orders/shared/totals.ts";
import { customerKey } from "../../../../src/modules/orders/shared/quoteReminders.ts";
import { partyOf } from "../../../../src/modules/people/shared/party.ts";
import type { Context } from "../../../core/context.ts";
import { forbidden, invalid, notFound, Refusal } from "../../../core/errors.ts";
import { checkChanges } from "../../../core/limits.ts";
import { readMessage, type JsonObject } from "../../../core/protoJson.ts";
import { publish } from "../../../core/realtime.ts";
import { newId } from "../../../core/records.ts";
import { soundOf } from "../../people/shared/spelling.ts";
import { demandLeast } from "../../stock/shared/whereabouts.ts";
import { cityCalled } from "../../cities/shared/cities.ts";
import { salesSettings } from "./settings.ts";
import { withNoteChanges, withNoteDay } from "./notedSales.ts";
import { stepsOf } from "./joining.ts";
import { withOwnLines, type JoinedLines } from "./ownLines.ts";
import { settleStock } from "./stock.ts";
import { openDebtsOfSale } from "./saleTitles.ts";

export type DocumentRight = "consulta" | "cria" | "altera" | "exclui";

export const orders = (context: Context) => context.records(PedidoSchema);

/** Requires a permission, which depends on the document's type: users who may see quotes may not see sales. */
export const demandRight = (context: Context, { tipo }: PedidoJson, right: DocumentRight): void =>
  context.demandKey(`${documentType(tipo).permission}.${right}`);

export const permittedTypes = (context: Context, right: DocumentRight = "consulta"): string[] =>
  documentTypes.filter(({ permission }) => context.canKey(`${permission}.${right}`)).map(({ tipo }) => tipo);

/** The requested types of documents, as far as the user may see them; without any, all that he may see. */
export function visibleTypes(context: Context, types: readonly string[]): string[] {
  const permitted = permittedTypes(context);
  const visible = types.length ? types.filter((type) => permitted.includes(type)) : permitted;
  if (!visible.length) throw forbidden(undefined, `${documentType(types[0]).permission}.consulta`);
  return visible;
}

/** Types of sales that the user may see. */
export const visibleSales = (context: Context): string[] =>
  visibleTypes(
    context,
    documentTypes.filter(({ isOffer }) => !isOffer).map(({ tipo }) => tipo),
  );

/** Filter for all documents of a type; refuses users who may not see them. */
export function ofType(context: Context, tipo: string): FilterJson {
  demandRight(context, { tipo }, "consulta");
  return { conditions: [{ fieldName: "tipo", value: tipo }] };
}

export function readOrder(context: Context, id: string, right: DocumentRight = "consulta"): PedidoJson {
  const order = orders(context).get(id);
  demandRight(context, order, right);
  return order;
}

/** A document to be paid: whoever works at the till receives for all that he may see, also where others agree on it. */
export function readToReceive(context: Context, id: string): PedidoJson {
  const order = readOrder(context, id);
  if (!context.can("vendas.pdv.consulta")) demandRight(context, order, "altera");
  return order;
}

/** The document into which this one was converted or merged, for old links to it. */
export function successorOf(context: Context, order: PedidoJson): PedidoJson {
  const isMerged = order.situacao === "USADO EM MESCLAGEM";
  const id = isMerged ? order.mesclagemId : order.tipo === "cart" ? order.convertidoParaId : undefined;
  const next = id ? orders(context).find(id) : undefined;
  return next ? successorOf(context, next) : order;
}

/** Refuses changes of lines, prices and discounts unless the document is open. The message names it, since there may be several. */
export function demandOpen(order: PedidoJson): void {
  const { artigo } = documentType(order.tipo);
  // Whoever gave the money back first might learn too late that the note can't be cancelled any more.
  const [note] = sentNotesOn(order);
  const way = note ? `a ${noteName(note)} e um pagamento, ou faça uma devolução` : "um pagamento";
  const states: Record<string, string> = {
    FECHADO: `já está fechad${artigo}. Para alterar itens ou valores, cancele antes ${way}.`,
    CANCELADO: `foi cancelad${artigo} e não pode mais ser alterad${artigo}.`,
    "USADO EM MESCLAGEM": `foi usad${artigo} em uma mesclagem e não pode mais ser alterad${artigo}.`,
  };
  const reason = states[order.situacao ?? ""];
  if (reason) throw new Refusal(409, "DOCUMENTO_FECHADO", `${documentLabel(order)} ${reason}`);
}

// --- Sellers and commissions

export const personOf = (context: Context, id: string | undefined): PersonJson | undefined =>
  id ? context.records(PersonSchema).find(id) : undefined;

/** The seller's record, even if it was deleted: he is still owed commissions. */
export const sellerRecord = (context: Context, id = ""): PersonJson | undefined =>
  personOf(context, id) ?? (id ? context.records(PersonSchema).hidden({ match: { id } })[0]?.data : undefined);

/** The percentage of a seller or technician, now or at that moment. */
function rateOf(context: Context, id = "", moment?: string): number {
  const versions = id && moment ? context.records(PersonSchema).versions(id) : [];
  const then = versions.find(({ at, action }) => at <= moment! && action !== "DELETE")?.data as PersonJson | undefined;
  return Number((then ?? sellerRecord(context, id))?.vendedor?.comissao ?? 0);
}

/** Id of a person other than the document's seller who earns the commission of a line. */
const ownEarner = (line: PedidoProdutoJson | PedidoServicoJson): string =>
  ("comissionadoId" in line && line.comissionadoId) || line.vendedorId || "";

/**
 * While a document is open, the lines of its former seller go over to the new one; a colleague's lines stay his. Once it is
 * closed, each line stays with whoever sold it.
 */
function withSellersLines(order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const [was, { id = "", nome = "" }] = [before?.vendedor?.id ?? "", order.vendedor ?? {}];
  if (before?.situacao !== "PENDENTE" || was === id) return order;
  const produtos = order.produtos?.map((line) =>
    !line.vendedorId || line.vendedorId === was ? { ...line, vendedorId: id, vendedorNome: nome } : line,
  );
  return { ...order, produtos };
}

/** Before documents are joined under one seller: the lines of others stay theirs, and what nobody has sold earns nothing. */
export function withOwnSellers(sources: readonly PedidoJson[], seller = ""): PedidoJson[] {
  return sources.map((order) => {
    const { id: vendedorId = "", nome: vendedorNome } = order.vendedor ?? {};
    if (vendedorId === seller) return order;
    const own = vendedorId
      ? { vendedorId, vendedorNome }
      : { comissaoManual: true, comissaoPercentual: 0, comissaoValor: 0 };
    const kept = <Line extends PedidoProdutoJson | PedidoServicoJson>(lines?: readonly Line[]) =>
      lines?.map((line) => (line.vendedorId || (!vendedorId && ownEarner(line)) ? line : { ...line, ...own }));
    return { ...order, produtos: kept(order.produtos), servicos: kept(order.servicos) };
  });
}

export const earnerOf = (order: PedidoJson, line: PedidoProdutoJson | PedidoServicoJson): string =>
  ownEarner(line) || (order.vendedor?.id ?? "");

/** Recalculates totals and commissions; a closed sale keeps its commissions, whatever the current rates. */
export const settled = (context: Context, order: PedidoJson): PedidoJson =>
  order.situacao === "FECHADO" ? settleOrder(order) : withCommissions(context, order);

/**
 * Whether the company pays commissions on goods, or on services, as the line is one. Who lets the system owe none at all pays by
 * the reports, which count both then. What was earned before the company ended this kind of commission is still earned.
 */
function earnsWith(context: Context, wasSold: boolean): (line: PedidoProdutoJson | PedidoServicoJson) => boolean {
  const { geraComissaoProduto, geraComissaoServico } = salesSettings(context);
  const [goods, services] = [Boolean(geraComissaoProduto), Boolean(geraComissaoServico)];
  return (line) =>
    goods === services || (isService(line) ? services : goods) || (wasSold && Boolean(line.comissaoPercentual));
}

/**
 * Calculates commissions by today's rates; a sale that is open again, such as for a corrected payment, has those with which it was closed. In a
 * closed sale, who has none by now keeps his lines and their percentages.
 */
export function withCommissions(context: Context, order: PedidoJson): PedidoJson {
  const isClosed = order.situacao === "FECHADO";
  const since = isClosed ? undefined : (order.comissaoEm ?? order.primeiroFechamento);
  const rates = new Map<string, number>();
  const rate = (id = ""): number => {
    if (!rates.has(id)) rates.set(id, rateOf(context, id, since));
    return rates.get(id)!;
  };
  const servicos = order.servicos?.map((line) => ({
    ...line,
    comissionadoId: rate(line.tecnicoId) ? line.tecnicoId : isClosed ? line.comissionadoId : "",
  }));
  const earns = earnsWith(context, Boolean(since));
  return settleOrder(
    { ...order, servicos },
    (line) => (earns(line) && rate(earnerOf(order, line))) || (isClosed ? undefined : 0),
  );
}

/** Recalculates the commissions of the sale's own seller, also after closing. Lines with which others earn stay. */
export function withSellersCommissions(context: Context, order: PedidoJson): PedidoJson {
  const rate = rateOf(context, order.vendedor?.id);
  const earns = earnsWith(context, true);
  return settleOrder(order, (line) => (ownEarner(line) ? undefined : earns(line) ? rate : 0));
}

// --- History

/** Adds an event to the history. After a change of customer, addresses in it belong to the former one. */
export function withEvent(
  context: Context,
  order: PedidoJson,
  type: PedidoEventTypeJson,
  description: string,
  details?: object,
): PedidoJson {
  const { user } = context.caller;
  const isToCustomer = type === "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER";
  const said = isToCustomer ? { ...details, cliente: customerKey(order) } : details;
  const event: PedidoEventJson = {
    id: newId(),
    createdAt: new Date().toISOString(),
    type,
    description,
    details: said ? JSON.stringify(said) : "",
    userId: user?.id,
    userName: user?.name,
  };
  return { ...order, events: withoutRepeated([...(order.events ?? []), event]) };
}

/** So often the same user has done the same with a document: every call reads it all. */
const MOST_REPEATED = 100;
function withoutRepeated(all: PedidoEventJson[]): PedidoEventJson[] {
  const { type, userId } = all.at(-1)!;
  const same = all.filter((one) => one.type === type && one.userId === userId);
  if (same.length <= 2 * MOST_REPEATED) return all;
  // The first one tells since when.
  const old = new Set(same.slice(1, -MOST_REPEATED));
  return all.filter((one) => !old.has(one));
}

/** Records a change of a line. `id` is that of the line, so that a retry does not add it again, even after it was removed. */
export function withAlteration(
  context: Context,
  order: PedidoJson,
  id: string,
  tipo: string,
  referencia = "",
  quantidade = 0,
  mudanca = "",
): PedidoJson {
  const { user } = context.caller;
  const alteration: PedidoAlteracaoJson = {
    id,
    createdAt: new Date().toISOString(),
    tipo,
    referencia,
    quantidade,
    mudanca,
    origem: documentType(order.tipo).nome,
    origemNumero: String(order.numero ?? ""),
    userId: user?.id,
    userName: user?.name,
  };
  return { ...order, alteracoes: withoutOldest(order, [...(order.alteracoes ?? []), alteration]) };
}

export const ENTERED = "Inclusão";
export const CHANGED = "Alteração";
/** How the event begins by which a bill has moved to another table. */
export const MOVED = "Transferido de";
/** So many changes are kept beside the entries of what is still there: every call reads them with the document. */
const MOST_CHANGES = 500;
function withoutOldest(
  { produtos = [], servicos = [] }: PedidoJson,
  all: PedidoAlteracaoJson[],
): PedidoAlteracaoJson[] {
  if (all.length <= 2 * MOST_CHANGES) return all;
  const here = new Set([...produtos, ...servicos].map(({ id }) => id));
  const others = all.filter(({ id, tipo }) => tipo !== ENTERED || !here.has(id));
  const old = new Set(others.slice(0, -MOST_CHANGES));
  return all.filter((one) => !old.has(one));
}

export const hasEntered = ({ alteracoes = [] }: PedidoJson, id: string): boolean =>
  alteracoes.some((alteration) => alteration.id === id && alteration.tipo === ENTERED);
/** Since when a line stands in its document. */
export const enteredAt = ({ alteracoes = [], createdAt }: PedidoJson, id?: string): string =>
  alteracoes.find((alteration) => alteration.id === id && alteration.tipo === ENTERED)?.createdAt ?? createdAt!;

/** As ordered now, also with the offers of now: all lines, or this one. */
export function orderedNow(order: PedidoJson, id?: string): PedidoJson {
  const createdAt = new Date().toISOString();
  const isMeant = (one: PedidoAlteracaoJson) => one.tipo === ENTERED && (id === undefined || one.id === id);
  return { ...order, alteracoes: order.alteracoes?.map((one) => (isMeant(one) ? { ...one, createdAt } : one)) };
}

function tellFollowers(context: Context, order: PedidoJson, before: PedidoJson | undefined): void {
  const known = new Map(before?.pagamentos?.map((payment) => [payment.id, payment.situacao]));
  for (const payment of order.pagamentos ?? []) {
    const was = known.get(payment.id);
    const isNews = was !== payment.situacao && (isEffective(payment) || was === "EFETIVADO");
    if (isNews) for (const follow of stepsOf("paid", order)) follow(context, order, payment, was);
  }
  if (order.situacao !== before?.situacao)
    for (const follow of stepsOf("changed", order)) follow(context, order, before);
}

const AT_ONCE = 10 * 60_000;

/** Whether something has just been done, and may be a slip: it is corrected at once. */
export const isJustNow = (moment = ""): boolean => Date.now() - Date.parse(moment) <= AT_ONCE;

/** Whether a closed sale has got another customer, so that benefits of the former one must be revoked. */
export const changedHands = (order: PedidoJson, before: PedidoJson | undefined): before is PedidoJson =>
  before?.situacao === "FECHADO" &&
  order.situacao === "FECHADO" &&
  (before.pessoa?.id ?? "") !== (order.pessoa?.id ?? "");

type Buyer = NonNullable<PedidoJson["pessoa"]>;

/** Who had bought when the sale was closed: a name that it got later proves nothing. */
export function firstBuyer(context: Context, vendaId = ""): string | undefined {
  const order = orders(context).find(vendaId);
  const { dataHoraFechamento = "" } = order ?? {};
  const closed = orders(context)
    .versions(vendaId)
    .find(({ at }) => at <= dataHoraFechamento);
  return ((closed?.data as PedidoJson | undefined) ?? order)?.pessoa?.id;
}

/** The words by which people call each other: not "da", and not "Dona" or "Consumidor final" either. */
const wordsOf = ({ nome }: Buyer) =>
  foldWords(nome)
    .split(/[^\p{L}\d]+/u)
    .filter((word) => word.length > 1 && !/^(d[aeo]s?|dona|seu|sra?|dra?|cliente|consumidor|final|balcao)$/.test(word));

/** Whether it is a name for all whom nobody knows, or none. */
export const isAnybody = (buyer: Buyer): boolean => !buyer.cpfCnpj && !wordsOf(buyer).length;

/** "Rafa" is Rafael, and "Regiane" was heard as Rejane. */
const isSameWord = (one = "", other = ""): boolean =>
  one.startsWith(other) || other.startsWith(one) || soundOf(one) === soundOf(other);

/** Signs of a CPF; a CNPJ has more. */
const PERSONS_NUMBER = 11;

/**
 * Whether both are one: their first names agree, or all words of the shorter name stand in the longer one. Firms change theirs, and who
 * was only typed may be found in the register by his number.
 */
export function isSameBuyer(now: Buyer, was: Buyer): boolean {
  // Who has left nothing but a phone is somebody, too.
  if (isAnybody(was)) return !onlyNumber(was.telefone) || onlyNumber(was.telefone) === onlyNumber(now.telefone);
  if (was.id && was.id !== now.id) return false;
  const number = onlyCpfCnpj(was.cpfCnpj);
  const isSameNumber = number !== "" && number === onlyCpfCnpj(now.cpfCnpj);
  if (isSameNumber && (number.length > PERSONS_NUMBER || (now.id && !was.id))) return true;
  if (number && !isSameNumber && !was.id) return false;
  const [known, names] = [wordsOf(now), wordsOf(was)];
  if (!names.length) return true;
  const [shorter, longer] = known.length < names.length ? [known, names] : [names, known];
  const isWithin = shorter.every((word) => longer.some((other) => isSameWord(word, other)));
  return known.length > 0 && (isSameWord(known[0], names[0]) || isWithin);
}

/** Whether they have one first name and no surname in common, as two Marias: mostly somebody was called by what he does. */
export function isNamesake(now: Buyer, was: Buyer): boolean {
  const number = onlyCpfCnpj(was.cpfCnpj);
  if (!isSameBuyer(now, was) || (number && number === onlyCpfCnpj(now.cpfCnpj))) return false;
  const [surnames, others] = [now, was].map((buyer) => wordsOf(buyer).slice(1)) as [string[], string[]];
  const isCommon = surnames.some((word) => others.some((other) => isSameWord(word, other)));
  return surnames.length > 0 && others.length > 0 && !isCommon;
}

/**
 * Who stood in a document before, or at a moment that counts, and is another one than it names by now; nothing if it has kept its
 * customer. A typed name could become any other word by word.
 */
export function formerBuyer(
  context: Context,
  { pessoa: now = {} }: PedidoJson,
  { id = "", pessoa: before = {} }: PedidoJson,
  moment = "",
  isOther = (found: Buyer, was: Buyer): boolean => !isSameBuyer(found, was),
): Buyer | undefined {
  if (now.id === before.id && now.nome === before.nome && now.cpfCnpj === before.cpfCnpj) return undefined;
  const versions = orders(context).versions(id);
  const then = (versions.find(({ at }) => at <= moment) ?? versions.at(-1))?.data as PedidoJson | undefined;
  // Any number can be typed into the sale.
  const found = now.id ? { ...now, cpfCnpj: personOf(context, now.id)?.cpfCnpj } : now;
  return [then?.pessoa ?? {}, before].find((was) => isOther(found, was));
}

// --- Closing

export const money = (cents: Cents): string => formataDinheiro(fromCents(cents));

export const lessThanPaid = (total: number, paid: number): Refusal =>
  invalid(`O total ficaria em ${money(total)}, menos do que já foi pago (${money(paid)}). Cancele um pagamento antes.`);

/**
 * Refuses overpayment: only cash gives change, and only while it is received. A total reduced later would take money from the till that nobody
 * has paid back.
 */
function checkOverpaid(order: PedidoJson, before: PedidoJson | undefined): void {
  const [paid, total] = [paidCents(order) - paidCharges(order), payableCents(order)];
  // What a note withholds may be more than what is asked for since.
  if (paid <= Math.max(0, total)) return;
  const known = new Set(before?.pagamentos?.filter(isEffective).map(({ id }) => id));
  const payments = (order.pagamentos ?? []).filter(isEffective);
  const isBeingPaid = payments.some(({ id }) => !known.has(id));
  const isAsBefore = before && paid - total <= changeCents(before);
  if (payments.some(isCash) && (isBeingPaid || isAsBefore)) return;
  if (isBeingPaid)
    throw invalid(
      `Os pagamentos somam ${money(paid)}, mais do que o total (${money(total)}). Corrija antes o pagamento.`,
    );
  throw lessThanPaid(total, paid);
}

/** Whether nothing is left to pay, so that an open document closes. */
export function isPaidUp(order: PedidoJson): boolean {
  // Whether an agreement covers the whole amount, so that the customer pays nothing.
  const isFree =
    order.tipo === "TIPO_AUTHORIZATION" && toCents(order.descontoValor) > 0 && toCents(order.valorTotal) === 0;
  // What came back is no longer owed, also if nothing was paid.
  const isSettled = isFree || toCents(order.valorAbatido) > 0 || Boolean(order.pagamentos?.some(isEffective));
  return isCovered(order) && isSettled;
}

/**
 * Whether somebody has yet to agree to the price. Who pays from afar is not refused: his charge may be for a part of a sale that
 * has become cheaper since. His money is booked, and the sale closes with the release.
 */
function awaitsRelease(context: Context, order: PedidoJson): boolean {
  if (context.can(DISCOUNT_RIGHT)) return false;
  return exceeds(unreleased(order, limitsOfOrder(order, salesSettings(context))));
}

/** Closes a document once its payments cover the total, and reopens it when one is cancelled. A corrected payment leaves the sale in its month. */
function withSituation(context: Context, order: PedidoJson): PedidoJson {
  if (documentType(order.tipo).isOffer) return order;
  const isPaid = isPaidUp(order);
  if (order.situacao === "PENDENTE" && isPaid) {
    if (awaitsRelease(context, order)) return order;
    const now = new Date().toISOString();
    const { primeiroFechamento, ...rest } = order;
    const closed: PedidoJson = {
      ...rest,
      situacao: "FECHADO",
      dataHoraFechamento: primeiroFechamento ?? now,
      ...(primeiroFechamento && { fechadoDeNovoEm: now }),
    };
    return withEvent(
      context,
      closed,
      "PEDIDO_EVENT_TYPE_CLOSED",
      `${documentType(order.tipo).nome} fechad${documentType(order.tipo).artigo}`,
    );
  }
  if (order.situacao === "FECHADO" && !isPaid) {
    const { dataHoraFechamento: primeiroFechamento, ...open } = order;
    return withEvent(
      context,
      { ...open, situacao: "PENDENTE", primeiroFechamento },
      "PEDIDO_EVENT_TYPE_REOPENED",
      "Reaberto: os pagamentos não cobrem mais o total",
    );
  }
  return order;
}

// --- Storing

/** Recalculates a surcharge typed as a percentage, such as a restaurant's service fee, when items change; a fixed amount stays. */
function withSurcharge(context: Context, order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const { acrescimoPercentual, acrescimoFixo, acrescimoValor, valorSubtotal } = order;
  const isAsBefore =
    before &&
    toCents(before.acrescimoValor) === toCents(acrescimoValor) &&
    before.acrescimoPercentual === acrescimoPercentual;
  if (!acrescimoPercentual || !isAsBefore || toCents(before.valorSubtotal) === toCents(valorSubtotal)) return order;
  if (acrescimoFixo)
    return { ...order, acrescimoPercentual: asPercent(toCents(acrescimoValor), toCents(valorSubtotal), 3) };
  return settled(context, {
    ...order,
    acrescimoValor: fromCents(percentOf(toCents(valorSubtotal), acrescimoPercentual)),
  });
}

/** Checks the lengths and limits of all sent fields. */
export const demandLimits = <Desc extends DescMessage>(
  desc: Desc,
  next: MessageJsonType<Desc>,
  stored?: MessageJsonType<Desc>,
): void => checkChanges(desc, next as JsonObject, stored as JsonObject | undefined);

type Line = PedidoProdutoJson | PedidoServicoJson;

const hasLines = ({ produtos, servicos }: PedidoJson) => Boolean(produtos?.length || servicos?.length);

/** Removes the discount on the whole together with the last item; otherwise it would apply to items added later. */
const withoutStaleDiscount = (order: PedidoJson, before: PedidoJson | undefined): PedidoJson =>
  before && hasLines(before) && !hasLines(order) && sellersDiscount(order)
    ? { ...order, descontoValor: fromCents(toCents(order.descontoValor) - sellersDiscount(order)) }
    : order;

/** Refuses a discount that exceeds the price of its line. */
function demandWorth(order: PedidoJson, before: PedidoJson | undefined): void {
  const check = (lines: readonly Line[] = [], known: readonly Line[] = [], worth: (line: Line) => unknown) => {
    const stored = new Map(known.map((line) => [line.id, line]));
    for (const line of lines) {
      const was = stored.get(line.id);
      if (
        toCents(line.descontoValor) <= Math.max(0, toCents(worth(line) as number)) ||
        ("comodato" in line && line.comodato)
      )
        continue;
      if (was && was.descontoValor === line.descontoValor && worth(was) === worth(line)) continue;
      const name = "servicoNome" in line ? line.servicoNome : (line as PedidoProdutoJson).nome;
      throw invalid(`O desconto de "${name}" passa do valor do item.`, "descontoValor");
    }
  };
  check(order.produtos, before?.produtos, (line) => (line as PedidoProdutoJson).valorSubtotal);
  check(order.servicos, before?.servicos, (line) => (line as PedidoServicoJson).subtotal);
  // The discount on the whole must not exceed the total either: items added later would be free.
  const [discount, gross] = [toCents(order.descontoValor), Math.max(0, grossCents(order))];
  const [wasDiscount, wasGross] = [toCents(before?.descontoValor), before ? grossCents(before) : 0];
  // Documents that were free already stay so.
  const isLess = gross < wasGross && wasDiscount < wasGross;
  if (hasLines(order) && discount > gross && (discount > wasDiscount || isLess))
    throw invalid(
      `O desconto de ${money(discount)} passa do total, que ${isLess ? "ficaria em" : "é de"} ${money(gross)}. Diminua o desconto antes.`,
      "pedido.descontoValor",
    );
}

/** Corrects the percentage of a surcharge if it does not match the amount, since it is used to recalculate the surcharge. */
function withFittingPercent(order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const { acrescimoPercentual = 0, acrescimoValor = 0, valorSubtotal } = order;
  const subtotal = toCents(valorSubtotal);
  if (!subtotal || !acrescimoPercentual) return order;
  if (before && before.acrescimoPercentual === acrescimoPercentual && before.acrescimoValor === acrescimoValor)
    return order;
  const surcharge = toCents(acrescimoValor);
  // Percentages have up to three decimals, and at least two.
  const isFitting = Math.abs(percentOf(subtotal, acrescimoPercentual) - surcharge) <= 1 + subtotal * 0.00005;
  return isFitting ? order : { ...order, acrescimoPercentual: asPercent(surcharge, subtotal, 3) };
}

/** Stores a document and nothing else, for what concerns neither goods nor money, such as the draft of its note. */
export function putOrder(
  context: Context,
  order: PedidoJson,
  before: PedidoJson | undefined,
  action?: "CREATE" | "UPDATE",
): PedidoJson {
  const { store, orgId, caller } = context;
  const next = { ...order, revisao: (before?.revisao ?? 0) + 1, updatedAt: new Date().toISOString() };
  // Also removes members with default values.
  const data = readMessage(PedidoSchema, next);
  const author = { id: caller.user?.id ?? "", name: caller.user?.name ?? "Sistema" };
  if (action === "UPDATE") keepOthersChanges(context, order.id!, author.id);
  store.put(PedidoSchema.typeName, orgId, { id: order.id!, data }, action && { action, author });
  return data as PedidoJson;
}

/**
 * Lines, payments and stages are stored without a version of their own. What colleagues have changed so gets one before the next
 * version is made, or the history would say that its author had lowered their prices.
 */
function keepOthersChanges({ store, orgId }: Context, id: string, userId: string): void {
  const { typeName } = PedidoSchema;
  const { data } = store.get(typeName, orgId, id)!;
  const { alteracoes = [], events = [], updatedAt = "" } = data as PedidoJson;
  const [last] = store.versions(typeName, orgId, id, 1);
  const since = [...alteracoes, ...events].filter(({ createdAt = "" }) => createdAt > (last?.at ?? ""));
  const people = new Map(since.map((one) => [one.userId ?? "", one.userName || "Sistema"]));
  if (!last || [...people.keys()].every((one) => one === userId)) return;
  const author = { id: people.size > 1 ? "" : [...people.keys()][0]!, name: [...people.values()].join(", ") };
  store.put(typeName, orgId, { id, data }, { action: "UPDATE", author, at: updatedAt });
}

/**
 * Stores a document and runs all following steps. Only changes of the header create a version: a version for each of 500 lines would store 500
 * whole documents.
 */
export function storeOrder(
  context: Context,
  changed: PedidoJson,
  before: PedidoJson | undefined,
  action?: "CREATE" | "UPDATE",
  formerOf?: JoinedLines["formerOf"],
): PedidoJson {
  return context.transaction(() => {
    demandLimits(PedidoSchema, changed, before);
    demandFewLetters(changed, before);
    const named = withStaffNames(context, withRegisteredName(context, changed, before));
    const own = withSellersLines(withOwnLines(named), before);
    const laid = stepsOf("amounts", own).reduce((result, lay) => lay(context, result, before), own);
    let order = withFittingPercent(
      withSurcharge(context, settled(context, withoutStaleDiscount(laid, before)), before),
      before,
    );
    demandWorth(order, before);
    if (order.situacao !== "CANCELADO") checkOverpaid(order, before);
    order = withSituation(context, order);
    // A sale that opens again is owed on its note once more.
    if (before?.situacao === "FECHADO") order = withNoteDay(order);
    order = withNoteChanges(order, before);
    demandLeast(context, order, before);
    for (const check of stepsOf("check", order)) check(context, order, before);
    for (const complete of stepsOf("complete", order)) order = complete(context, order, before);
    const following = before ? stepsOf("goods", order).map((look) => look(context, order, before)) : [];
    order = settleStock(context, order, before, formerOf);
    const validadeDescricao = order.validade ? `Válido até ${formatDatetime(order.validade, "DD/MM/YYYY")}` : "";
    const data = putOrder(context, { ...order, validadeDescricao }, before, action);
    for (const follow of stepsOf("stored", order)) follow(context, data, before);
    for (const follow of following) follow?.();
    tellFollowers(context, data, before);
    // What follows may have changed it once more.
    return orders(context).get(order.id!);
  });
}

/** What the page of a buyer hears who may be paying. What was only put on credit, such as on a boleto, is not paid by that. */
export function newsForBuyer(context: Context, order: PedidoJson) {
  const { situacao = "", tipo, pessoa } = order;
  if (situacao !== "FECHADO") return { pedidoSituacao: situacao, transactionStatus: "" };
  // A closed cart was converted into an order, which may be unpaid.
  const isPaid =
    tipo !== "cart" && !openDebtsOfSale(context, order).some(({ pessoaId = "" }) => pessoaId === (pessoa?.id ?? ""));
  return isPaid
    ? { pedidoSituacao: situacao, transactionStatus: "TRANSACTION_STATUS_AUTHORIZED" }
    : { pedidoSituacao: "", transactionStatus: "" };
}

/** Notifies open pages of the document, and that of its buyer while he pays. */
export function tellPages(context: Context, order: PedidoJson): void {
  const { orgId: org } = context;
  const { id = "", tipo = "", revisao = 0, situacao = "", convertidoDeId = "" } = order;
  publish(channelAddress("orders", { org }), "changed", { id, tipo, revisao, situacao });
  const news = newsForBuyer(context, order);
  // The buyer of a cart still subscribes to its id after it has become an order.
  for (const pedidoId of tipo === "ped" && convertidoDeId ? [id, convertidoDeId] : [id]) {
    publish(channelAddress("checkout", { org, pedidoId }), "changed", news);
  }
}

/**
 * Changes a stored document; if the change returns the same object, nothing is stored. With the right `null` no permission is needed, for
 * automatic changes.
 */
export function changeOrder(
  context: Context,
  id: string,
  change: (order: PedidoJson) => PedidoJson,
  {
    right = "altera",
    action,
    formerOf,
  }: { right?: DocumentRight | null; action?: "UPDATE"; formerOf?: JoinedLines["formerOf"] } = {},
): PedidoJson {
  const order = context.transaction(() => {
    const before = right ? readOrder(context, id, right) : orders(context).get(id);
    const after = change(before);
    return after === before ? before : storeOrder(context, after, before, action, formerOf);
  });
  context.afterwards(() => tellPages(context, order));
  return order;
}

/** Completes a customer who is given only by his id with the data of the register. */
function knownCustomer(context: Context, pessoa: PedidoJson["pessoa"]): PedidoJson["pessoa"] {
  const { id, cpfCnpj, endEndereco, endCidade } = pessoa ?? {};
  const person = cpfCnpj || endEndereco || endCidade ? undefined : personOf(context, id);
  const given = Object.entries(pessoa ?? {}).filter(([, value]) => value);
  return person ? { ...partyOf(person), ...Object.fromEntries(given) } : pessoa;
}

/**
 * Whom the staff chooses from the register is called as there: a debt under an invented name would be nobody's. Another number
 * for the note stays as it was typed. Buyers of the store see nothing of it.
 */
function withRegisteredName(context: Context, order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const { id, nome, cpfCnpj } = order.pessoa ?? {};
  const was = before?.pessoa ?? {};
  const isSame = id === was.id && nome === was.nome && cpfCnpj === was.cpfCnpj;
  // What another program has closed keeps the name of that time.
  const isKept = order.importado ? order.situacao !== "PENDENTE" && (!before || isSame) : isSame;
  if (!id || !context.caller.user || isKept) return order;
  const person = personOf(context, id);
  if (!person) return order;
  return { ...order, pessoa: { ...order.pessoa, nome: person.name, cpfCnpj: cpfCnpj || person.cpfCnpj } };
}

/** So are sellers and technicians: customers and colleagues read who has done it. */
function withStaffNames(context: Context, order: PedidoJson): PedidoJson {
  if (!context.caller.user || order.importado) return order;
  const names = new Map<string, string | undefined>();
  const nameOf = (id = "", sent = ""): string => {
    if (!names.has(id)) names.set(id, personOf(context, id)?.name);
    return names.get(id) ?? (id ? sent : "");
  };
  const { vendedor, os, produtos, servicos } = order;
  return {
    ...order,
    ...(vendedor && { vendedor: { ...vendedor, nome: nameOf(vendedor.id, vendedor.nome) } }),
    ...(os && {
      os: { ...os, responsavelTecnicoNome: nameOf(os.responsavelTecnicoId, os.responsavelTecnicoNome) },
    }),
    produtos: produtos?.map((line) => ({ ...line, vendedorNome: nameOf(line.vendedorId, line.vendedorNome) })),
    servicos: servicos?.map((line) => ({
      ...line,
      vendedorNome: nameOf(line.vendedorId, line.vendedorNome),
      // Daily reports also name workers who aren't registered.
      tecnicoNome: line.tecnicoId ? nameOf(line.tecnicoId, line.tecnicoNome) : line.tecnicoNome,
    })),
  };
}

/** So many letters has a line, or another row; and so many more a document as a whole. Whoever looks at it reads all of them. */
const [ROWS_LETTERS, MOST_LETTERS] = [1000, 100_000];

function lettersIn(value: unknown): number {
  if (typeof value === "string") return value.length;
  if (!value || typeof value !== "object") return 0;
  return Object.values(value).reduce<number>((sum, one) => {
    const isRow = Array.isArray(value) && typeof one === "object";
    return sum + (isRow ? Math.max(0, lettersIn(one) - ROWS_LETTERS) : lettersIn(one));
  }, 0);
}

function demandFewLetters(order: PedidoJson, before: PedidoJson | undefined): void {
  const letters = lettersIn(order);
  if (letters > MOST_LETTERS && !(before && letters <= lettersIn(before)))
    throw invalid("Os textos deste documento são longos demais. Resuma as observações, ou anexe um arquivo.", "pedido");
}

/** Uses the delivery address if the buyer gave no other, with the city code that notes need. */
function customerOf(context: Context, { pessoa, delivery }: PedidoJson): PedidoJson["pessoa"] {
  const known = knownCustomer(context, pessoa) ?? {};
  const { address: endEndereco, ...target } = delivery?.address ?? {};
  const isHome = endEndereco && !known.endEndereco && !known.endCidade && !personOf(context, known.id)?.address?.length;
  const customer = isHome
    ? {
        ...known,
        endCep: target.zipCode,
        endEndereco,
        endNumero: target.number,
        endComplemento: target.complement,
        endBairro: target.neighborhood,
        endCidade: target.city,
        endUf: target.state,
      }
    : known;
  const endCidadeCodigo =
    customer.endCidadeCodigo || cityCalled(context, customer.endCidade, customer.endUf)?.codigoIbge;
  return { ...customer, ...(endCidadeCodigo && { endCidadeCodigo }) };
}

/** Creates a document in its initial state. */
export function createOrder(context: Context, order: PedidoJson, formerOf?: JoinedLines["formerOf"]): PedidoJson {
  const { user } = context.caller;
  const now = new Date().toISOString();
  return context.transaction(() => {
    const { tipo = "ped" } = order;
    const id = order.id || newId();
    const numero = orders(context).nextNumber("numero", { tipo });
    const org = context.orgs.find(context.orgId);
    const fresh: PedidoJson = {
      ...order,
      id,
      tipo,
      numero,
      situacao: "PENDENTE",
      ...(order.pessoa && { pessoa: customerOf(context, order) }),
      userId: user?.id,
      userName: user?.name,
      orgId: context.orgId,
      orgNome: companyName(org),
      createdAt: order.createdAt ?? now,
      dataHoraRegistro: now,
      produtos: order.produtos?.map((line) => ({ ...line, pedidoId: id })),
      servicos: order.servicos?.map((line) => ({ ...line, pedidoId: id })),
    };
    const created = withEvent(
      context,
      fresh,
      "PEDIDO_EVENT_TYPE_CREATED",
      `${documentLabel(fresh)} criad${documentType(tipo).artigo}`,
    );
    return storeOrder(context, created, undefined, "CREATE", formerOf);
  });
}

export function findLine<Line extends { id?: string }>(
  lines: readonly Line[] | undefined,
  id: string,
  what: string,
): Line {
  const line = lines?.find((candidate) => candidate.id === id);
  if (!line) throw notFound(`${what} não está mais neste documento. Outra pessoa pode ter tirado.`);
  return line;
}
