/** Notes that somebody types for goods of a sale: they become the sale's, so that nothing leaves or is noted twice. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { addDays } from "../../../src/core/money/dueDates.ts";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { stockQuantity } from "../../../src/modules/nfe/shared/unitCost.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { sellsGoods } from "../../../src/modules/tax/shared/cfops.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { orders } from "../orders/shared/orders.ts";
import { movedBy } from "../stock/shared/sameGoods.ts";
import { bearerOf, whyBorne } from "./shared/bearing.ts";
import { hasSales, orderOrigin, ordersOf } from "./shared/noteSales.ts";
import { isIncoming, keepNote, labelOf, notes } from "./shared/notes.ts";
import { tellOrders } from "./shared/orders.ts";
import { demandNoReturn } from "./shared/returns.ts";
import { returnStock } from "./shared/stock.ts";

const ended = new Set(["CANCELADA", "INUTILIZADA", "DENEGADA"]);

/** Links the note's items to the lines of a sale; refuses if goods or customer differ. */
function linked(order: PedidoJson, note: NfeJson): NfeProdutoJson[] {
  const label = documentLabel(order);
  const [own, theirs] = [order.pessoa?.cpfCnpj, note.pessoa?.cpfCnpj].map(onlyCpfCnpj);
  if (own && theirs && own !== theirs)
    throw invalid(`A ${labelOf(note)} é de ${note.pessoa?.nome}, e ${label} é de ${order.pessoa?.nome}.`, "nfeId");
  const left = new Map((order.produtos ?? []).map((line) => [line.id, Number(line.quantidade ?? 0)]));
  const keyOf = (line: PedidoProdutoJson | NfeProdutoJson) =>
    line.variationProductId || line.produtoId || ("nome" in line ? line.nome : (line as NfeProdutoJson).produtoNome);
  return (note.produtos ?? []).map((item) => {
    const quantity = stockQuantity(item);
    const line = order.produtos?.find((one) => keyOf(one) === keyOf(item) && left.get(one.id)! >= quantity);
    if (!line)
      throw invalid(
        `${label} não tem ${quantityText(quantity)} ${item.un ?? ""} de "${item.produtoNomeNfe || item.produtoNome}", que está na ${labelOf(note)}. Só se vincula a nota das mesmas mercadorias.`,
        "nfeId",
      );
    left.set(line.id, left.get(line.id)! - quantity);
    return { ...item, vendaItemId: line.id };
  });
}

/** Makes the note that of the sale, which moves the goods from now on. */
export function linkToSale(context: Context, order: PedidoJson, note: NfeJson): void {
  if (ended.has(note.situacao ?? "")) throw invalid(`A ${labelOf(note)} está ${note.situacao}.`, "nfeId");
  const { finalidadeEmissao = "nor", tipoOperacao, reimpressao } = note;
  if (isIncoming(note) || tipoOperacao === "e" || finalidadeEmissao !== "nor" || reimpressao)
    throw invalid(`A ${labelOf(note)} não é uma nota de venda.`, "nfeId");
  if (order.situacao !== "PENDENTE" && order.situacao !== "FECHADO")
    throw invalid(`${documentLabel(order)} está ${order.situacao} e não recebe nota.`, "id");
  const bearer = bearerOf(context, order);
  if (bearer && bearer.id !== note.id) throw new Refusal(409, "NOTA_VALIDA", whyBorne(order, bearer));
  const [other] = ordersOf(note).filter((orderId) => orderId !== order.id);
  if (other) throw invalid(`A ${labelOf(note)} já é de outro pedido.`, "nfeId");
  demandNoReturn(context, note);
  const produtos = linked(order, note);
  // From now on the sale moves the goods, so return those moved by the note.
  returnStock(context, note);
  const origens = [...new Set([...(note.origens ?? []), orderOrigin(order.id!)])];
  tellOrders(context, keepNote(context, { ...note, produtos, origens, estoquePeloPedido: true }, { version: true }));
}

/** Whoever has typed a note enters its sale after the weekend at the latest. */
const ENTERED_WITHIN = 3;

/** Refuses to note a sale whose goods have left with a note that somebody has typed for the same customer. */
export function demandNoTypedNote(context: Context, ids: readonly string[]): void {
  const order = ids.length === 1 ? orders(context).find(ids[0]!) : undefined;
  const { id: origemId = "", pessoa, produtos = [] } = order ?? {};
  if (!pessoa?.id || !order || bearerOf(context, order)) return;
  const lines = produtos.map(({ id, produtoId, variationProductId, quantidade }) => ({
    lineId: id!,
    produtoId: produtoId!,
    variationProductId,
    quantidade: -Number(quantidade),
  }));
  const isTyped = (id: string) => {
    const note = notes(context).find(id);
    const isPlain = note?.situacao === "AUTORIZADA" && !hasSales(note) && note.pessoa?.id === pessoa.id;
    // What was lent or brought to a reseller is noted once more when it is sold.
    return isPlain && Boolean(note.produtos?.every(({ cfop }) => sellsGoods(cfop)));
  };
  const found = movedBy(context, { origemId, pessoaId: pessoa.id }, lines, ["NFE"], isTyped);
  // Who buys the same each week has bought it again.
  if (found && dayOf(order.createdAt!) <= addDays(dayOf(found.at), ENTERED_WITHIN))
    throw new Refusal(
      409,
      "NOTA_IGUAL",
      `Estas mercadorias já saíram do estoque ${found.name}, que foi digitada sem a venda. Volte e vincule-a a ${documentLabel(order)}, ou emita mais uma.`,
    );
}
