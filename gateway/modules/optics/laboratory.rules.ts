/** Updates glasses whenever they change their stage, by a button of the sale or on the board. */
import type { OticaJson, OticaLenteContatoJson } from "#schema/pedido/optics_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { countText, formataDinheiro } from "../../../src/core/format/numbers.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { addCents, fromCents, lineTotal, toCents, type Cents } from "../../../src/core/money/money.ts";
import { LENTE_CONTATO, LENTES, paresComTrocas, RETRABALHO } from "../../../src/modules/optics/shared/block.ts";
import { resultadoConferencia } from "../../../src/modules/optics/shared/formula.ts";
import { documentLabel, documentPath, documentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { soldLines, type SoldLine } from "../../../src/modules/orders/shared/limits.ts";
import { mergedParts } from "../../../src/modules/orders/shared/merge.ts";
import { productIdOf } from "../../../src/modules/products/shared/productIdOf.ts";
import type { Context } from "../../core/context.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { digest } from "../../core/digest.ts";
import { countOfDay } from "../../core/dayNotices.ts";
import { closeMember } from "../../core/guards.ts";
import { defineEvent, mayHear, notify } from "../../core/notifications.ts";
import { pick } from "../../core/pick.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { joinSales } from "../orders/shared/joining.ts";
import { pricesNamedIn } from "../orders/shared/namedGoods.ts";
import { describedAs, goodsIn, listPrice } from "../orders/shared/lines.ts";
import { orders, withEvent } from "../orders/shared/orders.ts";
import { isOver, makeStages, storedStage } from "../orders/shared/stages.ts";
import { tellTakenBack } from "../orders/shared/takenBack.ts";
import { ensureLaboratory, laboratoryCodes } from "./pipeline.ts";
import { isCut } from "./shared/cut.ts";
import { laboratoryOrder } from "./shared/print.ts";

closeMember(PedidoSchema, "otica", "vendas.otica.consulta");

makeStages((context, { otica }, code) => {
  if (!otica?.receita?.tipo || !laboratoryCodes.includes(code)) return;
  if (!ensureLaboratory(context))
    throw invalid("As etapas do laboratório estão desativadas. Reative em Cadastros Gerais › Etapas.");
});

const ready = ["PRONTO_RETIRADA", "ENTREGUE"];
const isNowReady = ({ acompanhamento }: PedidoJson, before: PedidoJson | undefined): boolean =>
  Boolean(before) && acompanhamento?.id !== before?.acompanhamento?.id && ready.includes(acompanhamento?.code ?? "");

/** Closes a rework when the glasses are ready. */
function withReworkDone(order: PedidoJson): PedidoJson {
  const { ocorrencias = [] } = order.otica!;
  if (ocorrencias.every(({ resolvidaEm }) => resolvidaEm)) return order;
  const resolvidaEm = new Date().toISOString();
  return {
    ...order,
    otica: {
      ...order.otica,
      ocorrencias: ocorrencias.map((entry) => ({ ...entry, resolvidaEm: entry.resolvidaEm ?? resolvidaEm })),
    },
  };
}

const corrected = defineEvent({
  key: "vendas.otica.receita",
  name: "Receita mudou depois do envio",
  description: "A receita, a lente ou a armação de um pedido mudou quando os óculos já estavam sendo feitos",
  group: "vendas",
  permission: "vendas.otica.consulta",
  hasGroups: true,
});

const abandoned = defineEvent({
  key: "vendas.otica.sem_pedido",
  name: "Óculos sem pedido",
  description: "Um pedido foi cancelado, excluído ou devolvido quando os óculos já estavam sendo feitos",
  group: "vendas",
  permission: "vendas.otica.consulta",
  hasGroups: true,
});

/**
 * Lenses that nobody will fetch cost money as long as nobody stops them. Who has the paper makes them, whatever the stage says. Where the sale ends
 * as a whole, its goods are in stock again, and with them lenses that fit nobody else; those of a return are lost.
 */
function tellAbandoned(context: Context, order: PedidoJson, isWhole = true): void {
  const { name, code = "" } = order.acompanhamento ?? {};
  const isAtWork = ["NO_LABORATORIO", "MONTAGEM"].includes(code) && Boolean(order.otica?.receita?.tipo);
  const cut = isWhole ? (order.produtos?.filter((line) => isCut(order, line)) ?? []) : [];
  if (!isAtWork && !cut.length && !paperOf(context, order.id)) return;
  const makers = order.otica?.pares?.flatMap(({ laboratorio: { pessoaNome, numeroOs } = {} }) =>
    pessoaNome ? [numeroOs ? `${pessoaNome} (OS ${numeroOs})` : pessoaNome] : [],
  );
  const todo = ready.includes(code)
    ? "Confira se os óculos prontos estão na loja."
    : `O cliente não vai mais buscar. Avise ${makers?.length ? makers.join(" e ") : "quem faz as lentes"}.`;
  const names = cut.map(({ nome }) => nome).join(", ");
  notify(context, {
    event: abandoned,
    title: `${documentLabel(order)} acabou ${isAtWork || cut.length ? `com os óculos em "${name}"` : "depois de impressa a OS de laboratório"}`,
    body: names ? `${todo} Voltou ao estoque, já cortado para ele: ${names}. Dê baixa.` : todo,
    actionUrl: documentPath(order),
    priority: "PRIORITY_HIGH",
  });
}

/** Whether the customer has given back the lenses, be they made or not. */
function areBack({ otica, produtos = [], valorDevolvido = {} }: PedidoJson): boolean {
  const ids = otica?.pares?.map(({ lenteProdutoId }) => lenteProdutoId) ?? [];
  const lenses = produtos.filter(({ produtoId }) => produtoId && ids.includes(produtoId));
  return lenses.length > 0 && lenses.every(({ id }) => valorDevolvido[id!] !== undefined);
}

/** The data from which the lenses are made, as printed for the laboratory. */
const lensesOf = (order: PedidoJson): string => {
  const { olhos, pares = [], lentes } = laboratoryOrder(order);
  return JSON.stringify([
    olhos,
    pares.map(({ titulo, lente, alturas, medidas }) => [titulo, lente, alturas, medidas]),
    lentes,
  ]);
};

const framesOf = (order: PedidoJson): string =>
  JSON.stringify(laboratoryOrder(order).pares?.map(({ armacao }) => armacao));

/** What is not as the laboratory knows it, in words. */
function correctedPart(order: PedidoJson, before: PedidoJson): string {
  if (lensesOf(order) !== lensesOf(before)) return "receita ou a lente";
  return framesOf(order) === framesOf(before) ? "" : "armação";
}

/** Marks glasses that were corrected while they are being made: the laboratory must be told, and the lenses checked again. */
function withCorrection(context: Context, order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const { name, code = "" } = before?.acompanhamento ?? {};
  if (!before || isOver(order) || !laboratoryCodes.includes(code)) return order;
  const part = correctedPart(order, before);
  if (!part) return order;
  const former = new Map(before.otica?.pares?.map((par) => [par.id, par]));
  const pares = order.otica!.pares?.map((par) => {
    const was = former.get(par.id);
    const isStillRight =
      !was?.conferencia?.conferidoEm ||
      resultadoConferencia(before.otica!, was).divergencias.length > 0 ||
      !resultadoConferencia(order.otica!, par).divergencias.length;
    return isStillRight
      ? par
      : { ...par, conferencia: { ...par.conferencia, conferidoEm: undefined, conferidoPor: "" } };
  });
  if (code !== "ENTREGUE")
    notify(context, {
      event: corrected,
      title: `${documentLabel(order)}: a ${part} mudou com os óculos em "${name}"`,
      body: "As lentes foram pedidas com os dados de antes. Avise quem as faz e imprima a OS de novo.",
      actionUrl: documentPath(order),
    });
  return withEvent(
    context,
    { ...order, otica: { ...order.otica, pares } },
    "PEDIDO_EVENT_TYPE_UNSPECIFIED",
    `A ${part} mudou com os óculos em "${name}"`,
  );
}

/** The laboratory makes what it reads, so lenses and frames keep the names of the register. */
function withNames(context: Context, order: PedidoJson, before: PedidoJson | undefined): PedidoJson {
  const former = new Map(before?.otica?.pares?.map((par) => [par.id, par]));
  const name = (id: string | undefined, typed: string | undefined, was: string | undefined) => {
    const product = id ? context.records(ProdutoSchema).find(id) : undefined;
    return product ? describedAs(context, typed, product.nome, was) : typed;
  };
  const pares = order.otica!.pares?.map((par) => {
    const was = former.get(par.id);
    const [lens, frame] = [was?.lenteProdutoId === par.lenteProdutoId, was?.armacaoProdutoId === par.armacaoProdutoId];
    return {
      ...par,
      lenteDescricao: name(par.lenteProdutoId, par.lenteDescricao, lens ? was?.lenteDescricao : undefined),
      armacaoDescricao: name(par.armacaoProdutoId, par.armacaoDescricao, frame ? was?.armacaoDescricao : undefined),
    };
  });
  return { ...order, otica: { ...order.otica, pares } };
}

interface Piece {
  id?: string;
  description?: string;
}

const hasClass = (context: Context, id: string, ncm: RegExp): boolean =>
  ncm.test(onlyNumber(context.records(ProdutoSchema).find(id)?.ncm));

/** Contact lenses by their fiscal class; without any, whatever costs about as much as the dearest item may be a box of them. */
function boxesIn(context: Context, lines: readonly SoldLine[], dearest: Cents): SoldLine[] {
  const lenses = lines.filter((line) => hasClass(context, productIdOf(line), /^90013/));
  return lenses.length ? lenses : lines.filter(({ valorUnitario }) => toCents(valorUnitario) * 2 >= dearest);
}

/** Those that the register sells by the pair come in a box for each eye. */
function boxesOf(context: Context, line: SoldLine): number {
  const { un = "", nome = "" } = context.records(ProdutoSchema).find(productIdOf(line)) ?? {};
  return Number(line.quantidade ?? 0) * (/^(par|pr)$/i.test(un) || /\bpar\b/i.test(nome) ? 2 : 1);
}

/** What contact lenses cost that nobody has sold: boxes beyond those of the sale, and dearer ones that are named in their place. */
function unsoldBoxes(context: Context, lines: readonly SoldLine[], { od, oe, caixas }: OticaLenteContatoJson): Cents {
  // Who pays less than others for the same lenses has bought them all the same.
  const listed = (line: SoldLine) => context.records(ProdutoSchema).find(productIdOf(line))?.valorUnitario;
  const dearestOf = (some: readonly SoldLine[]) =>
    Math.max(
      0,
      ...some.flatMap((line) =>
        [line.valorUnitario, line.valorUnitarioOriginal, listed(line)].map((one) => toCents(one)),
      ),
    );
  const boxes = boxesIn(context, lines, dearestOf(lines));
  const price = dearestOf(boxes);
  const models = [od?.marcaModelo, oe?.marcaModelo].filter(Boolean).join("; ");
  const named = toCents(pricesNamedIn(context, [models])(models));
  const [count, sold] = [Number(caixas ?? 0) || 1, boxes.reduce((sum, line) => sum + boxesOf(context, line), 0)];
  return (
    lineTotal(fromCents(Math.max(price, named)), Math.max(0, count - sold)) +
    lineTotal(fromCents(Math.max(0, named - price)), Math.min(count, sold))
  );
}

/** What lenses and frames cost that somebody is to make or mount, beyond the sold ones. */
function unsoldIn(context: Context, order: PedidoJson, otica: OticaJson, lines: readonly SoldLine[]): Cents {
  if (otica.receita?.tipo === LENTE_CONTATO) return unsoldBoxes(context, lines, otica.lenteContato ?? {});
  const sold = new Map<string, number>();
  // Lens and frame may be sold as a kit.
  for (const { produtoId = "", quantidade, composicao } of lines)
    for (const [id, pieces] of [
      [produtoId, Number(quantidade ?? 0)] as const,
      ...goodsIn(composicao, Number(quantidade)),
    ])
      sold.set(id, (sold.get(id) ?? 0) + pieces);
  const pieces = (otica.pares ?? [])
    .flatMap((par): Piece[] => {
      const lens = { id: par.lenteProdutoId, description: par.lenteDescricao };
      // The customer's own one may have been bought here, too.
      const frame = par.armacaoPropria ? {} : { id: par.armacaoProdutoId, description: par.armacaoDescricao };
      // Glasses that have one price for both are one of the goods.
      const isWhole = lens.id === frame.id && (lens.id || (lens.description && frame.description));
      return isWhole ? [lens] : [lens, frame];
    })
    .filter(({ id, description }) => id || description);
  /** Takes one of the sold goods for the piece, and answers whether there was one. */
  const take = (id: string) => {
    const rest = (sold.get(id) ?? 0) - 1;
    sold.set(id, rest);
    return rest >= 0;
  };
  const unsold = pieces.flatMap(({ id }) => (id && !take(id) ? id : []));
  const priceOf = (id: string): Cents => {
    const product = context.records(ProdutoSchema).find(id);
    return product ? toCents(listPrice(context, order, product)) : 0;
  };
  const isLens = (id: string) => hasClass(context, id, LENTES);
  // A lens in place of the sold one, which the laboratory did not have, is missing for what it costs more.
  const missing = unsold.map((id) => {
    const instead = isLens(id) && [...sold].find(([soldId, rest]) => rest > 0 && isLens(soldId))?.[0];
    return instead && take(instead) ? Math.max(0, priceOf(id) - priceOf(instead)) : priceOf(id);
  });
  // What was only described may be any of the goods that are left.
  const others = pieces.filter(({ id }) => !id && ![...sold].some(([soldId, rest]) => rest > 0 && take(soldId)));
  const dearest = Math.max(0, ...lines.map(({ valorUnitario }) => toCents(valorUnitario)));
  return addCents(missing) + others.length * dearest;
}

/** So long after their delivery glasses are made again for nothing, and so often. */
const [GUARANTEE, REWORKS] = [90 * 86_400_000, 2];
const isMade = (code = ""): boolean => laboratoryCodes.includes(code) && !ready.includes(code);

/** How often finished glasses have gone back to be made again, whatever somebody has noted about it. */
function countReworks(context: Context, { events = [] }: PedidoJson): number {
  const stages = events
    .map(({ details }) => (JSON.parse(details || "{}") as { etapa?: string }).etapa)
    .flatMap((etapa) => storedStage(context, etapa)?.code ?? [])
    .filter((code) => laboratoryCodes.includes(code));
  return stages.filter((code, place) => isMade(code) && ready.includes(stages[place - 1] ?? "")).length;
}

const remade = defineEvent({
  key: "vendas.otica.refeitos",
  name: "Óculos feitos de novo",
  description: "Quantos óculos prontos cada colega mandou fazer de novo: no resumo da semana",
  group: "vendas",
  permission: "vendas.pedido.estorno",
});

/** New lenses for a friend could be called a rework of his old ones, or a correction. `count`: how often that was so with these. */
function tellRework(context: Context, order: PedidoJson, count: number, isPaper = false): void {
  const { otica: { pares = [] } = {}, primeiraEntrega, dataHoraFechamento } = order;
  const { user } = context.caller;
  const done = isPaper ? "imprimiu outra receita para" : "mandou fazer de novo";
  if (count && user && !context.can("vendas.pedido.estorno"))
    countOfDay(context, remade, {
      about: done,
      names: [documentLabel(order)],
      titleOf: (times) => `${user.name} ${done} ${countText(times, "par de óculos", "pares de óculos")} hoje`,
      callsFrom: Infinity,
      leastOfWeek: 1,
    });
  const since = primeiraEntrega ?? dataHoraFechamento;
  if (!since || (Date.now() - Date.parse(since) < GUARANTEE && count <= REWORKS)) return;
  const ids = new Set(pares.map(({ lenteProdutoId }) => lenteProdutoId));
  const lines = soldLines(order);
  const lenses = lines.filter(({ produtoId }) => produtoId && ids.has(produtoId));
  tellTakenBack(context, {
    what: `${documentLabel(order)}: óculos que são feitos muito depois da venda, ou mais de uma vez`,
    amount: (lenses.length ? lenses : lines).reduce((sum, { valorTotal }) => sum + toCents(valorTotal), 0),
    actionUrl: documentPath(order),
    isUsual: true,
  });
}

const PAPER = "gateway.LaboratoryPaper";
interface Paper {
  /** The dearest glasses that were printed, and who did it. */
  otica: OticaJson;
  by: string;
  /** Digest of the prescription and lenses that were printed last, and how often they were others than before. */
  lenses: string;
  others: number;
}
const paperOf = ({ store, orgId }: Context, id = "") =>
  store.get(PAPER, orgId, id)?.data as unknown as Paper | undefined;

/** What was printed of the sale, and of those that were merged into it. */
const papersOf = (context: Context, order: PedidoJson): Paper[] =>
  [order.id, ...mergedParts(order).map(({ pedidoId }) => pedidoId)].flatMap((id) => paperOf(context, id) ?? []);

/**
 * What is made or mounted, and nobody has sold. The laboratory works by its paper, so what was printed counts as well, whatever
 * stands in the order by now.
 */
function unsoldPieces(context: Context, order: PedidoJson, papers = papersOf(context, order)): Cents {
  const { situacao, acompanhamento, otica } = order;
  if (situacao === "CANCELADO") return 0;
  const isThere = laboratoryCodes.includes(acompanhamento?.code ?? "");
  const printed = isThere || situacao === "FECHADO" ? papers.map((paper) => paper.otica) : [];
  const ordered = [...(isThere && otica?.receita?.tipo ? [otica] : []), ...printed];
  return Math.max(0, ...ordered.map((one) => unsoldIn(context, order, one, soldLines(order))));
}

/** Lenses are ordered one by one, so no count of the stock would miss them. What was printed is told of whoever has printed it. */
function tellUnsold(context: Context, order: PedidoJson, amount: Cents): void {
  if (amount <= 0) return;
  const what = `${documentLabel(order)}: lentes ou armações que ele não cobra`;
  const [paper] = papersOf(context, order);
  const printer = context.users.find(paper?.by ?? "");
  const by = printer && !mayHear(context, "vendas.pedido.estorno", printer) ? printer : undefined;
  // Some sell contact lenses by the pair, and order them by the box. A paper may be printed anew after a correction.
  const isUsual = order.otica?.receita?.tipo === LENTE_CONTATO || Boolean(paper);
  tellTakenBack(context, { what, amount, actionUrl: documentPath(order), isUsual, by });
}

/** Keeps what was printed for the laboratory. Another prescription may make another pair. */
function keepPaper(context: Context, order: PedidoJson): void {
  const { store, orgId } = context;
  const { id = "", otica } = order;
  // The paper of a quote says that nothing is to be made by it.
  if (!otica?.receita?.tipo || documentType(order.tipo).isOffer) return;
  const pares = otica.pares?.map((par) =>
    pick(par, ["lenteProdutoId", "lenteDescricao", "armacaoProdutoId", "armacaoDescricao", "armacaoPropria"]),
  );
  const printed = { receita: { tipo: otica.receita.tipo }, pares, lenteContato: otica.lenteContato };
  // Heights and frames are measured and chosen later, for the same pair.
  const { olhos, pares: pairs = [], lentes } = laboratoryOrder(order);
  const lenses = digest(JSON.stringify([olhos, pairs.map(({ lente }) => lente), lentes]));
  const known = paperOf(context, id);
  const others = known ? known.others + (known.lenses === lenses ? 0 : 1) : 0;
  const worthOf = (one: OticaJson) => unsoldIn(context, order, one, []);
  const own = { otica: printed, by: context.caller.user?.id ?? "" };
  const dearest = known && worthOf(known.otica) > worthOf(printed) ? known : own;
  const paper: Paper = { otica: dearest.otica, by: dearest.by, lenses, others };
  const more = unsoldPieces(context, order, [paper]) - unsoldPieces(context, order);
  context.transaction(() => {
    store.put(PAPER, orgId, { id, data: paper as unknown as JsonObject });
    tellUnsold(context, order, more);
    if (others > (known?.others ?? 0)) tellRework(context, order, others, true);
  });
}

/** Glasses leave once they are paid, and with them their rework, where the customer was to pay for that. */
function demandPaid(context: Context, order: PedidoJson): void {
  const missing = (text: string) => new Refusal(409, "FALTA_RECEBER", text);
  if (Number(order.divida ?? 0) > 0) throw missing(`Falta receber ${formataDinheiro(order.divida)} do cliente.`);
  const origemId = order.otica!.ocorrencias?.flatMap(({ id = [] }) => id) ?? [];
  const charge = origemId.length
    ? orders(context).first({ match: { origem: RETRABALHO, origemId, situacao: "PENDENTE" } })
    : undefined;
  if (!charge) return;
  const label = documentLabel(charge);
  throw missing(
    Number(charge.divida ?? 0) > 0
      ? `Falta receber ${formataDinheiro(charge.divida)} do cliente pelo retrabalho (${label}).`
      : `${label} cobra o retrabalho, e ainda está sem valor. Inclua nele o que o cliente paga, ou exclua-o.`,
  );
}

joinSales("laboratory", {
  prescribed: keepPaper,
  check(context, order, before) {
    const { receita, pares = [] } = order.otica ?? {};
    if (!receita?.tipo) return;
    const hasLenses = pares.some(({ lenteProdutoId, lenteDescricao }) => lenteProdutoId || lenteDescricao);
    if (receita.tipo !== LENTE_CONTATO && hasLenses) ensureLaboratory(context);
    if (isNowReady(order, before) && order.acompanhamento?.code === "ENTREGUE") demandPaid(context, order);
  },
  complete: (context, order, before) => {
    if (!order.otica?.receita?.tipo) return order;
    const pares = before ? paresComTrocas(order, before) : order.otica.pares;
    const exchanged = withNames(context, { ...order, otica: { ...order.otica, pares } }, before);
    const own = withCorrection(context, exchanged, before);
    return isNowReady(own, before) ? withReworkDone(own) : own;
  },
  stored: (context, order, before) => {
    tellUnsold(context, order, unsoldPieces(context, order) - (before ? unsoldPieces(context, before) : 0));
    if (before && isMade(order.acompanhamento?.code) && !isMade(before.acompanhamento?.code))
      tellRework(context, order, countReworks(context, order));
    // Finished glasses are given back at the counter.
    const isMissed = before && !ready.includes(before.acompanhamento?.code ?? "");
    if (isMissed && areBack(order) && !areBack(before)) tellAbandoned(context, before, false);
  },
  // Merged documents go on by themselves when the one that they had become ends.
  changed: (context, order, before) => {
    if (before && order.situacao === "CANCELADO" && !mergedParts(order).length) tellAbandoned(context, before);
  },
  remove: (context, order) => {
    if (!isOver(order) && !mergedParts(order).length) tellAbandoned(context, order);
  },
});
