/**
 * Finds the note that covers the goods of a sale, of which there is at most one. A note covers them from when it gets its number and is sent;
 * drafts do not count. A full note takes over from the consumer note that it replaces.
 */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { quantityText } from "../../../../src/core/format/numbers.ts";
import { keysNamed } from "../../../../src/modules/nfe/shared/accessKey.ts";
import { noteKind } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { stockQuantity } from "../../../../src/modules/nfe/shared/unitCost.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { round } from "../../../../src/core/money/money.ts";
import { lineNamed, withLineKeys } from "../../../../src/modules/orders/shared/lineKeys.ts";
import { productIdOf } from "../../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../../core/context.ts";
import { orders } from "../../orders/shared/orders.ts";
import { replacementsOf, returnedOf } from "../../stock/shared/whereabouts.ts";
import { labelOf, notes } from "./notes.ts";
import { ordersOf } from "./noteSales.ts";
import { leftOf } from "./returns.ts";

const over = new Set(["CANCELADA", "INUTILIZADA", "DENEGADA"]);

/** Whether a note covers goods. A consumer note printed offline does even if it is rejected later, since the customer has it. */
const bears = ({ tipo, situacao = "", formaEmissao }: NfeJson): boolean =>
  situacao === "PENDENTE" ||
  situacao === "AUTORIZADA" ||
  (noteKind(tipo).isConsumerNote && formaEmissao === "9" && !over.has(situacao));

/** The note that covers the sale's goods, if there is one. */
export function bearerOf(context: Context, { nfeId, nfceId }: PedidoJson): NfeJson | undefined {
  const own = [nfeId, nfceId].flatMap((id) => (id ? (notes(context).find(id) ?? []) : []));
  const bearer = own.find((note) => bears(note));
  return bearer && (replacementsOf(context, [bearer]).find((note) => bears(note)) ?? bearer);
}

/** Why the sale cannot get another note, and what to do instead. */
export function whyBorne(order: PedidoJson, bearer: NfeJson): string {
  const start = `${documentLabel(order)} já tem a ${labelOf(bearer)}`;
  if (bearer.situacao === "PENDENTE" && bearer.formaEmissao !== "9")
    return `${start}, que espera a resposta da SEFAZ. Não emita outra nota para esta venda.`;
  if (noteKind(bearer.tipo).isConsumerNote)
    return `${start}. Se o cliente precisa de NF-e, abra a NFC-e e use "NF-e de reimpressão".`;
  return `${start}, que vale para as mesmas mercadorias. Para emitir outra, cancele-a antes.`;
}

/** Quantity of a product in a line: its own, or that of a part of its composition. */
function soldOf(line: PedidoProdutoJson | undefined, product: string): number {
  if (!line) return 0;
  if (productIdOf(line) === product) return Number(line.quantidade ?? 0);
  const parts = (line.composicao ?? []).filter((part) => (part.produtoId || part.itemId) === product);
  return parts.reduce((sum, part) => sum + Number(part.quantidade ?? 0), 0) * Number(line.quantidade ?? 0);
}

/** Items of the note for a line of the sale. Older notes do not name lines: there it is the product that counts. */
export function itemsFor({ produtos = [] }: NfeJson, order: PedidoJson, line: PedidoProdutoJson): NfeProdutoJson[] {
  const named = produtos.filter(({ vendaItemId }) => vendaItemId && lineNamed(order, vendaItemId) === line.id);
  return named.length ? named : produtos.filter((item) => !item.vendaItemId && productIdOf(item) === productIdOf(line));
}

/** How many pieces of a sold line the note has. Where it lists the parts of a kit, the part with the most counts. */
export function piecesOn(note: NfeJson, order: PedidoJson, line: PedidoProdutoJson): number {
  const sold = Number(line.quantidade ?? 0);
  const items = itemsFor(note, order, line);
  if (items.some(({ vendaItemId }) => !vendaItemId)) return sold;
  const parts = [...Map.groupBy(items, productIdOf)].map(([product, same]) => {
    const whole = soldOf(line, product);
    return whole ? (same.reduce((sum, item) => sum + stockQuantity(item), 0) * sold) / whole : sold;
  });
  return round(Math.max(0, ...parts), 4);
}

/** Differences by which the note has more goods than its sales. Prices and taxes may differ. */
function beyondSale(note: NfeJson, sales: readonly PedidoJson[]): string[] {
  const lines = new Map(withLineKeys(sales).flatMap(({ produtos = [] }) => produtos.map((line) => [line.id, line])));
  const items = (note.produtos ?? []).filter(({ vendaItemId }) => vendaItemId);
  const groups = Map.groupBy(items, (item) => `${item.vendaItemId} ${productIdOf(item)}`);
  return [...groups.values()].flatMap((same) => {
    const [item] = same as [NfeProdutoJson];
    const sold = soldOf(lines.get(item.vendaItemId), productIdOf(item));
    const noted = same.reduce((sum, one) => sum + stockQuantity(one), 0);
    if (noted <= sold + 0.0005) return [];
    const name = item.produtoNomeNfe || item.produtoNome;
    return sold
      ? `De "${name}" a nota tem ${quantityText(noted)}, e foram vendidos ${quantityText(sold)}. Altere a venda: a nota acompanha.`
      : `"${name}" não faz parte da venda. Inclua o produto na venda, ou retire-o da nota.`;
  });
}

/** Why a consumer note cannot be replaced by a full one: all its goods were returned. */
export function goodsBack(context: Context, source: NfeJson): string {
  const byNotes = [...leftOf(context, source).values()].every((quantity) => quantity <= 0);
  const sales = ordersOf(source).flatMap((id) => orders(context).find(id) ?? []);
  const bySales =
    sales.length > 0 &&
    sales.every((order) => {
      const returned = returnedOf(context, order);
      return (
        Boolean(order.produtos?.length) &&
        order.produtos!.every(({ id = "", quantidade }) => returned(id) >= Number(quantidade ?? 0))
      );
    });
  return byNotes || bySales ? `Tudo o que a ${labelOf(source)} vendeu já foi devolvido.` : "";
}

/** Why a note cannot be sent: its goods differ from the sale, or are covered by another note. */
export function bearingFaults(context: Context, note: NfeJson): string[] {
  if (note.reimpressao) {
    const keys = keysNamed(note);
    const sources = keys.length ? notes(context).list({ match: { chave: keys, tipo: "nfce" } }) : [];
    return sources.flatMap((source) => {
      if (source.situacao !== "AUTORIZADA") return [`A ${labelOf(source)} está ${source.situacao}.`];
      const back = goodsBack(context, source);
      if (back) return [back];
      const other = replacementsOf(context, [source]).find((one) => one.id !== note.id && bears(one));
      return other ? [`A ${labelOf(source)} já tem a ${labelOf(other)} no lugar dela. Cancele-a antes.`] : [];
    });
  }
  const sales = note.estoquePeloPedido ? ordersOf(note).flatMap((id) => orders(context).find(id) ?? []) : [];
  const borne = sales.flatMap((order) => {
    const bearer = bearerOf(context, order);
    return bearer && bearer.id !== note.id ? [whyBorne(order, bearer)] : [];
  });
  return borne.length ? borne : beyondSale(note, sales);
}
