/** What is made from a document, hung on it, or sent out of it. */
import { MovimentoEstoqueSchema } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { type ClonePedidoResponseJson, PedidoService, type QuickProdutoJson } from "#schema/pedido/service_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import {
  documentLabel,
  documentPath,
  documentType,
  documentTypes,
} from "../../../src/modules/orders/shared/documentTypes.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { customerOf } from "../../../src/modules/orders/shared/customer.ts";
import { DISCOUNT_RIGHT, PRICE_RIGHT, termsOf } from "../../../src/modules/orders/shared/limits.ts";
import { demandOwnWork } from "../../core/colleagues.ts";
import { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { copyFiles, removeOwnerFiles } from "../files/shared/ownerFiles.ts";
import { demandNoPendingRelease } from "./releases.ts";
import { cancelOrder, demandNoNoteOfCustomer, notesAgainst, rehearseCancellation } from "./shared/cancel.ts";
import { isWholeBack } from "../nfe/shared/kept.ts";
import { canGive } from "../stock/shared/batches.ts";
import { takeBackBesideCounts } from "../stock/shared/countedBefore.ts";
import { restOf } from "./quoteRest.ts";
import { asConverted } from "./quotes.rules.ts";
import { customerNow } from "./shared/customerNow.ts";
import { copyOf, newDocument } from "./shared/documents.ts";
import { withOwnPlace } from "./shared/ownPlace.ts";
import { ownerOf, withUploads } from "./shared/files.ts";
import { linkTo } from "./linked.ts";
import { listPrice } from "./shared/lines.ts";
import { changeSale } from "./shared/sale.ts";
import { partsOf } from "./shared/separate.ts";
import { fromOthers, isOfOthers } from "./shared/seenTotals.ts";
import {
  changeOrder,
  demandOpen,
  orderedNow,
  orders,
  personOf,
  permittedTypes,
  readOrder,
  withEvent,
} from "./shared/orders.ts";
import { givenOnce, withoutLostPresents } from "./givenOnce.ts";
import { noteOpened, receiptLink } from "./links.ts";
import { withReceipt } from "./shared/receipt.ts";
import { letOff } from "./offPrices.ts";
import { stepsOf } from "./shared/joining.ts";
import { tellTakenBack } from "./shared/takenBack.ts";
import { handedOverAt, isOver, lastIn } from "./shared/stages.ts";

/** Goods that a count had found before their sale was cancelled are not in stock twice. */
function cancelBesideCounts(context: Context, order: PedidoJson, reason: string, countedBefore?: boolean): PedidoJson {
  const { id = "" } = order;
  const movements = () =>
    context.records(MovimentoEstoqueSchema).list({ match: { origem: "VENDA", origemId: id }, limit: 0 });
  const before = new Set(movements().map((one) => one.id));
  const cancelled = cancelOrder(context, id, reason);
  const back = movements().filter((one) => !before.has(one.id));
  const soldAt = handedOverAt(order) ?? order.createdAt;
  takeBackBesideCounts(context, back, "já contou o que volta desta venda?", countedBefore, soldAt);
  return cancelled;
}

/** Cancels a document. A colleague may have done so a moment ago: then the customer must not be refunded twice. */
rule(PedidoService.method.cancel, ({ id = "", reason = "", onlyCheck, countedBefore }, context) => {
  const order = readOrder(context, id, "altera");
  const isOver = ({ situacao }: PedidoJson) => situacao === "CANCELADO";
  if (isOver(order)) {
    const { artigo } = documentType(order.tipo);
    demandOwnWork(context, PedidoSchema, id, isOver, `${documentLabel(order)} já foi cancelad${artigo}`);
  }
  const cancel = (why: string, counted?: boolean) => cancelBesideCounts(context, order, why, counted);
  if (!onlyCheck) return { pedido: context.transaction(() => cancel(reason, countedBefore)) };
  try {
    // The reason comes first, then what a count has found.
    return rehearseCancellation(context, id, reason, (why) => cancel(why, reason ? countedBefore : false));
  } catch (failure) {
    // Whoever is asked for a release wants to know why: the reason comes first.
    if (!reason && failure instanceof Refusal && failure.code === "APPROVAL_REQUIRED") return { pedido: order };
    throw failure;
  }
});

// --- Documents made from others

rule(PedidoService.method.clone, ({ id = "", useCurrentPrices = false }, context) => {
  const order = readOrder(context, id);
  const [clone] = stepsOf("clone", order);
  // Typed prices were meant for one sale: without the permission to type them, the copy has list prices.
  const asListed = useCurrentPrices || !context.can(PRICE_RIGHT);
  const make = (): ClonePedidoResponseJson => {
    const own = clone?.(context, order, useCurrentPrices);
    if (own) return { pedido: own };
    const sent = copyOf(context, order, asListed);
    const pedido = withoutLostPresents(context, sent, newDocument(context, sent, undefined, { typed: false }));
    return { pedido, gifts: givenOnce(context, order, pedido) };
  };
  // The sale may go on with the copy, and the first one stay open for ever: it is no less a colleague's.
  if (order.situacao !== "PENDENTE" || !isOfOthers(context, order)) return make();
  const mark = (copy: PedidoJson) => ({ ...copy, totalVisto: { ...copy.totalVisto, ...fromOthers(context, [order]) } });
  return context.transaction(() => {
    const made = make();
    return { ...made, pedido: changeOrder(context, made.pedido!.id!, mark, { right: null }) };
  });
});

/** Copies the quote's files to the order: the workshop needs the pictures that the customer approved. */
function withFiles(context: Context, quote: PedidoJson, order: PedidoJson): PedidoJson {
  if (!quote.files?.length) return order;
  const copies = copyFiles(context, quote.id!, order.id!);
  const files = quote.files.map((file) => {
    const { id = "", path, link } = copies.get(file.id ?? "") ?? file;
    return { ...file, id, path, link };
  });
  return changeOrder(context, order.id!, (stored) => ({ ...stored, files }));
}

const isAhead = (day = ""): boolean => day !== "" && dayOf(day) >= today();

/** For how long a quote keeps the offers of its day, whatever validity somebody has typed. */
const KEPT = 90 * 86_400_000;

/** Whether the offers of its day still hold: it is valid, or the customer has agreed while it was. */
function isPromised({ validade, createdAt = "", respostaCliente, respostaClienteInfo }: PedidoJson): boolean {
  const agreedAt = respostaCliente === "RESPOSTA_CLIENTE_APROVADO" ? respostaClienteInfo?.respondidoEm : undefined;
  return (Boolean(agreedAt) || !validade || isAhead(validade)) && Date.now() - Date.parse(agreedAt ?? createdAt) < KEPT;
}

/** Whether somebody who may agree to any price has agreed to those of a quote, or typed them himself. */
function isAgreed({ store, orgId, users }: Context, { liberacao, limites }: PedidoJson): boolean {
  const user = limites?.userId ? users.find(limites.userId) : undefined;
  return Boolean(liberacao?.userId || (user && new Context(store, { user, orgId }).can(DISCOUNT_RIGHT)));
}

/** Whether the customer wanted nothing of what was agreed to for him, whoever has put that down. */
function isDeclined(context: Context, quote: PedidoJson): boolean {
  const { respostaCliente, respostaClienteInfo, liberacao, createdAt = "" } = quote;
  const agreedAt = liberacao?.liberadoEm ?? "";
  const declined = [
    respostaCliente === "RESPOSTA_CLIENTE_RECUSADO" ? respostaClienteInfo?.respondidoEm : undefined,
    lastIn(context, quote, "RECUSADO"),
  ];
  // One that was merged from others has their prices, unless somebody has agreed since.
  return (
    declined.some((moment = "") => moment > agreedAt) ||
    (agreedAt <= createdAt && partsOf(context, quote).some(({ part }) => isDeclined(context, part)))
  );
}

/** Nobody has to release a price that was within the limits when it was promised, though the list's has risen since. */
const agreedIn = (context: Context, quote: PedidoJson, { id = "" }: PedidoJson): PedidoJson =>
  changeOrder(
    context,
    id,
    (order) =>
      quote.liberacaoNecessaria || !order.liberacaoNecessaria
        ? order
        : { ...order, liberacao: { ...termsOf(order), userName: documentLabel(quote) } },
    { right: null },
  );

/**
 * Customers come a day late or change their minds, and get what they were promised. But most offers are taken up by nobody, and their
 * prices could be used for others: whoever may agree to them reads it.
 */
function tellLate(context: Context, quote: PedidoJson, order: PedidoJson): void {
  const since = isPromised(quote) ? "que o cliente recusou" : `de ${dayText(dayOf(quote.createdAt!))}`;
  tellTakenBack(context, {
    what: `${documentLabel(order)} de ${order.pessoa?.nome || "ninguém"}: preço antigo do ${documentLabel(quote)}, ${since}`,
    amount: letOff({ ...order, liberacao: undefined }),
    actionUrl: documentPath(order),
    isUsual: true,
  });
}

rule(
  PedidoService.method.generateFromOrcamento,
  ({ id = "", type = "TIPO_MOVIMENTACAO_PEDIDO", itensSerial = [], onlyCheck = false }, context) => {
    const target = documentTypes.find(({ movimentacao }) => movimentacao === type);
    if (target?.tipo !== "ped" && target?.tipo !== "os")
      throw invalid("Um orçamento vira pedido ou ordem de serviço.", "type");
    const convert = (): PedidoJson => {
      const whole = readOrder(context, id, "altera");
      if (whole.tipo !== "orc") throw invalid(`${documentLabel(whole)} não é um orçamento.`);
      const isSold = whole.situacao === "FECHADO" && Boolean(whole.convertidoParaId);
      const quote = isSold ? restOf(context, whole) : whole;
      if (isSold && !quote.produtos?.length && !quote.servicos?.length) {
        const made = orders(context).find(whole.convertidoParaId!);
        throw new Refusal(
          409,
          "ORCAMENTO_CONVERTIDO",
          `Este orçamento já virou ${made ? documentLabel(made) : "outro documento"}.`,
        );
      }
      if (!isSold && quote.situacao !== "PENDENTE") throw invalid("Só é possível converter um orçamento pendente.");
      demandNoPendingRelease(context, quote);
      const serials = new Map(itensSerial.map(({ orcamentoProdutoId, serial }) => [orcamentoProdutoId, serial]));
      const copy = copyOf(context, quote, onlyCheck, { goesOn: true });
      const made = newDocument(
        context,
        {
          ...copy,
          tipo: target.tipo,
          // Keep the promised delivery date, unless it is over: the order would be late from the start.
          previsaoEntrega: isAhead(quote.previsaoEntrega) ? quote.previsaoEntrega : undefined,
          origem: "orcamento",
          origemId: quote.id,
          origin: { name: "Orçamento", id: quote.id, referenceNumber: String(quote.numero ?? "") },
          produtos: copy.produtos?.map((line, index) => {
            const { id, batch, quantidade } = quote.produtos![index];
            // Drop a batch that has not enough left; the order then needs another one.
            const holds = canGive(context, batch, Number(quantidade ?? 0));
            return { ...line, serial: serials.get(id), batch: holds ? batch : undefined };
          }),
        },
        quote,
      );
      const offered = isPromised(quote)
        ? agreedIn(context, quote, made)
        : changeSale(context, made.id!, (order) => orderedNow(order), undefined, null);
      const isOpen = isPromised(quote) && !isDeclined(context, quote);
      if (isAgreed(context, quote) && !isOpen) tellLate(context, quote, offered);
      const created = withFiles(context, quote, offered);
      changeOrder(context, id, (stored) => asConverted(context, stored, created), { action: "UPDATE" });
      return created;
    };
    if (!onlyCheck) return { pedido: context.transaction(convert) };
    let pedido: PedidoJson | undefined;
    context.rehearse(() => void (pedido = convert()));
    return { pedido };
  },
);

// --- Linked documents

rule(PedidoService.method.addPedidoVinculado, ({ id = "", pedidoVinculado = {} }, context) => {
  const linked = pedidoVinculado.pedidoId
    ? readOrder(context, pedidoVinculado.pedidoId)
    : findByNumber(context, Number(pedidoVinculado.numero ?? 0));
  if (linked.id === id) throw invalid("Um documento não pode ser vinculado a si mesmo.");
  return {
    pedido: changeOrder(context, id, (order) =>
      order.pedidosVinculados?.some(({ pedidoId }) => pedidoId === linked.id)
        ? order
        : { ...order, pedidosVinculados: [...(order.pedidosVinculados ?? []), linkTo(linked, order)] },
    ),
  };
});

function findByNumber(context: Context, numero: number): PedidoJson {
  const found = numero ? orders(context).first({ match: { numero, tipo: permittedTypes(context) } }) : undefined;
  if (!found) throw notFound(`Não há documento com o número ${numero || "informado"}.`);
  return found;
}

rule(PedidoService.method.deletePedidoVinculado, ({ id = "", pedidoVinculadoId = "" }, context) => ({
  pedido: changeOrder(context, id, (order) => ({
    ...order,
    pedidosVinculados: order.pedidosVinculados?.filter((link) => {
      if (link.pedidoId !== pedidoVinculadoId && link.id !== pedidoVinculadoId) return true;
      // A document that was merged into this one is reachable only by this link.
      if (orders(context).find(link.pedidoId ?? "")?.mesclagemId === id)
        throw invalid(`${documentLabel(link)} foi mesclad${documentType(link.tipo).artigo} aqui: o vínculo fica.`);
      return false;
    }),
  })),
}));

// --- The customer

rule(PedidoService.method.sincronizaPessoa, ({ id = "" }, context) => ({
  pedido: changeOrder(
    context,
    id,
    (order) => {
      const person = personOf(context, order.pessoa?.id);
      if (!person) throw notFound("Este documento não tem um cliente do cadastro.");
      const pessoa = customerOf(person, order.pessoa?.endId);
      demandNoNoteOfCustomer(order, notesAgainst(context, order, pessoa));
      // Only a place that the register had, too, moves with him: a guest may have typed another one for this order.
      const { delivery } = withOwnPlace({ ...order, pessoa: customerNow(context, order.pessoa) }, order);
      return { ...order, delivery, pessoa };
    },
    { action: "UPDATE" },
  ),
}));

// --- Files

rule(PedidoService.method.addFiles, ({ id = "", files = [], skipUpload = false }, context) => ({
  pedido: changeOrder(context, id, (order) => withUploads(context, order, files, skipUpload)),
}));

rule(PedidoService.method.removeFiles, ({ id = "", fileIds = [], paths = [] }, context) => ({
  pedido: changeOrder(context, id, (order) => {
    removeOwnerFiles(context, ownerOf(id), { fileIds, paths });
    const { gone = [], files } = Object.groupBy(order.files ?? [], (file) =>
      (file.id ? fileIds.includes(file.id) : paths.includes(file.path ?? "")) ? "gone" : "files",
    );
    // It may have proved something.
    const names = gone.map(({ name, fileName }) => name || fileName).join(", ");
    const next = { ...order, files };
    return names ? withEvent(context, next, "PEDIDO_EVENT_TYPE_UNSPECIFIED", `Arquivo excluído: ${names}`) : next;
  }),
}));

rule(PedidoService.method.setFileApproval, ({ id = "", fileId = "", status, note = "" }, context) => ({
  pedido: changeOrder(context, id, (order) => {
    if (!order.files?.some((file) => file.id === fileId)) throw notFound("Este arquivo não está mais no documento.");
    const verdict = {
      approvalStatus: status,
      approvalNote: note.trim(),
      approvalUserName: context.user.name,
      approvalAt: new Date().toISOString(),
    };
    return { ...order, files: order.files.map((file) => (file.id === fileId ? { ...file, ...verdict } : file)) };
  }),
}));

rule(PedidoService.method.confirmOrderReceipt, ({ id = "" }, context) => {
  const stored = readOrder(context, id, "altera");
  if (isOver(stored)) demandOpen(stored);
  if (!stored.dataHoraEntrega && !stored.servicos?.length && isWholeBack(context, stored))
    throw invalid("Tudo o que foi vendido já foi devolvido: não há o que entregar.");
  const jaConfirmado = Boolean(stored.confirmationReceipt?.dateTime);
  const { id: userId, name: userName } = context.user;
  const pedido = changeOrder(context, id, (order) => withReceipt(context, order, { userId, userName }));
  return { pedido, jaConfirmado };
});

rule(PedidoService.method.getReceiptLink, ({ id = "" }, context) => {
  const url = receiptLink(context, readOrder(context, id));
  noteOpened(context, id);
  return { url };
});

// --- Bestselling products

const DAY = 86_400_000;
const MOST_DAYS = 3660;

rule(PedidoService.method.getQuickProdutos, ({ dias = 0, limit = 0 }, context) => {
  context.demandKey(`${documentType("ped").permission}.consulta`);
  const since = new Date(Date.now() - Math.min(dias > 0 ? dias : 30, MOST_DAYS) * DAY).toISOString();
  const most = Math.min(limit > 0 ? limit : 12, 100);
  const sales = orders(context).iterate({
    match: { tipo: ["ped", "os"], situacao: ["PENDENTE", "FECHADO"] },
    conditions: [{ fieldName: "createdAt", operator: "GTE", value: since }],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: 5000,
  });
  const sold = new Map<string, number>();
  for (const { produtos = [] } of sales) {
    for (const { produtoId } of produtos) if (produtoId) sold.set(produtoId, (sold.get(produtoId) ?? 0) + 1);
  }
  const products = context.records(ProdutoSchema);
  const cards = (ids: Iterable<string>): QuickProdutoJson[] => {
    const found: QuickProdutoJson[] = [];
    for (const id of ids) {
      const product = products.find(id);
      if (!product || product.situacao === "INATIVO") continue;
      const { nome, codigoProduto: codigo, un, categoriaId, categoriaNome, primaryMedia } = product;
      found.push({
        produtoId: id,
        nome,
        codigo,
        un,
        // The usual price at the counter, also if the company sells by another list.
        valorUnitario: listPrice(context, { tipo: "ped" }, product),
        categoriaId,
        categoriaNome,
        imagemUrl: primaryMedia?.url,
      });
      if (found.length === most) break;
    }
    return found;
  };
  return {
    maisVendidos: cards([...sold].sort((a, b) => b[1] - a[1]).map(([id]) => id)),
    // A map keeps the order of insertion: the products of the newest sales come first.
    recentes: cards(sold.keys()),
  };
});
