/** Queries and steps of sales documents concerning their notes. */
import { PedidoService } from "#schema/pedido/service_pb.js";
import { debtNews, serviceDebtNews } from "../../../src/modules/nfe/shared/debtNews.ts";
import { isNoteKind, noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { isLent } from "../../../src/modules/orders/shared/lent.ts";
import { notesOn, serviceNotesOn } from "../../../src/modules/orders/shared/notes.ts";
import { forbidden, invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { rehearseCancellation as rehearseServices } from "../nfse/shared/cancellation.ts";
import { followUp as followServices } from "../nfse/shared/emission.ts";
import { followSale, issueFromOrders as issueServices } from "../nfse/shared/fromOrders.ts";
import { notes as serviceNotes } from "../nfse/shared/notes.ts";
import { tellOrders as tellOfServices } from "../nfse/shared/orders.ts";
import { orders, readOrder } from "../orders/shared/orders.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { seriesOfTill } from "../pos/shared/terminals.ts";
import { rehearseCancellation } from "./shared/cancellation.ts";
import { withConsigned } from "./shared/consigned.ts";
import { followUp } from "./shared/emission.ts";
import { demandNoTypedNote, linkToSale } from "./saleLink.ts";
import { issueFromOrders, readdressNotes, updateNotes } from "./shared/fromOrders.ts";
import { mayChange, notes } from "./shared/notes.ts";
import { tellOrders } from "./shared/orders.ts";
import { ordersOf } from "./shared/noteSales.ts";
import { isServiceProduct } from "./shared/services.ts";

// Issues notes from sales, links a sale to an existing note, and brings a sale up to date with the
// state of its notes. Goods notes and service notes have separate helpers, so most steps branch on
// the kind and then read the sale again to answer with its new state. The two joinSales calls add
// what notes and consignment need to the handling of sales: fields completed on reading, a
// simulated cancellation, and the reaction to changed goods.
rule(PedidoService.method.enviaNFe, async ({ ids = [], tipo, pessoaId, apenasGerar, maisUma }, context) => {
  if (!isNoteKind(tipo) || !noteKinds[tipo].isOfSales) throw invalid("Escolha NF-e, NFC-e ou NFS-e.", "tipo");
  // All sales are read with the right to change them before anything is issued, so one refused
  // sale stops the request while no note exists yet.
  for (const id of ids) readOrder(context, id, "altera");
  const { permission } = noteKinds[tipo];
  context.demand(`${permission}.cria`);
  if (!apenasGerar) context.demand(`${permission}.emite`);
  // The first sale is the default answer. It gives way to the first sale that really got a note,
  // since a request for several sales may leave some without one.
  let [answered = ""] = ids;
  if (tipo === "nfse") {
    await issueServices(context, { ids, pessoaId, apenasGerar, maisUma });
    answered = ids.find((id) => serviceNotesOn(readOrder(context, id)).length) ?? answered;
  }
  if (tipo === "nfe" || tipo === "nfce") {
    const serie = tipo === "nfce" ? seriesOfTill(context) : undefined;
    // The check for typed notes is skipped when the user asks for one more note or only wants it
    // generated, not emitted.
    if (!maisUma && !apenasGerar) demandNoTypedNote(context, ids);
    const note = await issueFromOrders(context, { ids, tipo, pessoaId, serie, apenasGerar });
    // A sale whose goods have all come back is not on the note of the others.
    [answered = answered] = ordersOf(note);
  }
  // Read only after issuing, because nfeId and nfseId are needed here to find the notes whose news
  // goes into aviso.
  const pedido = readOrder(context, answered);
  const [nfe, nfse] = [notes(context).find(pedido.nfeId ?? ""), serviceNotes(context).find(pedido.nfseId ?? "")];
  // An NFC-e has no news to tell, and an empty text leaves aviso out of the answer.
  const aviso = { nfe: debtNews(nfe), nfce: "", nfse: serviceDebtNews(nfse) }[tipo as "nfe" | "nfce" | "nfse"];
  return { pedido, ...(!apenasGerar && aviso && { aviso }) };
});

rule(PedidoService.method.vinculoNfManual, ({ id = "", nfeId = "", nfeTipo }, context) =>
  context.transaction(() => {
    const order = readOrder(context, id, "altera");
    const note = notes(context).get(nfeId);
    if (note.tipo !== nfeTipo) throw invalid("A nota escolhida é de outro tipo.", "nfeTipo");
    // The permission follows the stored note's own tipo, for example fiscal.nfe.altera, and not
    // the type sent with the request.
    const permission = `fiscal.${note.tipo}.altera`;
    // The link would give a typed note the sale that it lacks, and its taxes change what the customer owes.
    if (mayChange(note) && !context.canKey(permission))
      throw forbidden("Esta nota foi digitada e ainda não foi emitida. Emita a nota a partir da venda.", permission);
    linkToSale(context, order, note);
    return { pedido: readOrder(context, id) };
  }),
);

rule(PedidoService.method.sincronizaNFe, async ({ id = "" }, context) => {
  const order = readOrder(context, id);
  const { nfeId, nfceId } = order;
  for (const noteId of [nfeId, nfceId]) {
    // A sale may lack one of the two ids, or name a note that can no longer be found; both are
    // passed over.
    if (!noteId || !notes(context).find(noteId)) continue;
    const note = await followUp(context, noteId);
    // The follow-up is awaited first and the sale told in a short transaction per note, so a
    // failure at a later note does not undo what an earlier one reported.
    context.transaction(() => tellOrders(context, note));
  }
  for (const { id: noteId } of serviceNotesOn(order)) {
    if (!serviceNotes(context).find(noteId)) continue;
    const note = await followServices(context, noteId);
    context.transaction(() => tellOfServices(context, note));
  }
  return { pedido: readOrder(context, id) };
});

joinSales("consignment", { of: ["ped", "os"], complete: withConsigned });

joinSales("notes", {
  /** By these, lists find sales that lack a note. */
  complete(context, order) {
    // Lent lines and lines without a positive quantity count neither as goods nor as services. A
    // sale of one service plus one lent item therefore has 1 service among 1 sold line, and
    // semMercadoria is true; with a sold product beside them it is 1 of 2, and false.
    const sold = order.produtos?.filter((line) => !isLent(line) && Number(line.quantidade) > 0) ?? [];
    const services = sold.filter((line) => isServiceProduct(context, line));
    // A sale that still carries temProdutoServico goes on even without services, so that the flag
    // is set back to false.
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
    // A note can cover several sales, so cancelling it also touches sales other than this one.
    const others = own.flatMap(({ kind, id }) => {
      const note = (kind === "nfse" ? serviceNotes : notes)(context).get(id);
      return ordersOf(note).filter((other) => other !== order.id);
    });
    for (const { kind, id } of own) {
      if (kind === "nfse") rehearseServices(context, id, reason);
      else rehearseCancellation(context, notes(context).get(id), reason);
    }
    // Two notes may share the same other sale; the set names it once, and ids that find no sale
    // drop out.
    return [...new Set(others)].flatMap((id) => orders(context).find(id) ?? []);
  },
  goods: (context, order, before) => {
    if (order.nfseId) followSale(context, order, before);
    // Service notes were already followed above; the result returned to the caller comes from
    // goods notes alone.
    if (!(order.nfeId || order.nfceId)) return undefined;
    readdressNotes(context, order, before);
    return updateNotes(context, order, before);
  },
});
