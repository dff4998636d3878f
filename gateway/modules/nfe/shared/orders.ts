/** Keeps the states of notes in their orders. */
import { xmlAddress } from "../links.ts";
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import { NfseSchema, type NfseJson } from "#schema/nfse/nfse_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { addCents, fromCents, lineTotal, type Cents } from "../../../../src/core/money/money.ts";
import { DEBT } from "../../../../src/modules/nfe/shared/debtNews.ts";
import { isBilledAhead, wasConsigned } from "../../../../src/modules/nfe/shared/codes.ts";
import { noteKind } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { lineNamed } from "../../../../src/modules/orders/shared/lineKeys.ts";
import { chargedOf } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { orders, putOrder, tellPages, withEvent } from "../../orders/shared/orders.ts";
import { changedOn, isPastMonth, validNotesOn, withNoteDay } from "../../orders/shared/notedSales.ts";
import { settleNoteDebts } from "./noteDebts.ts";
import { ordersOf, storeTold } from "./noteSales.ts";
import { keepNote, noteEvent } from "./notes.ts";

/** A cancelled note keeps its key in the order, by which it can be found. */
const hasKey = ({ situacao }: NfeJson) => situacao === "AUTORIZADA" || situacao === "CANCELADA";

function membersOf(note: NfeJson): PedidoJson {
  const chave = hasKey(note) ? note.chave : "";
  const { id, situacao, numero, serie, urlDanfe, formaEmissao } = note;
  return noteKind(note.tipo).isConsumerNote
    ? {
        nfceId: id,
        nfceSituacao: situacao,
        nfceNumero: numero,
        nfceSerie: serie,
        nfceChave: chave,
        nfceUrlDanfe: urlDanfe,
        nfceUrlXml: chave && xmlAddress(urlDanfe),
        nfceFormaEmissao: formaEmissao,
      }
    : {
        nfeId: id,
        nfeSituacao: situacao,
        nfeNumero: numero,
        nfeSerie: serie,
        nfeChave: chave,
        nfeUrlDanfe: urlDanfe,
        nfeFormaEmissao: formaEmissao,
      };
}

const ends: Record<string, string> = { CANCELADO: "foi cancelado", "USADO EM MESCLAGEM": "foi usado em uma mesclagem" };

/** Sales of an unsent note that were cancelled or merged, so that it cannot be sent. */
export const cancelledSales = (context: Context, note: { origens?: string[] }): string[] =>
  ordersOf(note).flatMap((id) => {
    const order = orders(context).find(id);
    const end = ends[order?.situacao ?? ""];
    return order && end ? [`${documentLabel(order)} ${end}.`] : [];
  });

/** The parts in which a service is noted may miss its price by so much. */
export const ROUNDING: Cents = 5;

/** What notes have left of the services that they name. A discount that was typed in a note is none of the customer's work to come. */
function servicesLeft(order: PedidoJson, notes: readonly NfseJson[]): Cents {
  if (notes.some(({ notaSubstituta }) => notaSubstituta?.eSubstituidora)) return 0;
  const noted = Map.groupBy(
    notes.flatMap(({ servicos = [] }) => servicos),
    ({ vendaItemId = "" }) => lineNamed(order, vendaItemId),
  );
  const charged = chargedOf(order).slice(order.produtos?.length ?? 0);
  const left = (order.servicos ?? []).map(({ id = "" }, index) => {
    const lines = noted.get(id);
    const prices = addCents((lines ?? []).map((line) => lineTotal(line.valorUnitario, line.quantidade)));
    return lines ? charged[index]! - prices : 0;
  });
  return addCents(left.filter((cents) => cents > ROUNDING));
}

/**
 * The sale with the lines that its valid notes name. One that names no lines stands for all of them, and so does that of a contract's cycle,
 * whose services may change afterwards.
 */
export function withNotedLines(context: Context, order: PedidoJson, note?: NfeJson | NfseJson): PedidoJson {
  const notes = validNotesOn(order).map(({ id, kind }) => ({
    kind,
    own: id === note?.id ? note : context.records(kind === "nfse" ? NfseSchema : NfeSchema).find(id),
  }));
  const keys = notes.flatMap(({ own }) => {
    const { servicos = [], produtos = [] } = (own ?? {}) as NfseJson & NfeJson;
    return own ? [...servicos, ...produtos].map(({ vendaItemId = "" }) => vendaItemId) : "";
  });
  const named = new Set(keys.map((key) => lineNamed(order, key)));
  const lines = [...(order.produtos ?? []), ...(order.servicos ?? [])].map(({ id = "" }) => id);
  const isWhole = order.contract || keys.includes("");
  const ofServices = notes.flatMap(({ kind, own }) => (kind === "nfse" && own ? (own as NfseJson) : []));
  return {
    ...order,
    linhasComNota: isWhole ? [] : lines.filter((id) => named.has(id)),
    servicosSemNota: isWhole ? 0 : fromCents(servicesLeft(order, ofServices)),
  };
}

/**
 * Updates the state of a fiscal document in its sales: `change` makes the change, `news` is the text for their history. Answers what the document
 * changes in what the customer owes.
 */
export function storeInOrders(
  context: Context,
  note: NfeJson | NfseJson,
  ids: readonly string[],
  change: (order: PedidoJson) => PedidoJson,
  news: (order: PedidoJson) => string | undefined,
): string {
  const told = ids.flatMap((id) => {
    const before = orders(context).find(id);
    if (!before) return [];
    const next = change(before);
    // A note that isn't valid yet moves neither goods nor debts, and may be one of hundreds of sales.
    if (!validNotesOn(before).length && !validNotesOn(next).length) {
      const told = putOrder(context, next, before);
      context.afterwards(() => tellPages(context, told));
      return [];
    }
    const text = news(before);
    const day = "dataCompetencia" in note ? note.dataCompetencia : note.dataHoraEmissao;
    const noted = withNotedLines(context, next, note);
    // What a note of an earlier month changes has to be known before the sale has its day.
    const changed = isPastMonth(day) ? noted : withNoteDay(noted, day);
    storeTold(context, text ? withEvent(context, changed, "PEDIDO_EVENT_TYPE_FISCAL_NOTE", text) : changed, before);
    const debts = settleNoteDebts(context, id, note);
    const settledOrder = orders(context).get(id);
    const stored = withNoteDay(changedOn(settledOrder, before, day), day);
    if (stored !== settledOrder) orders(context).update(id, stored, { version: false });
    context.afterwards(() => tellPages(context, stored));
    return debts ? (ids.length > 1 ? `${documentLabel(stored)}: ${debts}` : debts) : [];
  });
  return told.join(" ");
}

type Follower = (context: Context, note: NfeJson) => void;
const followers: Follower[] = [];
/** Registers a function that is called when a note changes; a note without a state was deleted. */
export const followNotes = (follower: Follower): void => void followers.push(follower);
export const tellFollowers: Follower = (context, note) => followers.forEach((follow) => follow(context, note));

const hasNumber = new Set(["PENDENTE", "AUTORIZADA"]);

const movesApart = (item: NfeProdutoJson): boolean => wasConsigned(item) || isBilledAhead(item);

/** Goods that the customer had on consignment, or gets later, leave with another note: the sale that bills them takes none out of stock. */
function withGoodsElsewhere(order: PedidoJson, { situacao, produtos: items = [] }: NfeJson): PedidoJson {
  if (!items.some(movesApart)) return order;
  const byLine = Map.groupBy(items, ({ vendaItemId }) => lineNamed(order, vendaItemId));
  const produtos = order.produtos?.map((line) =>
    byLine.get(line.id!)?.every(movesApart) ? { ...line, skipStockDecrease: situacao === "AUTORIZADA" } : line,
  );
  return { ...order, produtos };
}

/** Updates the note's state in its orders, and what the customer owes for them. Answers the note, whose history tells it. */
export function tellOrders(context: Context, note: NfeJson): NfeJson {
  if (note.id) tellFollowers(context, note);
  const members = membersOf(note);
  const { isConsumerNote, nome } = noteKind(note.tipo);
  const kind = isConsumerNote ? "nfce" : "nfe";
  const { id, situacao, numero, serie, urlDanfe, semVenda } = note;
  const own = { id, situacao, numero, serie, chave: hasKey(note) ? note.chave : "", urlDanfe, semVenda };
  // A draft is not shown if the order has an authorised note.
  const isBeside = (order: PedidoJson) =>
    hasNumber.has(order[`${kind}Situacao`] ?? "") && order[`${kind}Id`] !== id && !hasNumber.has(situacao ?? "");
  const told = ordersOf(note).filter((orderId) => {
    const order = orders(context).find(orderId);
    return order && !isBeside(order);
  });
  const debts = storeInOrders(
    context,
    note,
    told,
    (order) => ({ ...withGoodsElsewhere(order, note), ...members, dfe: { ...order.dfe, [kind]: own } }),
    (order) =>
      situacao === "AUTORIZADA" && order[`${kind}Situacao`] !== situacao ? `${nome} ${numero} autorizada` : undefined,
  );
  return debts
    ? keepNote(context, { ...note, eventos: [...(note.eventos ?? []), noteEvent(context, DEBT, debts)] })
    : note;
}
