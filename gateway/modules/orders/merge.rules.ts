/** Several pending documents of one customer become one. What was paid moves along, and is not booked again. */
import type { OrdemServicoJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { documentLabel, documentType, isDocumentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { headerMembers } from "../../../src/modules/orders/shared/header.ts";
import { limitsOfOrder, lowerOf } from "../../../src/modules/orders/shared/limits.ts";
import { mergeProblem } from "../../../src/modules/orders/shared/merge.ts";
import { grossCents } from "../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { joinedCents } from "../contracts/shared/contract.ts";
import { passFiles } from "../files/shared/ownerFiles.ts";
import { sentNotes } from "./shared/cancel.ts";
import { joinedDiscounts, withDiscounts } from "./shared/discounts.ts";
import { ofOneDocument } from "./shared/documents.ts";
import { numbered } from "./shared/lines.ts";
import { linkTo } from "./linked.ts";
import { changeOrder, createOrder, demandRight, readOrder, storeOrder, tellPages, withEvent } from "./shared/orders.ts";
import { demandNoPendingRelease, joined } from "./releases.ts";
import { firstStage, storedStage } from "./shared/stages.ts";
import { purchaseOf } from "./shared/purchase.ts";
import { stepsOf } from "./shared/joining.ts";
import { joinLines } from "./shared/ownLines.ts";
import { isBrought } from "../stock/shared/whereabouts.ts";

/** A payment link for a part would never close the whole; what was noted of all of them is brought together. */
const OWN = new Set<string>([...ofOneDocument, "transactionsOnline", "obs", "tags"]);

const isEmpty = (value: unknown): boolean =>
  value == null ||
  value === "" ||
  value === 0 ||
  value === false ||
  (typeof value === "object" && Object.values(value).every(isEmpty));

const machineText = ["defeitoReclamado", "acessorios", "parecerTecnico", "observacoesInternas"] as const;

/** One machine stands on top; what was said of the others is told with their names. */
function machinesOf(sources: readonly PedidoJson[]): OrdemServicoJson | undefined {
  const all = sources.flatMap(({ os }) => (os && !isEmpty(os) ? os : []));
  const nameOf = ({ tipoObjetoNome, marcaNome, modelo, numeroSerie }: OrdemServicoJson) =>
    [tipoObjetoNome, marcaNome, modelo, numeroSerie].filter(Boolean).join(" ");
  if (new Set(all.map(nameOf)).size < 2) return all[0];
  const joined = machineText.map((member) => {
    const texts = all.flatMap((os) =>
      os[member]?.trim() || member === "defeitoReclamado"
        ? [nameOf(os), os[member]?.trim()].filter(Boolean).join(": ")
        : [],
    );
    return [member, texts.join("\n")];
  });
  return { ...all[0], ...Object.fromEntries(joined) };
}

/** The first document's header, with what only the others say. */
function headerOf(sources: readonly PedidoJson[]): PedidoJson {
  const members = headerMembers
    .filter((name) => !OWN.has(name))
    .flatMap((name) => {
      const source = sources.find((order) => !isEmpty(order[name]));
      return source ? [[name, source[name]]] : [];
    });
  const first = sources.find(({ delivery }) => !isEmpty(delivery));
  const tags = new Map(sources.flatMap(({ tags: own = [] }) => own.map((tag) => [tag.value, tag])));
  // The customer was told a day for each part: the nearest one binds.
  const nearest = (name: "validade" | "previsaoEntrega") => sources.flatMap((order) => order[name] || []).toSorted()[0];
  return {
    ...Object.fromEntries(members),
    os: machinesOf(sources),
    customerPurchase: purchaseOf(sources),
    tags: [...tags.values()],
    obs: [...new Set(sources.map(({ obs = "" }) => obs.trim()).filter(Boolean))].join("\n").slice(0, 5000),
    // What was delivered of it, trucks go on telling.
    ...(first?.delivery && { delivery: { ...first.delivery, statusHistory: [] } }),
    dataHoraEntrega: sources.every(({ dataHoraEntrega }) => dataHoraEntrega)
      ? sources
          .flatMap(({ dataHoraEntrega = [] }) => dataHoraEntrega)
          .toSorted()
          .at(-1)
      : undefined,
    validade: nearest("validade"),
    previsaoEntrega: nearest("previsaoEntrega"),
  };
}

/** The whole would count as delivered or as waiting, and either is wrong for one of them. Trucks tell what they have brought. */
function demandSameDelivery(context: Context, sources: readonly PedidoJson[]): void {
  const byHand = sources.find((order) => order.dataHoraEntrega && !isBrought(context, order));
  const waiting = sources.find(({ dataHoraEntrega }) => !dataHoraEntrega);
  if (byHand && waiting)
    throw invalid(
      `${documentLabel(byHand)} já foi entregue, e ${documentLabel(waiting)} ainda não. Deixe o que foi entregue fora da mesclagem.`,
      "ids",
    );
}

function demandMergeable(context: Context, tipo: string, sources: readonly PedidoJson[], pessoaId: string): void {
  const { plural } = documentType(tipo);
  // One document has one prescription.
  if (sources.filter(({ otica }) => otica?.receita?.tipo).length > 1)
    throw invalid("Só um dos documentos mesclados pode ter receita de ótica.", "ids");
  let customer = pessoaId;
  for (const order of sources) {
    if (order.tipo !== tipo)
      throw invalid(
        `${documentLabel(order)} é de outro tipo. Só é possível mesclar ${plural.toLowerCase()} entre si.`,
        "ids",
      );
    const problem = mergeProblem(order, customer);
    if (problem) throw invalid(`${documentLabel(order)}: ${problem}`, "ids");
    customer ||= order.pessoa?.id ?? "";
    const [note] = sentNotes(order);
    if (note)
      throw invalid(
        `${documentLabel(order)} tem a ${note} emitida e não pode ser mesclad${documentType(tipo).artigo}.`,
        "ids",
      );
    const stage = storedStage(context, order.acompanhamento?.id);
    if (stage?.locked)
      throw invalid(`${documentLabel(order)} está na etapa "${stage.name}", que trava o documento.`, "ids");
    demandNoPendingRelease(context, order);
  }
  // One contract has one rhythm: what is paid once a year would be charged each month.
  const rhythms = new Set(
    sources.map(
      ({ contract }) => contract && [contract.type, contract.recurrenceType, contract.recurrenceIncrement || 1].join(),
    ),
  );
  if (tipo === "TIPO_CONTRACT" && rhythms.size > 1)
    throw invalid("Só contratos com a mesma recorrência podem ser mesclados.", "ids");
  if (new Set(sources.map(({ contract }) => Boolean(contract?.courtesy))).size > 1)
    throw invalid("Um contrato de cortesia não pode ser mesclado com um que é cobrado.", "ids");
  if (new Set(sources.map(({ tipoMoeda }) => tipoMoeda || "BRL")).size > 1)
    throw invalid("Os documentos escolhidos estão em moedas diferentes.", "ids");
}

/** What was let pass in one of them is let pass in the whole; the one that reaches furthest says by whom. */
function releaseOf(sources: readonly PedidoJson[]): PedidoJson["liberacao"] {
  const known = sources
    .flatMap((source) => source.liberacao ?? [])
    .toSorted((a, b) => Number(b.descontoPercentual ?? 0) - Number(a.descontoPercentual ?? 0));
  return known[0] && known.slice(1).reduce((all, more) => ({ ...all, ...joined(all, more) }), known[0]);
}

/** Contracts that were merged go on in the new one, and nowhere else. */
const continued = (order: PedidoJson, recurrenceCreatedId: string, numero?: unknown): PedidoJson =>
  order.tipo === "TIPO_CONTRACT"
    ? {
        ...order,
        contract: { ...order.contract, recurrenceCreatedId, recurrenceCreatedNumber: numero ? String(numero) : "" },
      }
    : order;

/** A contract of its own, which begins with the days of the first one, and settles what all of them have left. */
function joinedTerms(context: Context, sources: readonly PedidoJson[]): PedidoJson["contract"] {
  const { firstId: _1, renewalNumber: _2, balance: _3, servicesChange: _4, ...terms } = sources[0]!.contract!;
  const end = dayOf(terms.recurrenceDueDate!);
  const left = sources.reduce((sum, source) => sum + joinedCents(context, source, end), 0);
  return { ...terms, proporcional: fromCents(left) };
}

/** The strictest of those by which they were written. */
const limitsOf = (sources: readonly PedidoJson[]): PedidoJson["limites"] => {
  const kept = sources.flatMap(({ limites }) => limites ?? []);
  return kept.length === sources.length
    ? kept.map((limites) => limitsOfOrder({ limites }, undefined)).reduce(lowerOf)
    : undefined;
};

rule(PedidoToolsService.method.mescla, ({ tipo = "", ids = [], pessoaId = "" }, context) => {
  if (!isDocumentType(tipo)) throw invalid("Tipo de documento não informado", "tipo");
  demandRight(context, { tipo }, "cria");
  const wanted = [...new Set(ids)];
  if (wanted.length < 2) throw invalid("Escolha pelo menos dois documentos para mesclar.", "ids");
  const pedido = context.transaction(() => {
    const stored = wanted.map((id) => readOrder(context, id, "altera"));
    demandMergeable(context, tipo, stored, pessoaId);
    demandSameDelivery(context, stored);
    const lines = joinLines(stored);
    const { sources } = lines;
    const id = newId();
    const contract = tipo === "TIPO_CONTRACT" ? joinedTerms(context, sources) : undefined;
    // The goods of the sources are back before they leave for the new document, so that the last piece can be in both.
    for (const source of sources) {
      changeOrder(context, source.id!, (order) =>
        withEvent(
          context,
          { ...continued(order, id), situacao: "USADO EM MESCLAGEM", mesclagemId: id, pagamentos: [], files: [] },
          "PEDIDO_EVENT_TYPE_MERGED",
          "Usado em mesclagem",
        ),
      );
    }
    const sum = (member: "acrescimoValor" | "valorFrete") =>
      fromCents(sources.reduce((total, order) => total + toCents(order[member]), 0));
    const rates = new Set(sources.map(({ acrescimoPercentual = 0 }) => Number(acrescimoPercentual)));
    const header = headerOf(sources);
    const asOne: PedidoJson = {
      ...header,
      ...(contract && { contract }),
      id,
      tipo,
      // Glasses that are being made go on from where they are.
      acompanhamento: sources.find(({ otica }) => otica?.receita?.tipo)?.acompanhamento ?? firstStage(context, tipo),
      produtos: numbered(
        sources.flatMap(({ produtos = [] }) => produtos.map((line) => ({ ...line, stockDecreaseApplied: false }))),
      ),
      servicos: numbered(sources.flatMap(({ servicos = [] }) => servicos)),
      alteracoes: sources.flatMap(({ alteracoes = [] }) => alteracoes),
      // Of a document that cost nothing the rest of its discount takes nothing off the others.
      descontoValor: fromCents(
        sources.reduce((total, order) => total + Math.min(toCents(order.descontoValor), grossCents(order)), 0),
      ),
      acrescimoValor: sum("acrescimoValor"),
      acrescimoPercentual: rates.size === 1 ? [...rates][0] : 0,
      acrescimoFixo: sources.some(({ acrescimoFixo }) => acrescimoFixo),
      valorFrete: sum("valorFrete"),
      ...joinedDiscounts(sources),
      liberacao: releaseOf(sources),
      limites: limitsOf(sources),
      // The coupon's uses pass on by these.
      pedidosVinculados: sources.map((source) => linkTo(source, source)),
    };
    const created = createOrder(context, withDiscounts(context, asOne, asOne), lines.formerOf);
    // The money was booked when it came in, so what follows payments hears nothing of them here.
    const paid = { ...created, pagamentos: sources.flatMap(({ pagamentos = [] }) => pagamentos) };
    for (const source of sources) {
      passFiles(context, source.id!, id);
      if (tipo === "TIPO_CONTRACT")
        changeOrder(context, source.id!, (order) => continued(order, id, created.numero), { right: null });
    }
    const text = `Mesclagem de ${sources.map((source) => documentLabel(source)).join(", ")}`;
    const files = sources.flatMap((source) => source.files ?? []);
    // Trucks first: stock follows from where the goods are.
    for (const follow of stepsOf("merged", created)) follow(context, stored, created, lines);
    const whole = withEvent(context, { ...paid, files }, "PEDIDO_EVENT_TYPE_MERGED", text);
    return storeOrder(context, whole, paid, undefined, lines.formerOf);
  });
  tellPages(context, pedido);
  return { pedido };
});
