/** Actions on many documents at once, except merging and files. */
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { documentLabel, documentType, isDocumentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { COMMISSION_RIGHT } from "../../../src/modules/orders/shared/limits.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import { saleOnTruck } from "../../../src/modules/stock/shared/whereabouts.ts";
import type { Context } from "../../core/context.ts";
import type { Query } from "../../core/filter.ts";
import { invalid } from "../../core/errors.ts";
import { mapInPortions } from "../../core/pieces.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { rule } from "../../core/rules.ts";
import { demandSameKind } from "../stock/shared/corrections.ts";
import { trucksOf } from "../stock/shared/whereabouts.ts";
import { sentNotes } from "./shared/cancel.ts";
import { productLine } from "./shared/lines.ts";
import { withCarrier } from "./shared/carrier.ts";
import { changeOrder, demandRight, orders, readOrder, tellPages, withCommissions, withEvent } from "./shared/orders.ts";

// --- Numbers

/** Whether the document's number is used outside, such as in notes, titles or messages to the customer, and must not be given to another. */
const isNamedOutside = (order: PedidoJson): boolean =>
  Boolean(
    sentNotes(order).length ||
    order.pagamentos?.some(({ situacao }) => situacao !== "LANCADO") ||
    order.transactionsOnline?.links?.length ||
    order.billing?.history?.length ||
    order.events?.some(({ type }) => type === "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER"),
  );

/** New numbers for open documents whose number nobody outside knows, in their order; used numbers are skipped. */
function renumbered(context: Context, tipo: string, start: number): { order: PedidoJson; numero: number }[] {
  // Plans without writing: the caller compares the returned numbers with the present ones and
  // decides what to store. The result covers all documents in `open`, also those that would keep
  // the number they have.
  const all = orders(context);
  // Oldest first, so the document created earliest gets the lowest number. Closed and cancelled
  // ones are no candidates, yet their numbers count as taken further down.
  const pending = all.list({ match: { tipo, situacao: "PENDENTE" }, orderBy: [{ fieldName: "createdAt" }] });
  // Sales loaded on a truck are left out as well: `trucksOf` is asked for the trucks of the
  // pending ids, and `saleOnTruck` gives the sale of each entry.
  const onPapers = new Set(
    trucksOf(
      context,
      pending.map(({ id }) => id!),
    ).flatMap((truck) => (truck.orders ?? []).map((one) => saleOnTruck(one))),
  );
  const open = pending.filter((order) => !isNamedOutside(order) && !onPapers.has(order.id!));
  // These documents give up their present numbers, so such a number may go to another one of them.
  // Treating it as taken would make the sequence jump over numbers that are about to become free.
  const own = new Set(open.map(({ id }) => id));
  const later: Query<PedidoJson> = {
    match: { tipo },
    conditions: [{ fieldName: "numero", operator: "GTE", value: String(start) }],
  };
  // Include deleted documents, which may be restored.
  const used = new Set(all.hidden(later).map(({ data }) => data.numero));
  // Pending documents that were left out of `open` are added here, as are closed and cancelled
  // ones: they keep their numbers, and the sequence has to step over them.
  for (const { id, numero = 0 } of all.iterate(later)) if (!own.has(id)) used.add(numero);
  let next = start;
  return open.map((order) => {
    // With start 900, 901 taken and two documents open, the first gets 900 and the second skips to
    // 902. The increment after use keeps two documents of one run from sharing a number.
    while (used.has(next)) next++;
    return { order, numero: next++ };
  });
}

/** Updates numbers in documents that refer to others, such as the previous cycle, a quote, or a merged document. */
function renameLinks(context: Context, numbers: ReadonlyMap<string, number>): void {
  // Returns the link itself when its document has no new number. Zero can't be a real new number,
  // as the caller refuses a start below 1.
  const renamed = <Link extends { pedidoId?: string; numero?: number }>(link: Link): Link => {
    const numero = numbers.get(link.pedidoId ?? "");
    return numero ? { ...link, numero } : link;
  };
  for (const fieldName of ["contract.recurrenceCreatedId", "pedidosVinculados[*].pedidoId"]) {
    for (const order of orders(context).iterate({ conditions: [{ fieldName, operator: "NOT_NULL" }] })) {
      const { contract, pedidosVinculados = [], recorrencias = [], id = "" } = order;
      const next = numbers.get(contract?.recurrenceCreatedId ?? "");
      // Documents whose links point elsewhere are not written at all.
      if (!next && !pedidosVinculados.some(({ pedidoId = "" }) => numbers.has(pedidoId))) continue;
      const data: PedidoJson = {
        ...order,
        ...(next && { contract: { ...contract, recurrenceCreatedNumber: String(next) } }),
        pedidosVinculados: pedidosVinculados.map(renamed),
        recorrencias: recorrencias.map(renamed),
      };
      // Written straight to the store: `revisao`, `updatedAt` and the events stay as they were,
      // unlike in the renumbered documents themselves.
      context.store.put(PedidoSchema.typeName, context.orgId, { id, data: data as JsonObject });
    }
  }
}

// Plans with `renumbered`, stores what differs, then brings the counter and the links in line, all
// in one transaction. With `validateOnly` it stops after the plan, so the answer shows the same
// count and last number without a write.
rule(PedidoToolsService.method.renumber, ({ startNumber = 0, tipo = "ped", validateOnly = false }, context) => {
  if (!isDocumentType(tipo)) throw invalid("Tipo de documento não informado", "tipo");
  // Require the permission to delete, since the tool changes everybody's documents.
  demandRight(context, { tipo }, "exclui");
  if (startNumber < 1) throw invalid("Informe o primeiro número.", "startNumber");
  return context.transaction(() => {
    const planned = renumbered(context, tipo, startNumber);
    // A document that already has its planned number gets no new revision and no event.
    const changed = planned.filter(({ order, numero }) => order.numero !== numero);
    if (!validateOnly) {
      for (const { order, numero } of changed) {
        const text = `Número alterado de ${order.numero} para ${numero}`;
        const next: PedidoJson = withEvent(
          context,
          { ...order, numero, revisao: (order.revisao ?? 0) + 1, updatedAt: new Date().toISOString() },
          "PEDIDO_EVENT_TYPE_RENUMBERED",
          text,
        );
        context.store.put(PedidoSchema.typeName, context.orgId, { id: order.id!, data: next as JsonObject });
        context.afterwards(() => tellPages(context, next));
      }
      // Runs after the new numbers are stored, because the counter has to follow them: after a
      // renumbering that ends at 902 the next order gets 903, also if the numbers went down.
      orders(context).recountNumbers("numero", { tipo });
      renameLinks(context, new Map(changed.map(({ order, numero }) => [order.id!, numero])));
    }
    // `lastNumber` comes from the whole plan, so it is right even if the last document kept its
    // number; with nothing to renumber it is 0.
    return { renumbered: changed.length, lastNumber: planned.at(-1)?.numero ?? 0 };
  });
});

// --- Commissions

rule(
  PedidoToolsService.method.recalcularComissao,
  async ({ ids = [], sobrescreverManuais = false, incluirFechados = false }, context) => {
    if (!ids.length) throw invalid("Nenhum pedido informado para recalcular", "ids");
    // Both change what somebody else has decided on, or what was earned already.
    if (sobrescreverManuais || incluirFechados) context.demand(COMMISSION_RIGHT);
    const counted = incluirFechados ? ["PENDENTE", "FECHADO"] : ["PENDENTE"];
    const byRate = <Line extends { comissaoManual?: boolean }>(line: Line): Line =>
      sobrescreverManuais && line.comissaoManual ? { ...line, comissaoManual: false } : line;
    // The right to change is checked for all ids before the first write; the set makes an id given
    // twice count once in the answer.
    const found = await mapInPortions(new Set(ids), (id) => readOrder(context, id, "altera"));
    const chosen = found.filter(({ situacao = "" }) => counted.includes(situacao));
    // Each is right by itself, and others work between.
    const pedidos = await mapInPortions(chosen, ({ id = "" }) =>
      changeOrder(context, id, (order) =>
        withCommissions(context, {
          ...order,
          ...((order.situacao === "FECHADO" || order.primeiroFechamento) && { comissaoEm: new Date().toISOString() }),
          produtos: order.produtos?.map(byRate),
          servicos: order.servicos?.map(byRate),
        }),
      ),
    );
    // An open and a closed sale without `incluirFechados` give `recalculados` 1 and `ignorados` 1.
    return { pedidos, recalculados: pedidos.length, ignorados: found.length - pedidos.length };
  },
);

// --- Carrier and products of several documents

const freightModes = new Set(["", "sem", "emi", "des", "ter"]);

rule(
  PedidoToolsService.method.setCarrier,
  async ({ ids = [], carrierPersonId = "", carrierName = "", freightMode = "" }, context) => {
    if (!ids.length) throw invalid("Escolha ao menos um documento.", "ids");
    // An empty mode is allowed and means that each document keeps the one it has.
    if (!freightModes.has(freightMode)) throw invalid("Esta modalidade de frete não existe.", "freightMode");
    const person = carrierPersonId ? context.records(PersonSchema).get(carrierPersonId) : undefined;
    const demandGoingOn = (order: PedidoJson): void => {
      if (order.situacao === "CANCELADO" || order.situacao === "USADO EM MESCLAGEM")
        throw invalid(`${documentLabel(order)} não pode mais ser alterad${documentType(order.tipo).artigo}.`, "ids");
    };
    // All are looked at before the first one changes, and others work between.
    await mapInPortions(new Set(ids), (id) => demandGoingOn(readOrder(context, id, "altera")));
    await mapInPortions(new Set(ids), (id) =>
      changeOrder(
        context,
        id,
        (order) => {
          // Asked again on the order as it is now, since it may have been cancelled or merged
          // after the first pass.
          demandGoingOn(order);
          const next = withCarrier(order, carrierPersonId, person?.name ?? carrierName);
          return freightMode ? { ...next, delivery: { ...next.delivery, freightMode } } : next;
        },
        { action: "UPDATE" },
      ),
    );
    return {};
  },
);

/** The line with another product; the price for the customer stays. */
function underOther(
  context: Context,
  order: PedidoJson,
  line: PedidoProdutoJson,
  product: ProdutoJson,
  nome: string,
): PedidoProdutoJson {
  // Unit, code, composition, batch and serial belong to the old product, so they are dropped
  // before `productLine` builds the line for the new one.
  const { un: _2, codigo: _3, composicao: _4, batch: _5, serial: _6, ...kept } = line;
  // A variation is stored with its parent in `produtoId` and itself in `variationProductId`; a
  // product without a parent stands in `produtoId` alone.
  const parentId = product.variation?.parentId;
  const own = productLine(
    context,
    order,
    { ...kept, nome, produtoId: parentId || product.id, variationProductId: parentId ? product.id : "" },
    { ...line, produtoId: "" },
  );
  // Two coffees at 10 replaced by a tea that lists at 25 stay at 10 each, so the total remains 20
  // and still matches what was paid.
  return { ...own, valorUnitario: line.valorUnitario };
}

/** Replaces a product that was sold by mistake, and corrects the stock, also in closed sales. */
rule(
  PedidoToolsService.method.correcaoMovimentacao,
  ({ ids = [], produtoOrigemId = "", produtoDestinoId = "", produtoDestinoNome = "" }, context) => {
    context.demand("estoque.correcao.efetiva");
    if (!ids.length) throw invalid("Escolha ao menos um documento.", "ids");
    if (!produtoOrigemId || produtoOrigemId === produtoDestinoId)
      throw invalid("Escolha dois produtos diferentes.", "produtoDestinoId");
    const product = context.records(ProdutoSchema).get(produtoDestinoId);
    if (Object.keys(product.variations ?? {}).length)
      throw invalid(`${product.nome} tem variações: escolha uma delas.`, "produtoDestinoId");
    demandSameKind(context, produtoOrigemId, produtoDestinoId);
    // One transaction for all ids: a refusal in a later document also undoes the earlier ones.
    context.transaction(() => {
      for (const id of new Set(ids)) {
        changeOrder(context, id, (order) => {
          // Cancelled or merged documents and those without the product are passed over, not
          // refused, so one of them doesn't stop the correction of the others.
          if (
            order.situacao === "CANCELADO" ||
            order.situacao === "USADO EM MESCLAGEM" ||
            !order.produtos?.some((line) => productIdOf(line) === produtoOrigemId)
          )
            return order;
          const [note] = sentNotes(order);
          if (note)
            throw invalid(
              `${documentLabel(order)} tem a ${note} emitida: o produto da nota não pode mais mudar.`,
              "ids",
            );
          if (order.devolucaoId)
            throw invalid(`${documentLabel(order)} tem uma devolução: o produto não pode mais mudar.`, "ids");
          return {
            ...order,
            produtos: order.produtos.map((line) =>
              productIdOf(line) === produtoOrigemId
                ? underOther(context, order, line, product, produtoDestinoNome || product.nome!)
                : line,
            ),
          };
        });
      }
    });
    return {};
  },
);
