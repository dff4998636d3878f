/** Merges pending documents of one customer into one. Payments move along, and are not booked again. */
import { PedidoSchema, type OrdemServicoJson, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PedidoToolsService } from "#schema/pedido/tools_pb.js";
import { foldWords } from "../../../src/core/format/text.ts";
import { dayOf, dayText, today } from "../../../src/core/money/days.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";
import { instructionsOf } from "../../../src/modules/orders/shared/deliveryRows.ts";
import { documentLabel, documentType, isDocumentType } from "../../../src/modules/orders/shared/documentTypes.ts";
import { headerMembers } from "../../../src/modules/orders/shared/header.ts";
import { limitsOfOrder, lowerOf } from "../../../src/modules/orders/shared/limits.ts";
import { mergedParts, mergeProblem } from "../../../src/modules/orders/shared/merge.ts";
import { grossCents } from "../../../src/modules/orders/shared/totals.ts";
import { isControlled } from "../../../src/modules/tax/shared/farmaciaOpcoes.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { followRecords, newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { joinedCents } from "../contracts/shared/contract.ts";
import { filesOf, passFiles } from "../files/shared/ownerFiles.ts";
import { sentNotes } from "./shared/cancel.ts";
import { joinedDiscounts, withDiscounts } from "./shared/discounts.ts";
import { ofOneDocument } from "./shared/documents.ts";
import { numbered } from "./shared/lines.ts";
import { linkTo } from "./linked.ts";
import {
  changeOrder,
  createOrder,
  demandRight,
  orders,
  readOrder,
  storeOrder,
  tellPages,
  withEvent,
  withOwnSellers,
} from "./shared/orders.ts";
import { demandNoPendingRelease, joined } from "./releases.ts";
import { earliestStage, firstStage, storedStage } from "./shared/stages.ts";
import { purchaseOf } from "./shared/purchase.ts";
import { withDueFee } from "./shared/serviceFee.ts";
import { joinSales, stepsOf } from "./shared/joining.ts";
import { machineName } from "./shared/machines.ts";
import { joinLines } from "./shared/ownLines.ts";
import { seenTogether } from "./shared/seenTotals.ts";
import { partsOf, reopenParts, returnFiles } from "./shared/separate.ts";
import { isBrought } from "../stock/shared/whereabouts.ts";

/** Members that are not copied: a payment link covers only a part of the new total; notes and tags are joined separately. */
const OWN = new Set<string>([...ofOneDocument, "transactionsOnline", "obs", "tags"]);

const isEmpty = (value: unknown): boolean =>
  value == null ||
  value === "" ||
  value === 0 ||
  value === false ||
  (typeof value === "object" && Object.values(value).every(isEmpty));

const machineText = ["defeitoReclamado", "acessorios", "parecerTecnico", "observacoesInternas"] as const;

const machinesIn = (sources: readonly PedidoJson[]) => sources.flatMap(({ os }) => (os && !isEmpty(os) ? os : []));
const areMany = (sources: readonly PedidoJson[]) => new Set(machinesIn(sources).map(machineName)).size > 1;

/** Where service orders are on several machines, each line says on which it is. */
function withMachines(sources: readonly PedidoJson[]): readonly PedidoJson[] {
  if (!areMany(sources)) return sources;
  return sources.map((order) => {
    const machine = machineName(order.os);
    const named = <Line extends { observacao?: string }>(lines: readonly Line[] = []) =>
      lines.map((line) => ({
        ...line,
        observacao: [machine, line.observacao].filter(Boolean).join("\n").slice(0, 2000),
      }));
    return { ...order, produtos: named(order.produtos), servicos: named(order.servicos) };
  });
}

/** Where sales of several days are joined, such as a firm's lunches, each item says of which day it was. What is still to come has none. */
function withDays(sources: readonly PedidoJson[]): readonly PedidoJson[] {
  const dayIn = ({ dataHoraEntrega, previsaoEntrega, createdAt }: PedidoJson) =>
    dayOf((dataHoraEntrega ?? previsaoEntrega ?? createdAt)!);
  // Guests who sit at their tables past midnight have one evening.
  const isMeant = sources.every(
    (order) => order.tipo === "ped" && !order.consumptionControl?.number && dayIn(order) <= today(),
  );
  if (!isMeant || new Set(sources.map(dayIn)).size < 2) return sources;
  return sources.map((order) => ({
    ...order,
    produtos: order.produtos?.map((line) => ({
      ...line,
      obs: [dayText(dayIn(order)).slice(0, 5), line.obs].filter(Boolean).join(" ").slice(0, 2000),
    })),
  }));
}

/** Joins the data of service orders on several machines: the first is the main one, and texts on the others begin with their names. */
function machinesOf(sources: readonly PedidoJson[]): OrdemServicoJson | undefined {
  const all = machinesIn(sources);
  if (!areMany(sources)) return all[0];
  const joined = machineText.map((member) => {
    const texts = all.flatMap((os) =>
      os[member]?.trim() || member === "defeitoReclamado"
        ? [machineName(os), os[member]?.trim()].filter(Boolean).join(": ")
        : [],
    );
    return [member, texts.join("\n")];
  });
  return { ...all[0], ...Object.fromEntries(joined) };
}

/**
 * A warranty of the whole document goes before that of its items. Where the documents differ, each item keeps what its customer
 * was promised.
 */
function withOwnWarranties(sources: readonly PedidoJson[]): readonly PedidoJson[] {
  const termsOf = ({ diasGarantia = 0, dataFimGarantia }: PedidoJson) => ({ diasGarantia, dataFimGarantia });
  if (new Set(sources.map((order) => JSON.stringify(termsOf(order)))).size < 2) return sources;
  return sources.map((order) => {
    const terms = termsOf(order);
    const promised = <Line extends object>(lines: readonly Line[] = []) =>
      isEmpty(terms) ? [...lines] : lines.map((line) => ({ ...line, ...terms }));
    return {
      ...order,
      diasGarantia: 0,
      dataFimGarantia: undefined,
      produtos: promised(order.produtos),
      servicos: promised(order.servicos),
    };
  });
}

const sellerOf = (sources: readonly PedidoJson[]) => sources.find(({ vendedor }) => !isEmpty(vendedor))?.vendedor?.id;

/** Header of the merged document: that of the first one, completed from the others. */
function headerOf(sources: readonly PedidoJson[]): PedidoJson {
  const members = headerMembers
    .filter((name) => !OWN.has(name))
    .flatMap((name) => {
      const source = sources.find((order) => !isEmpty(order[name]));
      return source ? [[name, source[name]]] : [];
    });
  const first = sources.find(({ delivery }) => !isEmpty(delivery));
  const tags = new Map(sources.flatMap(({ tags: own = [] }) => own.map((tag) => [tag.value, tag])));
  const texts = (of: (order: PedidoJson) => string | undefined) =>
    [...new Set(sources.map((order) => of(order)?.trim()).filter(Boolean))].join("\n");
  const deliveryInstructions = texts(({ delivery }) => instructionsOf(delivery)).slice(0, 1000);
  // The earliest date that the customer was promised.
  const nearest = (name: "validade" | "previsaoEntrega") => sources.flatMap((order) => order[name] || []).toSorted()[0];
  return {
    ...Object.fromEntries(members),
    os: machinesOf(sources),
    customerPurchase: purchaseOf(sources),
    tags: [...tags.values()],
    obs: texts(({ obs }) => obs).slice(0, 5000),
    // Start without a delivery history: the trips of the trucks write it anew.
    ...(first?.delivery && { delivery: { ...first.delivery, deliveryInstructions, statusHistory: [] } }),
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

/** Where the goods go: to an address of the document's own, else to the customer's. */
function destinationOf({ delivery, pessoa = {} }: PedidoJson): string {
  const { address, number, city } = delivery?.address ?? {};
  const place = address ? [address, number, city] : [pessoa.endEndereco, pessoa.endNumero, pessoa.endCidade];
  return foldWords(place.filter(Boolean).join(" "));
}

/**
 * Refuses documents whose goods go to different places, and delivered ones with undelivered ones, unless trucks brought the goods, whose trips
 * tell what was delivered.
 */
function demandSameDelivery(context: Context, sources: readonly PedidoJson[]): void {
  const byHand = sources.find((order) => order.dataHoraEntrega && !isBrought(context, order));
  const waiting = sources.find(({ dataHoraEntrega }) => !dataHoraEntrega);
  if (byHand && waiting)
    throw invalid(
      `${documentLabel(byHand)} já foi entregue, e ${documentLabel(waiting)} ainda não. Deixe o que foi entregue fora da mesclagem.`,
      "ids",
    );
  // A contract brings its things once, and goes on wherever they are.
  const open = sources.filter(({ tipo, dataHoraEntrega }) => tipo !== "TIPO_CONTRACT" && !dataHoraEntrega);
  const places = new Set(open.flatMap((order) => destinationOf(order) || []));
  if (places.size > 1 && open.some(({ delivery }) => delivery?.address?.address))
    throw invalid(
      "Os documentos escolhidos têm endereços de entrega diferentes. Se tudo vai para um só lugar, deixe o mesmo endereço em todos e mescle de novo.",
      "ids",
    );
}

function demandMergeable(context: Context, tipo: string, sources: readonly PedidoJson[], pessoaId: string): void {
  const { plural } = documentType(tipo);
  // One document has one prescription.
  if (sources.filter(({ otica }) => otica?.receita?.tipo).length > 1)
    throw invalid("Só um dos documentos mesclados pode ter receita de ótica.", "ids");
  // Each medicine is reported to the authority with the prescription of its document.
  if (sources.filter(({ produtos }) => produtos?.some(isControlled)).length > 1)
    throw invalid("Só um dos documentos mesclados pode ter medicamentos com receita.", "ids");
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
  const differ = (factOf: (order: PedidoJson) => unknown) => new Set(sources.map(factOf)).size > 1;
  // Contracts with different billing periods cannot be merged: a yearly fee would be charged monthly.
  const rhythmOf = ({ contract }: PedidoJson) =>
    contract && [contract.type, contract.recurrenceType, contract.recurrenceIncrement || 1].join();
  if (tipo === "TIPO_CONTRACT" && differ(rhythmOf))
    throw invalid("Só contratos com a mesma recorrência podem ser mesclados.", "ids");
  // The header names one professional, who gets the share. A day that is cancelled finds its payment by the authorization.
  const servedIn = ({ partnership = {} }: PedidoJson) =>
    [partnership.partnershipId, partnership.professionalId, partnership.dependentId].join();
  if (tipo === "TIPO_AUTHORIZATION" && (sources.some(({ agendaEventId }) => agendaEventId) || differ(servedIn)))
    throw invalid(
      'Só autorizações do mesmo convênio e profissional, e sem horário marcado, podem ser mescladas. Para receber várias de uma vez, use "Receber autorizações escolhidas".',
      "ids",
    );
  // Limits, odometer and the customer's statement follow the one vehicle that the header names.
  const vehicles = sources.flatMap(({ postoVeiculoId, postoPlaca }) => postoVeiculoId || postoPlaca || []);
  if (new Set(vehicles).size > 1)
    throw invalid("Os documentos escolhidos são de veículos diferentes. Receba-os juntos, sem mesclar.", "ids");
  if (differ(({ contract }) => Boolean(contract?.courtesy)))
    throw invalid("Um contrato de cortesia não pode ser mesclado com um que é cobrado.", "ids");
  if (differ(({ tipoMoeda }) => tipoMoeda || "BRL"))
    throw invalid("Os documentos escolhidos estão em moedas diferentes.", "ids");
}

/** Joins the approvals of discounts; the name is that of the one for the largest discount. */
function releaseOf(sources: readonly PedidoJson[]): PedidoJson["liberacao"] {
  const known = sources
    .flatMap((source) => source.liberacao ?? [])
    .toSorted((a, b) => Number(b.descontoPercentual ?? 0) - Number(a.descontoPercentual ?? 0));
  return known[0] && known.slice(1).reduce((all, more) => ({ ...all, ...joined(all, more) }), known[0]);
}

/** Ends a merged contract, which goes on in the new one. */
const continued = (order: PedidoJson, recurrenceCreatedId: string, numero?: unknown): PedidoJson =>
  order.tipo === "TIPO_CONTRACT"
    ? {
        ...order,
        contract: { ...order.contract, recurrenceCreatedId, recurrenceCreatedNumber: numero ? String(numero) : "" },
      }
    : order;

/** Terms of the merged contract: it starts with the dates of the first one, and settles the remaining days of all. */
function joinedTerms(context: Context, sources: readonly PedidoJson[]): PedidoJson["contract"] {
  const {
    firstId: _1,
    renewalNumber: _2,
    balance: _3,
    servicesChange: _4,
    acertado: _5,
    ...terms
  } = sources[0]!.contract!;
  const end = dayOf(terms.recurrenceDueDate!);
  const left = sources.reduce((sum, source) => sum + joinedCents(context, source, end), 0);
  return { ...terms, proporcional: fromCents(left) };
}

/** The strictest discount limits of the merged documents. */
const limitsOf = (sources: readonly PedidoJson[]): PedidoJson["limites"] => {
  const kept = sources.flatMap(({ limites }) => limites ?? []);
  return kept.length === sources.length
    ? kept.map((limites) => limitsOfOrder({ limites }, undefined)).reduce(lowerOf)
    : undefined;
};

function giveBack(context: Context, merged: PedidoJson): void {
  returnFiles(context, merged);
  const parts = partsOf(context, merged).map(({ part }) => part);
  if (parts.length) for (const follow of stepsOf("separated", merged)) follow(context, merged, parts);
}

joinSales("merges", {
  cancel: (context, order) => (giveBack(context, order), order),
  remove: giveBack,
  changed: (context, order, before) => {
    if (order.situacao === "CANCELADO" && before)
      reopenParts(context, { ...order, pagamentos: before.pagamentos }, "cancelad");
  },
});

followRecords((store, { typeName }, { org, id, action }) => {
  if (typeName !== PedidoSchema.typeName || action !== "RESTORE") return;
  const context = new Context(store, { orgId: org });
  const order = orders(context).get(id);
  if (mergedParts(order).length && order.situacao !== "CANCELADO" && !partsOf(context, order).length)
    throw invalid(`Os documentos que formavam ${documentLabel(order)} foram reabertos. Mescle-os de novo.`);
});

/** All become one at once, and everybody else waits meanwhile. */
const MOST = 200;

rule(PedidoToolsService.method.mescla, ({ tipo = "", ids = [], pessoaId = "" }, context) => {
  if (!isDocumentType(tipo)) throw invalid("Tipo de documento não informado", "tipo");
  demandRight(context, { tipo }, "cria");
  const wanted = [...new Set(ids)];
  if (wanted.length < 2) throw invalid("Escolha pelo menos dois documentos para mesclar.", "ids");
  if (wanted.length > MOST) throw invalid(`Mescle no máximo ${MOST} documentos de uma vez.`, "ids");
  const pedido = context.transaction(() => {
    const stored = wanted.map((id) => readOrder(context, id, "altera"));
    demandMergeable(context, tipo, stored, pessoaId);
    demandSameDelivery(context, stored);
    const lines = joinLines(stored);
    // Each table's fee is on what it has had itself, and not on the other documents.
    const withFees = lines.sources.map((source) => withDueFee(context, source));
    const sources = withDays(withMachines(withOwnWarranties(withOwnSellers(withFees, sellerOf(withFees)))));
    const id = newId();
    const contract = tipo === "TIPO_CONTRACT" ? joinedTerms(context, sources) : undefined;
    // Return the goods to stock first, so that the last piece is available for the new document.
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
    const sum = (member: "acrescimoValor" | "valorFrete" | "valorNotas") =>
      fromCents(sources.reduce((total, order) => total + toCents(order[member]), 0));
    const rates = new Set(sources.map(({ acrescimoPercentual = 0 }) => Number(acrescimoPercentual)));
    const header = headerOf(sources);
    const { consumptionControl } = header;
    const asOne: PedidoJson = {
      ...header,
      // Without a common rate, the sum of the fees stays as it is.
      ...(consumptionControl && rates.size > 1 && { consumptionControl: { ...consumptionControl, semTaxa: true } }),
      ...(contract && { contract }),
      id,
      tipo,
      // Keep the stage of glasses that are being made.
      acompanhamento:
        sources.find(({ otica }) => otica?.receita?.tipo)?.acompanhamento ??
        earliestStage(context, sources) ??
        firstStage(context, tipo),
      produtos: numbered(
        sources.flatMap(({ produtos = [] }) => produtos.map((line) => ({ ...line, stockDecreaseApplied: false }))),
      ),
      servicos: numbered(sources.flatMap(({ servicos = [] }) => servicos)),
      alteracoes: sources.flatMap(({ alteracoes = [] }) => alteracoes),
      producaoRetirada: sources.flatMap(({ producaoRetirada = [] }) => producaoRetirada),
      // A discount counts at most up to the total of its own document.
      descontoValor: fromCents(
        sources.reduce((total, order) => total + Math.min(toCents(order.descontoValor), grossCents(order)), 0),
      ),
      acrescimoValor: sum("acrescimoValor"),
      acrescimoPercentual: rates.size === 1 ? [...rates][0] : 0,
      acrescimoFixo: sources.some(({ acrescimoFixo }) => acrescimoFixo),
      valorFrete: sum("valorFrete"),
      // What was paid or given because of former notes goes along.
      valorNotas: sum("valorNotas"),
      ...joinedDiscounts(sources),
      liberacao: releaseOf(sources),
      limites: limitsOf(sources),
      totalVisto: seenTogether(context, stored),
      primeiraEntrega: sources.flatMap(({ primeiraEntrega }) => primeiraEntrega ?? [])[0],
      // Coupons find their former uses by these links.
      pedidosVinculados: sources.map((source) => ({
        ...linkTo(source, source),
        pagamentoIds: source.pagamentos?.flatMap((payment) => payment.id ?? []),
        arquivoIds: filesOf(context, source.id!).map((file) => file.id!),
      })),
    };
    const created = createOrder(context, withDiscounts(context, asOne, asOne), lines.formerOf);
    // Add the payments without the steps that follow a payment: they were booked when they were received.
    const paid = { ...created, pagamentos: sources.flatMap(({ pagamentos = [] }) => pagamentos) };
    for (const source of sources) {
      passFiles(context, source.id!, id);
      if (tipo === "TIPO_CONTRACT")
        changeOrder(context, source.id!, (order) => continued(order, id, created.numero), { right: null });
    }
    const text = `Mesclagem de ${sources.map((source) => documentLabel(source)).join(", ")}`;
    const files = sources.flatMap((source) => source.files ?? []);
    // Update the trucks first: stock depends on where the goods are.
    for (const follow of stepsOf("merged", created)) follow(context, stored, created, lines);
    // If the merge is undone, what was made or loaded for a line finds it by the id that it has now.
    for (const { id = "" } of stored) {
      const part = orders(context).get(id);
      const renamed = lines.renamed(part);
      if (renamed !== part) orders(context).update(id, renamed, { version: false });
    }
    const whole = withEvent(context, { ...paid, files }, "PEDIDO_EVENT_TYPE_MERGED", text);
    return storeOrder(context, whole, paid, undefined, lines.formerOf);
  });
  tellPages(context, pedido);
  return { pedido };
});
