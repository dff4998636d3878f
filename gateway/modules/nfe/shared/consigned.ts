/** Goods on consignment: they lie with a customer until he sells them, and are billed then. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import { round } from "../../../../src/core/money/money.ts";
import {
  isBilledAhead,
  isBilledBefore,
  isChargedApart,
  isLent,
  isUncharged,
} from "../../../../src/modules/nfe/shared/codes.ts";
import { stockQuantity } from "../../../../src/modules/nfe/shared/unitCost.ts";
import { isLent as isLentLine } from "../../../../src/modules/orders/shared/lent.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { soldWithoutNote, wasWithCustomer } from "./consignedSales.ts";
import { orders } from "../../orders/shared/orders.ts";
import { returnedOf, returnNotesOf } from "../../stock/shared/whereabouts.ts";
import { hasSales, ordersOf } from "./noteSales.ts";
import { leftOf, leftToOwner } from "./returns.ts";

const OUT = ["5917", "6917"];
const BACK_OR_BILLED = ["1918", "2918", "5918", "6918", "5113", "5114", "6113", "6114"];

/** How many pieces of each product a customer has on consignment, by these notes. What the named sales bill of it is still his. */
function heldBy(
  context: Context,
  personId: string,
  orderIds: readonly string[],
  isMeant: (note: NfeJson) => boolean = () => true,
): Map<string, number> {
  const listed = (codes: readonly string[]) =>
    context.records(NfeSchema).list({
      match: { tipo: ["nfe", "nfeentrada"], situacao: ["AUTORIZADA", "ACEITA"], "pessoa.id": personId },
      conditions: [{ fieldName: "produtos[*].cfop", operator: "IN", value: codes.join(",") }],
    });
  const held = new Map<string, number>();
  const add = (notes: readonly NfeJson[], codes: readonly string[], sign: 1 | -1) => {
    for (const item of notes.flatMap(({ produtos = [] }) => produtos).filter(({ cfop }) => codes.includes(cfop!)))
      held.set(productIdOf(item), (held.get(productIdOf(item)) ?? 0) + sign * stockQuantity(item));
  };
  const out = listed(OUT).filter((note) => note.tipo === "nfe" && isMeant(note));
  add(out, OUT, 1);
  if (!out.length) return held;
  add(listed(BACK_OR_BILLED), BACK_OR_BILLED, -1);
  for (const [id, quantity] of soldWithoutNote(context, personId, orderIds))
    held.set(id, (held.get(id) ?? 0) - quantity);
  return held;
}

/**
 * The sale with the lines whose goods its customer had on consignment, where no note bills them as that, such as at the till: they have left with
 * another note, and leave stock no second time. What a line has settled stays until it, or its customer, is another one.
 */
export function withConsigned(context: Context, order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const { pessoa, produtos = [], importado } = order;
  if (importado || order.nfeSituacao === "AUTORIZADA") return order;
  const isSame = pessoa?.id === before?.pessoa?.id && before?.nfeSituacao !== "AUTORIZADA";
  const known = new Map(isSame ? before?.produtos?.map((line) => [line.id, line]) : []);
  const isKnown = (line: PedidoProdutoJson) => {
    const stored = known.get(line.id);
    return stored && productIdOf(stored) === productIdOf(line) && Number(stored.quantidade) === Number(line.quantidade);
  };
  if (produtos.every((line) => isLentLine(line) || isKnown(line))) return order;
  // What was lent with a sale is settled in that sale: another one takes other goods.
  const isApart = (note: NfeJson) => !hasSales(note);
  const held = pessoa?.id ? heldBy(context, pessoa.id, [order.id!], isApart) : new Map<string, number>();
  if (!held.size && !produtos.some(wasWithCustomer)) return order;
  const take = (line: PedidoProdutoJson): boolean => {
    const left = (held.get(productIdOf(line)) ?? 0) - Number(line.quantidade ?? 0);
    if (left >= 0) held.set(productIdOf(line), left);
    return left >= 0;
  };
  for (const line of produtos) if (isKnown(line) && wasWithCustomer(line)) take(line);
  return {
    ...order,
    produtos: produtos.map((line) =>
      isLentLine(line) || isKnown(line)
        ? line
        : { ...line, skipStockDecrease: held.has(productIdOf(line)) && take(line) },
    ),
  };
}

/** How much of a product was billed ahead with these sales of a customer, and has not been delivered since, or came back with its load. */
function awaited(context: Context, sales: readonly PedidoJson[], productId: string): number {
  const isIt = (item: NfeProdutoJson | PedidoProdutoJson) => productIdOf(item) === productId;
  const notes = context.records(NfeSchema);
  const billed = sales.flatMap((sale) => {
    const bill = notes.find(sale.nfeId ?? "");
    return bill?.produtos?.some((item) => isBilledAhead(item) && isIt(item)) ? { sale, bill } : [];
  });
  if (!billed.length) return 0;
  const keys = new Set(billed.map(({ bill }) => bill.chave));
  const [since] = billed.map(({ bill }) => bill.dataHoraEmissao!).toSorted();
  const delivered = notes
    .list({
      match: { tipo: "nfe", situacao: "AUTORIZADA", "pessoa.cpfCnpj": billed[0]!.sale.pessoa?.cpfCnpj },
      conditions: [
        { fieldName: "produtos[*].cfop", operator: "IN", value: "5116,5117,6116,6117" },
        { fieldName: "dataHoraEmissao", operator: "GTE", value: since },
      ],
    })
    .filter(({ referencias = [] }) => !referencias.length || referencias.some(({ chave }) => keys.has(chave)))
    .flatMap((note) => {
      const back = returnNotesOf(context, [note]).filter(({ situacao }) => situacao === "AUTORIZADA");
      const kept = leftOf(context, note, back);
      return (note.produtos ?? [])
        .filter((item) => isBilledBefore({ produtos: [item] }) && isIt(item))
        .map((item) => stockQuantity({ ...item, quantidade: kept.get(item.id!) }));
    });
  const sold = billed.flatMap(({ sale }) => {
    const returned = returnedOf(context, sale);
    return (sale.produtos ?? []).filter(isIt).map(({ id = "", quantidade }) => Number(quantidade) - returned(id));
  });
  const left = [...sold, ...delivered.map((quantity) => -quantity)].reduce((all, one) => all + one, 0);
  return Math.max(0, round(left, 6));
}

/** How much of a sold product was billed ahead and has not been delivered since: what is given back of it never left. */
export const awaitingDelivery = (context: Context, order: PedidoJson, line: PedidoProdutoJson): number =>
  awaited(context, [order], productIdOf(line));

/**
 * Why goods that were billed ahead cannot leave: their customer would get more than he still has to get. All of his sales count, since one load may
 * serve several, and many name no bill or another one.
 */
export function deliveryFaults(context: Context, { tipo, referencias = [], produtos = [] }: NfeJson): string[] {
  const going = produtos.filter((item) => isBilledBefore({ produtos: [item] }));
  const chave = referencias.flatMap((one) => one.chave || []);
  if (tipo !== "nfe" || !going.length || !chave.length) return [];
  const notes = context.records(NfeSchema);
  const [bill] = notes.list({ match: { tipo, situacao: "AUTORIZADA", chave } }).filter(hasSales);
  if (!bill) return [];
  const bills = notes.list({
    match: { tipo, situacao: "AUTORIZADA", "pessoa.cpfCnpj": bill.pessoa?.cpfCnpj },
    conditions: [{ fieldName: "produtos[*].cfop", operator: "IN", value: "5922,6922" }],
  });
  const sales = [...new Set(bills.flatMap(ordersOf))].flatMap((id) => orders(context).find(id) ?? []);
  return [...Map.groupBy(going, productIdOf)].flatMap(([productId, items]) => {
    const isSold = sales.some((sale) => sale.produtos?.some((one) => productIdOf(one) === productId));
    const left = isSold ? awaited(context, sales, productId) : Infinity;
    const quantity = items.reduce((all, item) => round(all + stockQuantity(item), 6), 0);
    const name = items[0]!.produtoNome || items[0]!.produtoNomeNfe;
    return quantity > left
      ? `${name}: faltam entregar ${quantityText(left)} a este cliente, e a remessa leva ${quantityText(quantity)}.`
      : [];
  });
}

/** The CFOP of a sale that bills what had left on consignment before. */
function billingCode(cfop: string): string {
  const isOwnProduct = /(10[1357]|40[12])$/.test(cfop);
  return `${cfop[0] ?? 5}11${isOwnProduct ? 3 : 4}`;
}

/** What a supplier has here on consignment, by product. */
function lentBy(context: Context, { pessoa = {} }: NfeJson): Map<string, number> {
  const lent = pessoa.cpfCnpj
    ? context.records(NfeSchema).list({
        match: { tipo: "nfeentrada", situacao: "ACEITA", "pessoa.cpfCnpj": pessoa.cpfCnpj },
        conditions: [{ fieldName: "produtos[*].cfop", operator: "IN", value: "1917,2917" }],
      })
    : [];
  const held = new Map<string, number>();
  for (const note of lent) {
    const left = leftToOwner(context, note);
    for (const item of note.produtos?.filter(isLent) ?? []) {
      const quantidade = left.get(item.id!)!;
      held.set(productIdOf(item), (held.get(productIdOf(item)) ?? 0) + stockQuantity({ ...item, quantidade }));
    }
  }
  return held;
}

/**
 * The items of a supplier's note, where it bills what he has here on consignment: many write a plain sale for what was sold of it, and the goods
 * would enter stock a second time. `said`: the user's answers to the questions so far, of which the first is for this one.
 */
export function billingConsigned(
  context: Context,
  note: NfeJson,
  said = "",
): { produtos: NfeProdutoJson[]; said: string } {
  const { produtos = [], finalidadeEmissao = "nor" } = note;
  const held = finalidadeEmissao === "nor" ? lentBy(context, note) : new Map<string, number>();
  const billed = produtos.filter((item) => {
    const left = round((held.get(productIdOf(item)) ?? 0) - stockQuantity(item), 6);
    if (!held.has(productIdOf(item)) || left < 0 || isUncharged(item) || isChargedApart(item)) return false;
    held.set(productIdOf(item), left);
    return true;
  });
  if (!billed.length) return { produtos, said };
  const [answer, ...others] = said.split(" ").filter(Boolean);
  if (!answer) {
    const goods = billed.map((item) => `${item.produtoNome || item.produtoNomeNfe}: ${quantityText(item.quantidade)}`);
    throw new Refusal(
      409,
      "MESMA_ENTREGA",
      `Estas mercadorias já entraram em consignação, e a nota cobra o que foi vendido delas (${goods.join("; ")})?`,
    );
  }
  return {
    produtos:
      answer === "SIM"
        ? produtos.map((item) => (billed.includes(item) ? { ...item, cfop: billingCode(item.cfop ?? "") } : item))
        : produtos,
    said: others.join(" "),
  };
}

/**
 * The CFOP with which a sale bills what its customer has on consignment; nothing for all other goods. These have left with another
 * note, and would leave stock a second time.
 */
export function billedConsignment(context: Context, note: NfeJson): (item: NfeProdutoJson, cfop: string) => string {
  const { tipo, finalidadeEmissao = "nor", reimpressao, pessoa } = note;
  const isSale = tipo === "nfe" && finalidadeEmissao === "nor" && !reimpressao && hasSales(note);
  const held = isSale && pessoa?.id ? heldBy(context, pessoa.id, ordersOf(note)) : new Map<string, number>();
  return (item, cfop) => {
    const left = (held.get(productIdOf(item)) ?? 0) - stockQuantity(item);
    if (!held.size || left < 0) return "";
    held.set(productIdOf(item), left);
    return billingCode(cfop);
  };
}
