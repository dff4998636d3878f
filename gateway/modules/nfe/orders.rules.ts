/** Queries and steps of sales documents concerning their notes. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoService } from "#schema/pedido/service_pb.js";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { debtNews, serviceDebtNews } from "../../../src/modules/nfe/shared/debtNews.ts";
import { isNoteKind, noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { stockQuantity } from "../../../src/modules/nfe/shared/unitCost.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { isLent } from "../../../src/modules/orders/shared/lent.ts";
import { notesOn, serviceNotesOn } from "../../../src/modules/orders/shared/notes.ts";
import { forbidden, invalid, Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { rehearseCancellation as rehearseServices } from "../nfse/shared/cancellation.ts";
import { followUp as followServices } from "../nfse/shared/emission.ts";
import { followSale, issueFromOrders as issueServices } from "../nfse/shared/fromOrders.ts";
import { notes as serviceNotes } from "../nfse/shared/notes.ts";
import { tellOrders as tellOfServices } from "../nfse/shared/orders.ts";
import { orders, readOrder } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { seriesOfTill } from "../pos/shared/terminals.ts";
import { bearerOf, whyBorne } from "./shared/bearing.ts";
import { rehearseCancellation } from "./shared/cancellation.ts";
import { followUp } from "./shared/emission.ts";
import { issueFromOrders, readdressNotes, updateNotes } from "./shared/fromOrders.ts";
import { isIncoming, keepNote, labelOf, mayChange, notes } from "./shared/notes.ts";
import { tellOrders } from "./shared/orders.ts";
import { orderOrigin, ordersOf } from "./shared/noteSales.ts";
import { demandNoReturn } from "./shared/returns.ts";
import { isServiceProduct } from "./shared/services.ts";
import { returnStock } from "./shared/stock.ts";

rule(PedidoService.method.enviaNFe, async ({ ids = [], tipo, pessoaId, apenasGerar, maisUma }, context) => {
  if (!isNoteKind(tipo) || !noteKinds[tipo].isOfSales) throw invalid("Escolha NF-e, NFC-e ou NFS-e.", "tipo");
  for (const id of ids) readOrder(context, id, "altera");
  const { permission } = noteKinds[tipo];
  context.demand(`${permission}.cria`);
  if (!apenasGerar) context.demand(`${permission}.emite`);
  let [answered = ""] = ids;
  if (tipo === "nfse") await issueServices(context, { ids, pessoaId, apenasGerar, maisUma });
  else if (tipo === "nfe" || tipo === "nfce") {
    const serie = tipo === "nfce" ? seriesOfTill(context) : undefined;
    const note = await issueFromOrders(context, { ids, tipo, pessoaId, serie, apenasGerar });
    // A sale whose goods have all come back is not on the note of the others.
    [answered = answered] = ordersOf(note);
  }
  const pedido = readOrder(context, answered);
  const [nfe, nfse] = [notes(context).find(pedido.nfeId ?? ""), serviceNotes(context).find(pedido.nfseId ?? "")];
  const aviso = { nfe: debtNews(nfe), nfce: "", nfse: serviceDebtNews(nfse) }[tipo as "nfe" | "nfce" | "nfse"];
  return { pedido, ...(!apenasGerar && aviso && { aviso }) };
});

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

rule(PedidoService.method.vinculoNfManual, ({ id = "", nfeId = "", nfeTipo }, context) =>
  context.transaction(() => {
    const order = readOrder(context, id, "altera");
    const note = notes(context).get(nfeId);
    if (note.tipo !== nfeTipo) throw invalid("A nota escolhida é de outro tipo.", "nfeTipo");
    const permission = `fiscal.${note.tipo}.altera`;
    // The link would give a typed note the sale that it lacks, and its taxes change what the customer owes.
    if (mayChange(note) && !context.canKey(permission))
      throw forbidden("Esta nota foi digitada e ainda não foi emitida. Emita a nota a partir da venda.", permission);
    if (ended.has(note.situacao ?? "")) throw invalid(`A ${labelOf(note)} está ${note.situacao}.`, "nfeId");
    const { finalidadeEmissao = "nor", tipoOperacao, reimpressao } = note;
    if (isIncoming(note) || tipoOperacao === "e" || finalidadeEmissao !== "nor" || reimpressao)
      throw invalid(`A ${labelOf(note)} não é uma nota de venda.`, "nfeId");
    if (order.situacao !== "PENDENTE" && order.situacao !== "FECHADO")
      throw invalid(`${documentLabel(order)} está ${order.situacao} e não recebe nota.`, "id");
    const bearer = bearerOf(context, order);
    if (bearer && bearer.id !== note.id) throw new Refusal(409, "NOTA_VALIDA", whyBorne(order, bearer));
    const [other] = ordersOf(note).filter((orderId) => orderId !== id);
    if (other) throw invalid(`A ${labelOf(note)} já é de outro pedido.`, "nfeId");
    demandNoReturn(context, note);
    const produtos = linked(order, note);
    // From now on the sale moves the goods, so return those moved by the note.
    returnStock(context, note);
    const origens = [...new Set([...(note.origens ?? []), orderOrigin(id)])];
    tellOrders(context, keepNote(context, { ...note, produtos, origens, estoquePeloPedido: true }, { version: true }));
    return { pedido: readOrder(context, id) };
  }),
);

rule(PedidoService.method.sincronizaNFe, async ({ id = "" }, context) => {
  const order = readOrder(context, id);
  const { nfeId, nfceId } = order;
  for (const noteId of [nfeId, nfceId]) {
    if (!noteId || !notes(context).find(noteId)) continue;
    const note = await followUp(context, noteId);
    context.transaction(() => tellOrders(context, note));
  }
  for (const { id: noteId } of serviceNotesOn(order)) {
    if (!serviceNotes(context).find(noteId)) continue;
    const note = await followServices(context, noteId);
    context.transaction(() => tellOfServices(context, note));
  }
  return { pedido: readOrder(context, id) };
});

joinSales("notes", {
  /** By these, lists find sales that lack a note. */
  complete(context, order) {
    const sold = order.produtos?.filter((line) => !isLent(line) && Number(line.quantidade) > 0) ?? [];
    const services = sold.filter((line) => isServiceProduct(context, line));
    if (!services.length && !order.temProdutoServico) return order;
    return {
      ...order,
      temProdutoServico: services.length > 0,
      semMercadoria: services.length > 0 && services.length === sold.length,
    };
  },
  /** Simulates cancelling the sale's notes; one that the user must not cancel prevents cancelling the sale. */
  rehearse: (context, order, reason) => {
    const own = notesOn(order).filter(
      ({ kind, situacao }) => situacao === "AUTORIZADA" && context.can(`${noteKinds[kind].permission}.cancela`),
    );
    const others = own.flatMap(({ kind, id }) => {
      const note = (kind === "nfse" ? serviceNotes : notes)(context).get(id);
      return ordersOf(note).filter((other) => other !== order.id);
    });
    for (const { kind, id } of own) {
      if (kind === "nfse") rehearseServices(context, id, reason);
      else rehearseCancellation(context, notes(context).get(id), reason);
    }
    return [...new Set(others)].flatMap((id) => orders(context).find(id) ?? []);
  },
  goods: (context, order, before) => {
    if (order.nfseId) followSale(context, order, before);
    if (!(order.nfeId || order.nfceId)) return undefined;
    readdressNotes(context, order, before);
    return updateNotes(context, order, before);
  },
});
