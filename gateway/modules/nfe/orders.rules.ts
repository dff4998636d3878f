/** What sales documents ask about their notes. */
import { PedidoService } from "#schema/pedido/service_pb.js";
import { isNoteKind, noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { noteOn } from "../../../src/modules/orders/shared/notes.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { followUp as followServices } from "../nfse/shared/emission.ts";
import { followSale, issueFromOrders as issueServices } from "../nfse/shared/fromOrders.ts";
import { notes as serviceNotes } from "../nfse/shared/notes.ts";
import { tellOrders as tellOfServices } from "../nfse/shared/orders.ts";
import { readOrder } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { seriesOfTill } from "../pos/shared/terminals.ts";
import { followUp } from "./shared/emission.ts";
import { issueFromOrders, readdressNotes, updateNotes } from "./shared/fromOrders.ts";
import { keepNote, labelOf, notes } from "./shared/notes.ts";
import { orderOrigin, ordersOf, tellOrders } from "./shared/orders.ts";
import { returnStock } from "./shared/stock.ts";

rule(PedidoService.method.enviaNFe, async ({ ids = [], tipo, pessoaId, apenasGerar }, context) => {
  if (!isNoteKind(tipo) || !noteKinds[tipo].isOfSales) throw invalid("Escolha NF-e, NFC-e ou NFS-e.", "tipo");
  for (const id of ids) readOrder(context, id, "altera");
  const { permission } = noteKinds[tipo];
  context.demand(`${permission}.cria`);
  if (!apenasGerar) context.demand(`${permission}.emite`);
  if (tipo === "nfse") await issueServices(context, { ids, pessoaId, apenasGerar });
  else if (tipo === "nfe" || tipo === "nfce")
    await issueFromOrders(context, {
      ids,
      tipo,
      pessoaId,
      serie: tipo === "nfce" ? seriesOfTill(context) : undefined,
      apenasGerar,
    });
  return { pedido: readOrder(context, ids[0]!) };
});

rule(PedidoService.method.vinculoNfManual, ({ id = "", nfeId = "", nfeTipo }, context) =>
  context.transaction(() => {
    const order = readOrder(context, id, "altera");
    const note = notes(context).get(nfeId);
    if (note.tipo !== nfeTipo) throw invalid("A nota escolhida é de outro tipo.", "nfeTipo");
    if (note.situacao === "CANCELADA") throw invalid(`A ${labelOf(note)} foi cancelada.`, "nfeId");
    const current = noteOn(order, nfeTipo === "nfce" ? "nfce" : "nfe").chave;
    if (current && current !== note.chave) throw invalid("Este pedido já tem uma nota autorizada.", "nfeId");
    const [other] = ordersOf(note).filter((orderId) => orderId !== id);
    if (other) throw invalid(`A ${labelOf(note)} já é de outro pedido.`, "nfeId");
    // From now on the goods go with the sale, as if its note had been made from it.
    returnStock(context, note);
    const origens = [...new Set([...(note.origens ?? []), orderOrigin(id)])];
    tellOrders(context, keepNote(context, { ...note, origens, estoquePeloPedido: true }, { version: true }));
    return { pedido: readOrder(context, id) };
  }),
);

rule(PedidoService.method.sincronizaNFe, async ({ id = "" }, context) => {
  const { nfeId, nfceId, nfseId } = readOrder(context, id);
  for (const noteId of [nfeId, nfceId]) {
    if (!noteId || !notes(context).find(noteId)) continue;
    const note = await followUp(context, noteId);
    context.transaction(() => tellOrders(context, note));
  }
  if (nfseId && serviceNotes(context).find(nfseId)) {
    const note = await followServices(context, nfseId);
    context.transaction(() => tellOfServices(context, note));
  }
  return { pedido: readOrder(context, id) };
});

joinSales("notes", {
  goods: (context, order, before) => {
    if (order.nfseId) followSale(context, order, before);
    if (!(order.nfeId || order.nfceId)) return undefined;
    if (JSON.stringify(order.pessoa) !== JSON.stringify(before.pessoa)) readdressNotes(context, order, before);
    return updateNotes(context, order, before);
  },
});
