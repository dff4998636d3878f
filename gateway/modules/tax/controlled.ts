/** Controlled medicines: their movements in a period, from stock or typed by hand, and the files for the authority (SNGPC). */
import { PurchaseOrderSchema, type ReceiptJson } from "#schema/apps/purchasing/purchaseorder/purchaseorder_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { MovimentoEstoqueSchema, type MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import type { PedidoProdutoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { SngpcEnvioSchema, SngpcMovimentoSchema, type SngpcMovimentoJson } from "#schema/sngpc/sngpc_pb.js";
import { StockMovementSchema } from "#schema/stockmovement/stock_movement_pb.js";
import { dayOf, today } from "../../../src/core/money/days.ts";
import { addDays, type Day } from "../../../src/core/money/dueDates.ts";
import { round } from "../../../src/core/money/money.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { isControlled, prescriptionsOf } from "../../../src/modules/tax/shared/farmaciaOpcoes.ts";
import { isStanding } from "../../../src/modules/stock/shared/sources.ts";
import type { Context } from "../../core/context.ts";
import { writeXml, type XmlObject } from "../../core/xml.ts";
import { byBatch } from "../stock/shared/batches.ts";

/** Days in which a sale may stay open after its goods were taken from stock. */
const OPEN_DAYS = 60;

/** Includes deleted products, since their earlier sales still have to be reported. */
const controlledProducts = (context: Context): ProdutoJson[] =>
  context
    .records(ProdutoSchema)
    .listWithHidden({ conditions: [{ fieldName: "classeTerapeutica", fieldType: "INT", operator: "GT", value: "0" }] });

/** How a stock movement is reported to the authority; undefined while its sale is open, and for stock adjustments. */
function reported(context: Context, movement: MovimentoEstoqueJson): Partial<SngpcMovimentoJson> | undefined {
  const { origem, origemId = "", createdAt = "", tipo, motivo } = movement;
  // The sale counts on the day it was closed, not when the goods left: taken on 3 May and closed
  // on 10 May, it is reported on 10 May.
  if (origem === "VENDA") {
    const order = context.records(PedidoSchema).find(origemId);
    return order?.situacao === "FECHADO"
      ? { tipo: "VENDA", data: dayOf(order.dataHoraFechamento || createdAt) }
      : undefined;
  }
  if (origem === "NFE_ENTRADA" && movement.tipo === "ENTRADA") {
    const note = context.records(NfeSchema).find(origemId);
    return {
      tipo: "COMPRA",
      data: dayOf(createdAt),
      cnpjOrigem: onlyCpfCnpj(note?.pessoa?.cpfCnpj),
      numeroNota: String(note?.numero ?? ""),
    };
  }
  // Report the receipt of the purchase order: the supplier's note that follows moves no stock.
  if (origem === "COMPRA" && tipo === "ENTRADA") {
    const { vendorTaxId, receipts = [] } = context.records(PurchaseOrderSchema).find(origemId) ?? {};
    // Nothing links the movement to one receipt of the order, so the nearest in time is chosen.
    // With receipts at 10:00 and 15:00, a movement of 14:58 gets the invoice number of the second.
    const distance = (receipt: ReceiptJson) => Math.abs(Date.parse(receipt.createdAt!) - Date.parse(createdAt));
    const [receipt] = receipts.toSorted((a, b) => distance(a) - distance(b));
    return {
      tipo: "COMPRA",
      data: dayOf(createdAt),
      cnpjOrigem: onlyCpfCnpj(vendorTaxId),
      numeroNota: receipt?.invoiceNumber?.slice(0, 20),
    };
  }
  // Entries typed by hand count as purchases only if they name a company.
  if (origem === "MANUAL" && tipo === "ENTRADA") {
    const { cpfCnpj } = context.records(StockMovementSchema).find(origemId)?.pessoa ?? {};
    const cnpjOrigem = onlyCpfCnpj(cpfCnpj);
    // A CNPJ has 14 digits and a CPF 11, so this length tells a company from a person.
    return cnpjOrigem.length === 14 ? { tipo: "COMPRA", data: dayOf(createdAt), cnpjOrigem } : undefined;
  }
  if (origem === "VENCIMENTO") return { tipo: "PERDA", data: dayOf(createdAt), motivo };
  // Goods returned to the supplier, or sent to another company.
  if (origem === "NFE" && tipo === "SAIDA") {
    const note = context.records(NfeSchema).find(origemId);
    const cnpjDestino = onlyCpfCnpj(note?.pessoa?.cpfCnpj);
    return cnpjDestino.length === 14
      ? { tipo: "TRANSFERENCIA", data: dayOf(createdAt), cnpjDestino, numeroNota: String(note?.numero ?? "") }
      : undefined;
  }
  // Returns from customers end here too: givenBack lists them apart.
  return undefined;
}

/** Whether the movement was already typed by hand, up to some days before the goods moved. Each typed record matches one movement. */
function isTyped(
  context: Context,
  { tipo, data = "", produtoId, lote, quantidade, numeroNota }: SngpcMovimentoJson,
  movimentoEstoqueId: string,
): boolean {
  // Sales aren't compared with typed records, so each one gets a record of its own.
  if (tipo === "VENDA") return false;
  const records = context.records(SngpcMovimentoSchema);
  // An earlier run has already matched a typed record to this movement, so the answer must stay
  // yes without claiming a second one.
  if (records.exists({ match: { movimentoEstoqueId } })) return true;
  // Looks for a typed record that is still free: followMovement fills origem in the records it
  // creates, and a match fills movimentoEstoqueId. The note number narrows the search for
  // purchases that have one.
  const match = {
    tipo,
    produtoId,
    lote,
    quantidade,
    origem: undefined,
    movimentoEstoqueId: undefined,
    ...(tipo === "COMPRA" && numeroNota && { numeroNota }),
  };
  // The oldest one that fits is taken. For a movement of 10 May, records from 3 May on are
  // considered.
  const typed = records.first({
    match,
    conditions: [{ fieldName: "data", operator: "GTE", value: addDays(data, -7) }],
    orderBy: [{ fieldName: "data" }],
  });
  // Claims the record, so that a second movement with the same product, batch and quantity has to
  // find another one.
  if (typed) records.update(typed.id!, { ...typed, movimentoEstoqueId }, { version: false });
  return Boolean(typed);
}

/** A medicine may be sold before anybody enters its class: only then does the sale ask for its prescription. */
function askPrescription(context: Context, product: ProdutoJson, orderId = ""): void {
  const orders = context.records(PedidoSchema);
  const order = orders.find(orderId);
  const { id, classeTerapeutica, tipoReceituario } = product;
  // Lines that carry a class already are left as they were sold. For a variation, its own product
  // id counts and not that of the main product.
  const isUnknown = (line: PedidoProdutoJson) =>
    (line.variationProductId || line.produtoId) === id && !isControlled(line);
  if (!order?.produtos?.some(isUnknown)) return;
  const produtos = order.produtos.map((line) =>
    isUnknown(line) ? { ...line, classeTerapeutica, tipoReceituario } : line,
  );
  orders.update(orderId, { ...order, produtos }, { version: false });
}

/** Creates and updates the records of a stock movement, one for each batch. Records that were sent don't change. */
function followMovement(
  context: Context,
  product: ProdutoJson,
  movement: MovimentoEstoqueJson,
  { start, end }: { start: Day; end: Day },
): void {
  // Runs each time a period is read, so it must be repeatable: ids come from the movement, and a
  // record that exists isn't created again.
  const records = context.records(SngpcMovimentoSchema);
  // No facts for a movement that was reversed, nor for the reversal itself. The steps below then
  // undo what an earlier run had recorded.
  const facts = movement.estornoDeId || movement.estornadoPorId ? undefined : reported(context, movement);
  for (const [index, { id: batchId, batchNumber: lote, quantidade }] of byBatch(movement).entries()) {
    // The first batch has the id of the movement itself and the next ones a suffix: m1, m1-1,
    // m1-2. takenBackSince cuts at the hyphen to get back to the movement, so both must change
    // together.
    const id = index ? `${movement.id}-${index}` : movement.id!;
    const known = records.find(id);
    // A record that no file has taken is simply removed. One with an envioId stays, and
    // takenBackSince finds it for a correction.
    if (known && !facts && !known.envioId) records.remove(id);
    // The stock movement is no longer valid: the typed record can match another one.
    const typed = facts ? undefined : records.first({ match: { movimentoEstoqueId: id } });
    if (typed) records.update(typed.id!, { ...typed, movimentoEstoqueId: "" }, { version: false });
    // Facts outside the period are left for the file of their own period. This comes before
    // isTyped, which writes its match and must not do so for a movement that isn't due.
    if (known || !facts?.data || facts.data < start || facts.data > end) continue;
    if (isTyped(context, { ...facts, produtoId: product.id, lote, quantidade }, id)) continue;
    // Asked only when a record is about to be created, so the order isn't written again on later
    // runs.
    if (facts.tipo === "VENDA") askPrescription(context, product, movement.origemId);
    // Copies the product's name, registration and class as they are now; later edits of the
    // product don't reach this record. origem keeps the id of the sale or note, which the XML
    // functions use to find it again.
    records.create(
      {
        ...facts,
        produtoId: product.id,
        produtoNome: product.nome,
        registroMs: product.registroMs,
        classeTerapeutica: product.classeTerapeutica,
        unidade: product.unidadeSngpc || 1,
        lote,
        batchId,
        quantidade,
        origem: movement.origemId,
      },
      id,
    );
  }
}

/** Follows all stock movements of controlled goods in the period. */
function follow(context: Context, start: Day, end: Day): void {
  const within = { fieldName: "createdAt", fieldType: "DATE_TIME" } as const;
  // Starts earlier than the period because a sale is dated by its closing. For a period from 1
  // June, movements from 2 April on are read, and followMovement then drops those whose own date
  // falls outside.
  const conditions = [
    { ...within, operator: "GTE" as const, value: addDays(start, -OPEN_DAYS) },
    { ...within, operator: "LTE" as const, value: end },
  ];
  const movements = context.records(MovimentoEstoqueSchema);
  for (const product of controlledProducts(context))
    for (const movement of movements.list({ match: { produtoId: product.id }, conditions }))
      followMovement(context, product, movement, { start, end });
}

/** The records for a file of this period: all that no other file has reported. */
export function movementsOf(context: Context, start: Day, end: Day, envioId = ""): SngpcMovimentoJson[] {
  // Reading also writes: the records are brought up to date with the stock before they are listed.
  follow(context, start, end);
  const conditions = [
    { fieldName: "data", operator: "GTE" as const, value: start },
    { fieldName: "data", operator: "LTE" as const, value: end },
  ];
  const all = context.records(SngpcMovimentoSchema).list({ conditions, orderBy: [{ fieldName: "data" }] });
  // With an envioId, the records already in that file stay in the list, so its content can be
  // built again. Without one, just the unreported ones are left.
  return all.filter((movement) => !movement.envioId || movement.envioId === envioId);
}

/** Movements that were reported and cancelled since, such as a cancelled sale. Each is corrected in one file. */
export function takenBackSince(context: Context): SngpcMovimentoJson[] {
  const movements = context.records(MovimentoEstoqueSchema);
  const sent = context.records(SngpcMovimentoSchema).list({
    match: { correcaoEnvioId: "" },
    conditions: [
      { fieldName: "envioId", operator: "NOT_NULL" },
      { fieldName: "data", operator: "GTE", value: addDays(today(), -OPEN_DAYS) },
    ],
    limit: 0,
  });
  const envios = context.records(SngpcEnvioSchema);
  // The record's id leads back to its stock movement: m7-2 belongs to m7. A correction is due only
  // if that movement was reversed and the file that reported it has a protocol.
  return sent.filter(
    ({ id = "", envioId = "" }) => movements.find(id.split("-")[0]!)?.estornadoPorId && envios.find(envioId)?.protocolo,
  );
}

/** What customers have given back until that day and no file has told yet: files report each sale as it was. */
export function givenBack(context: Context, end: Day): MovimentoEstoqueJson[] {
  const within = { fieldName: "createdAt", fieldType: "DATE_TIME" } as const;
  // The lower bound counts back from today and not from the given end, so old returns aren't
  // brought up again.
  const conditions = [
    { ...within, operator: "GTE" as const, value: addDays(today(), -OPEN_DAYS) },
    { ...within, operator: "LTE" as const, value: end },
  ];
  const files = context.records(SngpcEnvioSchema).list({ match: { tipo: "MOVIMENTOS" } });
  // Files keep the ids of the stock movements of returns, which are the ids compared below.
  const told = new Set(files.flatMap(({ devolucaoIds = [] }) => devolucaoIds));
  const movements = context.records(MovimentoEstoqueSchema);
  return controlledProducts(context)
    .flatMap(({ id }) => movements.list({ match: { produtoId: id, origem: "DEVOLUCAO", tipo: "ENTRADA" }, conditions }))
    .filter((one) => isStanding(one) && !told.has(one.id!));
}

const companyOf = (context: Context) => onlyCpfCnpj(context.orgs.get(context.orgId).cpfCnpj);
/**
 * The settings record has the company's own id. The empty object lets callers read members without
 * a check when nothing is set.
 */
const pharmacistOf = (context: Context) => context.records(ConfigSchema).find(context.orgId)?.dfe?.farmacia ?? {};

/**
 * Shared by all sections of the movements file and by the inventory, so a change here affects
 * both.
 */
const medicine = ({ classeTerapeutica, registroMs, lote, quantidade, unidade }: SngpcMovimentoJson): XmlObject => ({
  classeTerapeutica,
  registroMSMedicamento: registroMs,
  numeroLoteMedicamento: lote,
  quantidadeMedicamento: quantidade,
  unidadeMedidaMedicamento: unidade || 1,
});

function saleXml(context: Context, movement: SngpcMovimentoJson): XmlObject {
  // A sale typed by hand has no origem and so no order: its prescription and buyer are then left
  // undefined.
  const order = movement.origem ? context.records(PedidoSchema).find(movement.origem) : undefined;
  const { tipoReceituario = 0 } =
    order?.produtos?.find(
      ({ produtoId, variationProductId }) => (variationProductId || produtoId) === movement.produtoId,
    ) ?? {};
  // Takes the prescription of the same type as the sold line, then the general one of the order,
  // then an empty one.
  const receita =
    prescriptionsOf(order ?? {}).find(({ tipo }) => tipo === tipoReceituario)?.receita ??
    order?.farmacia?.receita ??
    {};
  // The customer of the order stands in when the prescription names no buyer.
  const buyer = receita.compradorNome || order?.pessoa?.nome;
  return {
    tipoReceituarioMedicamento: receita.tipo || tipoReceituario || 1,
    numeroNotificacaoMedicamento: receita.numero,
    dataPrescricaoMedicamento: receita.data && dayOf(receita.data),
    prescritorMedicamento: {
      nomePrescritor: receita.prescritorNome,
      numeroRegistroProfissional: receita.prescritorRegistro,
      conselhoProfissional: receita.prescritorConselho || (receita.prescritorNome && "CRM"),
      UFConselho: receita.prescritorUf,
    },
    usoMedicamento: 1,
    compradorMedicamento: { nomeComprador: buyer, numeroDocumento: receita.compradorDocumento },
    pacienteMedicamento: { nome: receita.pacienteNome },
    medicamentoVenda: medicine(movement),
    dataVendaMedicamento: movement.data,
  };
}

/**
 * The two files differ in their dates alone: a start and an end for movements, one day for the
 * inventory.
 */
const header = (context: Context, days: XmlObject): XmlObject => ({
  cnpjEmissor: companyOf(context),
  cpfTransmissor: onlyCpfCnpj(pharmacistOf(context).rtCpf),
  ...days,
});
const DECLARATION = '<?xml version="1.0" encoding="UTF-8"?>';

export function movementsXml(context: Context, start: Day, end: Day, movements: readonly SngpcMovimentoJson[]): string {
  const own = companyOf(context);
  // Each movement lands in the section of its tipo; one with any other tipo would appear nowhere
  // in the file.
  const of = (tipo: string) => movements.filter((movement) => movement.tipo === tipo);
  const note = ({ numeroNota, data, cnpjOrigem, cnpjDestino, origem = "" }: SngpcMovimentoJson): XmlObject => {
    // origem is the id of a note only for some movements. A purchase received through a purchase
    // order finds none here, so its own date is used.
    const issuedAt = context.records(NfeSchema).find(origem)?.dataHoraEmissao;
    // The movement names just the other company. In a purchase the missing destination becomes the
    // own company, and in a transfer the missing origin does.
    return {
      numeroNotaFiscal: numeroNota,
      dataNotaFiscal: issuedAt ? dayOf(issuedAt) : data,
      cnpjOrigem: onlyCpfCnpj(cnpjOrigem) || own,
      cnpjDestino: onlyCpfCnpj(cnpjDestino) || own,
    };
  };
  const medicamentos: XmlObject = {
    entradaMedicamentos: of("COMPRA").map((movement) => ({
      notaFiscalEntradaMedicamento: note(movement),
      medicamentoEntrada: medicine(movement),
      dataRecebimentoMedicamento: movement.data,
    })),
    saidaMedicamentoVendaAoConsumidor: of("VENDA").map((movement) => saleXml(context, movement)),
    saidaMedicamentoTransferencia: of("TRANSFERENCIA").map((movement) => ({
      notaFiscalTransferenciaMedicamento: note(movement),
      medicamentoTransferencia: medicine(movement),
      dataTransferenciaMedicamento: movement.data,
    })),
    saidaMedicamentoPerda: of("PERDA").map((movement) => ({
      motivoPerdaMedicamento: movement.motivo,
      medicamentoPerda: medicine(movement),
      dataPerdaMedicamento: movement.data,
    })),
  };
  const cabecalho = header(context, { dataInicio: start, dataFim: end });
  return DECLARATION + writeXml("mensagemSNGPC", { "@xmlns": "urn:sngpc-schema", cabecalho, corpo: { medicamentos } });
}

/**
 * Has the members that medicine reads, so a held batch can be written by the same function as a
 * movement.
 */
export interface Held extends Pick<
  SngpcMovimentoJson,
  "produtoNome" | "registroMs" | "classeTerapeutica" | "unidade" | "lote"
> {
  quantidade: number;
}

/** The stock at the end of a day, by batch. */
export function heldOn(context: Context, day: Day): Held[] {
  return controlledProducts(context).flatMap((product) => {
    // The balance is summed up from the movements and not read from a stored total, which is why
    // any past day can be asked for. Goods without a batch number are gathered under the empty
    // text.
    const batches = new Map<string, number>();
    // No lower bound: leaving out old movements would give a wrong balance.
    const conditions = [
      { fieldName: "createdAt", fieldType: "DATE_TIME" as const, operator: "LTE" as const, value: day },
    ];
    for (const movement of context
      .records(MovimentoEstoqueSchema)
      .iterate({ match: { produtoId: product.id }, conditions })) {
      for (const { batchNumber = "", quantidade } of byBatch(movement)) {
        // Rounding at each step removes floating-point remainders. Otherwise 0.1 + 0.2 - 0.3 would
        // leave a tiny positive amount and an empty batch would be listed below.
        batches.set(
          batchNumber,
          round((batches.get(batchNumber) ?? 0) + (movement.tipo === "SAIDA" ? -quantidade : quantidade), 6),
        );
      }
    }
    const { nome: produtoNome, registroMs, classeTerapeutica, unidadeSngpc } = product;
    // Batches that came down to zero, or below it, are left out: 10 in and 10 out gives no entry.
    return [...batches]
      .filter(([, quantidade]) => quantidade > 0)
      .map(([lote, quantidade]) => ({
        produtoNome,
        registroMs,
        classeTerapeutica,
        unidade: unidadeSngpc || 1,
        lote,
        quantidade,
      }));
  });
}

/**
 * Writes what the caller passes in held and doesn't read the stock itself, so held must be of the
 * same day as the header.
 */
export const inventoryXml = (context: Context, day: Day, held: readonly Held[]): string =>
  DECLARATION +
  writeXml("mensagemSNGPCInventario", {
    "@xmlns": "urn:sngpc-schema",
    cabecalho: header(context, { data: day }),
    corpo: { medicamentos: { entradaMedicamentos: held.map((item) => ({ medicamentoEntrada: medicine(item) })) } },
  });
