/** SNGPC: files of controlled medicines for the authority, each of which is accepted only once. */
import { strToU8, zipSync } from "fflate";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { DevolucaoSchema } from "#schema/devolucao/devolucao_pb.js";
import type { MovimentoEstoqueJson } from "#schema/movimentoestoque/movimentoestoque_pb.js";
import { PedidoSchema } from "#schema/pedido/pedido_pb.js";
import {
  SngpcEnvioSchema,
  SngpcMovimentoSchema,
  SngpcMovimentoService,
  SngpcService,
  type SngpcEnvioJson,
  type SngpcMovimentoJson,
} from "#schema/sngpc/sngpc_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { quantityText } from "../../../src/core/format/numbers.ts";
import { isValidCnpj } from "../../../src/core/format/text.ts";
import { movementKinds, prescriptionsOf } from "../../../src/modules/tax/shared/farmaciaOpcoes.ts";
import type { Context } from "../../core/context.ts";
import { defineCounterpart, NoAnswer } from "../../core/counterparts.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { oneByOne } from "../../core/imports.ts";
import { rule } from "../../core/rules.ts";
import { daySpan } from "../../core/zone.ts";
import { byBatch } from "../stock/shared/batches.ts";
import { givenBack, heldOn, inventoryXml, movementsOf, movementsXml, takenBackSince } from "./controlled.ts";

const { method } = SngpcService;
const envios = (context: Context) => context.records(SngpcEnvioSchema);
/**
 * A file in one of these states is final: `gera` doesn't replace it, and `transmit` gives back its
 * record without sending anything.
 */
const sent = new Set(["TRANSMITIDO", "VALIDADO"]);
/** How long the authority takes to validate a file. */
const VALIDATION_MS = 60_000;

/**
 * Answers for the authority by looking at the XML alone. `decide` may use `hasUnregistered`, a
 * const declared further down, because it reads it only when a file is sent, long after the module
 * has loaded.
 */
const anvisa = defineCounterpart({
  name: "anvisa",
  title: "ANVISA (SNGPC)",
  refusals: {
    "101": "Há medicamento sem o registro no Ministério da Saúde",
    "205": "Usuário ou senha do farmacêutico responsável inválidos",
  },
  // The protocol is the last ten digits of the clock in milliseconds: 1767225600000 gives
  // "7225600000". `recebidoEm` is what `consulta` later counts the minute of validation from.
  decide: ({ xml }: { xml: string }) =>
    hasUnregistered(xml)
      ? { refused: "101" }
      : { protocolo: String(Date.now()).slice(-10), recebidoEm: new Date().toISOString() },
});

/**
 * Cuts the XML into its entries, sales, transfers and losses and looks in each for the opening tag
 * of the registration. The lazy `.*?` ends each match at the nearest closing tag, and the `s` flag
 * lets it run over line breaks. One item without the tag is enough for a refusal; a file without
 * such items passes.
 */
const hasUnregistered = (xml: string) =>
  [
    ...xml.matchAll(
      /<medicamento(?:Entrada|Venda|Transferencia|Perda)>.*?<\/medicamento(?:Entrada|Venda|Transferencia|Perda)>/gs,
    ),
  ].some(([item]) => !item.includes("<registroMSMedicamento>"));

/**
 * Lists leave out the XML and the movement ids, both of which grow with the file. Whoever needs
 * them reads the single file with `getEnvio`.
 */
const withoutXml = ({ xml: _xml, movimentoIds: _ids, ...envio }: SngpcEnvioJson): SngpcEnvioJson => envio;

// Ids may come beside the filter or inside it. Both lists are joined, because `ids` stands after
// the spread and would otherwise replace those of the filter: ["a"] beside ["b"] becomes ["a",
// "b"].
rule(method.listEnvios, ({ ids = [], filter = {} }, context) => ({
  envioList: envios(context)
    .list({ ...filter, ids: [...ids, ...(filter.ids ?? [])] })
    .map(withoutXml),
}));
rule(method.getEnvio, ({ id }, context) => ({ envio: envios(context).get(id!) }));

/**
 * Takes one day or a span; the inventory gives only `start`, which is then its end as well. Today
 * is still allowed as the last day.
 */
function demandDays(start: string, end = start): void {
  // This has to come first: the comparisons below are between texts, and they follow the calendar
  // only if both are full days such as "2026-01-31" and "2026-02-01".
  if (!daySpan(start) || !daySpan(end)) throw invalid("Informe as datas do arquivo.", "dataInicio");
  if (end < start) throw invalid("A data final vem antes da inicial.", "dataFim");
  if (end > today()) throw invalid("O período ainda não terminou.", "dataFim");
}

interface Corrected extends Pick<SngpcMovimentoJson, "produtoNome" | "quantidade" | "lote" | "data"> {
  sale?: number;
}
/**
 * Builds one line for the pharmacist, such as "2 de Clonazepam, lote L9, de 05/01/2026 (venda 31):
 * …". The part about the sale drops out if its number is undefined, 0 or NaN, so callers needn't
 * check whether they found one.
 */
const correctionText = ({ produtoNome, quantidade = 0, lote, data, sale }: Corrected, what: string): string =>
  `${quantityText(quantidade)} de ${produtoNome}, lote ${lote || "sem número"}, de ${formatDatetime(data, "DD/MM/YYYY")}${sale ? ` (venda ${sale})` : ""}: ${what}.`;

/**
 * `origem` holds the id of the order for a sale. If no order has that id, the text simply names no
 * sale.
 */
const cancelled = (context: Context, movement: SngpcMovimentoJson): string =>
  correctionText(
    { ...movement, sale: context.records(PedidoSchema).find(movement.origem ?? "")?.numero },
    "informado à ANVISA e cancelado depois",
  );

/**
 * One return can touch several batches, so it yields one text for each. When the return has no
 * record, `Number(undefined)` gives NaN, which `correctionText` leaves out.
 */
function returned(context: Context, { produtoNome, origemId = "", createdAt: data, ...rest }: MovimentoEstoqueJson) {
  const sale = Number(context.records(DevolucaoSchema).find(origemId)?.vendaNumero);
  return byBatch(rest).map(({ batchNumber: lote, quantidade }) =>
    correctionText(
      { produtoNome, quantidade, lote, data, sale },
      "devolvido pelo cliente, e a venda foi informada inteira",
    ),
  );
}

/** Refuses if records were typed for days before the file's start that were sent already: the next file has to begin with them. */
function demandNoneBefore(context: Context, start: string): void {
  // The earliest first day of all movement files that were sent. Whatever is dated before it was
  // never within reach of a file, so it isn't demanded.
  const [first] = envios(context)
    .list({ match: { tipo: "MOVIMENTOS", status: [...sent] }, orderBy: [{ fieldName: "dataInicio" }], limit: 1 })
    .map(({ dataInicio = "" }) => dataInicio);
  // Without a sent file the company may begin on any day, and a file that starts on or before the
  // first one leaves no gap.
  if (!first || first >= start) return;
  // With a first sent file from 2026-01-01 and a new one from 2026-01-08, an unassigned movement
  // of the 4th is found, while one of the 8th belongs to the new file. The order by day makes the
  // message name the earliest, so that a single change of the period takes in all the others too.
  const left = context.records(SngpcMovimentoSchema).first({
    match: { envioId: "" },
    conditions: [
      { fieldName: "data", operator: "GTE", value: first },
      { fieldName: "data", operator: "LT", value: start },
    ],
    orderBy: [{ fieldName: "data" }],
  });
  if (!left) return;
  const day = formatDatetime(left.data, "DD/MM/YYYY");
  throw invalid(
    `Nenhum arquivo informou à ANVISA um movimento de ${left.produtoNome || "medicamento"} de ${day}. Comece o período nesse dia: o que já foi enviado não vai de novo.`,
    "dataInicio",
  );
}

rule(method.gera, ({ dataInicio = "", dataFim = "" }, context) => {
  demandDays(dataInicio, dataFim);
  demandNoneBefore(context, dataInicio);
  // A file whose answer was lost may have arrived: its movements would be reported twice.
  const open = envios(context)
    .list({ match: { status: "GERADO", tipo: "MOVIMENTOS" } })
    .find((envio) => envio.transmitidoEm && envio.dataInicio! <= dataFim && envio.dataFim! >= dataInicio);
  // A file in "GERADO" with `transmitidoEm` is one still waiting for its answer, since `transmit`
  // sets both before it asks. Any shared day counts: a file from the 1st to the 7th blocks one
  // from the 5th to the 12th, but not one from the 8th on.
  if (open)
    throw invalid(
      `A ANVISA ainda não respondeu à transmissão de ${open.nomeArquivo}. Transmita-o de novo antes de gerar outro arquivo deste período.`,
    );
  // Removing the old files, making the new one and marking its corrections belong together: if a
  // step fails, the old files and their marks stay.
  return context.transaction(() => {
    // Replace files of the period that were not sent or were refused.
    const isWithin = (old: SngpcEnvioJson) => old.dataInicio! >= dataInicio && old.dataFim! <= dataFim;
    for (const old of envios(context).list({ match: { tipo: "MOVIMENTOS" } })) {
      // Only files that lie wholly inside the period go. A new file from the 1st to the 7th
      // replaces a refused one from the 3rd to the 5th, but leaves one from the 3rd to the 10th.
      if (sent.has(old.status!) || !isWithin(old)) continue;
      const told = context.records(SngpcMovimentoSchema);
      // The old file had named these cancellations. Without clearing the mark they would count as
      // told, though the authority never got that file.
      for (const movement of told.list({ match: { correcaoEnvioId: old.id }, limit: 0 }))
        told.update(movement.id!, { ...movement, correcaoEnvioId: "" }, { version: false });
      envios(context).remove(old.id!);
    }
    const movements = movementsOf(context, dataInicio, dataFim);
    // Read after the loop above, so that cancellations it has just freed can be named again.
    const undone = takenBackSince(context);
    const back = givenBack(context, dataFim);
    // The file only lists its movements here; their `envioId` stays empty until it is sent. Two
    // unsent files may therefore hold the same movement. Returns are noted in `devolucaoIds` on
    // the file itself, so removing the file needs no step to free them.
    const envio = envios(context).create({
      tipo: "MOVIMENTOS",
      status: "GERADO",
      dataInicio,
      dataFim,
      quantidadeMovimentos: movements.length,
      movimentoIds: movements.map(({ id }) => id!),
      nomeArquivo: `sngpc-${dataInicio}-a-${dataFim}`,
      xml: movementsXml(context, dataInicio, dataFim, movements),
      correcoes: [
        ...undone.map((movement) => cancelled(context, movement)),
        ...back.flatMap((movement) => returned(context, movement)),
      ],
      devolucaoIds: back.map(({ id }) => id!),
    });
    // The mark needs the id of the file, which exists only now.
    for (const movement of undone)
      context
        .records(SngpcMovimentoSchema)
        .update(movement.id!, { ...movement, correcaoEnvioId: envio.id }, { version: false });
    return { envio };
  });
});

// The stock of a single day. It replaces no earlier file and has no `movimentoIds`, so the checks
// for prescriptions, batches and notes find nothing to refuse when it is sent.
rule(method.geraInventario, ({ data = "" }, context) => {
  demandDays(data);
  const held = heldOn(context, data);
  return {
    envio: envios(context).create({
      tipo: "INVENTARIO",
      status: "GERADO",
      dataInicio: data,
      dataFim: data,
      quantidadeMovimentos: held.length,
      nomeArquivo: `sngpc-inventario-${data}`,
      xml: inventoryXml(context, data, held),
    }),
  };
});

/** Refuses to send a file whose movements have changed since it was made. */
function demandCurrent(context: Context, { id, tipo, dataInicio = "", dataFim = "", xml }: SngpcEnvioJson): void {
  if (tipo !== "MOVIMENTOS") return;
  const movements = context.transaction(() => movementsOf(context, dataInicio, dataFim, id));
  // Builds the XML anew and compares the whole text, so a changed quantity or batch counts as much
  // as a movement that was added or cancelled.
  if (movementsXml(context, dataInicio, dataFim, movements) === xml) return;
  throw invalid("Os movimentos mudaram depois que este arquivo foi gerado. Gere o arquivo de novo e transmita o novo.");
}

/** Refuses sales without prescription data, which the authority demands. Sales made outside of the till may lack them. */
function demandPrescriptions(context: Context, { movimentoIds = [] }: SngpcEnvioJson): void {
  // Sales typed by hand have no `origem`, hence no order to look into, and are skipped like ids
  // whose movement is gone.
  const sold = movimentoIds.flatMap((id) => {
    const { tipo, origem } = context.records(SngpcMovimentoSchema).find(id) ?? {};
    return tipo === "VENDA" && origem ? origem : [];
  });
  // The Set checks and names each sale once, however many of its medicines or batches are in the
  // file.
  const lacking = [...new Set(sold)].flatMap((id) => {
    const order = context.records(PedidoSchema).find(id);
    // Each prescription needs a kind, a prescriber and a buyer. The kind may stand on the item or
    // in the prescription, and the customer of the order counts as buyer if none is given. An
    // order that no longer exists isn't reported.
    const isLacking =
      order &&
      prescriptionsOf(order).some(
        ({ tipo, receita }) =>
          !(tipo || receita?.tipo) || !receita?.prescritorNome || !(receita.compradorNome || order.pessoa?.nome),
      );
    return isLacking ? `nº ${order.numero}` : [];
  });
  if (!lacking.length) return;
  const sales = lacking.length === 1 ? `da venda ${lacking[0]}` : `das vendas ${lacking.join(", ")}`;
  throw invalid(
    `Falta a receita ${sales}. Preencha-a no pedido, em Receita, gere o arquivo de novo e transmita o novo.`,
  );
}

/** Refuses what has no batch: it was sold before the product had batch control, or its supplier's note named none. */
function demandBatches(context: Context, { movimentoIds = [] }: SngpcEnvioJson): void {
  // A sale needs its batch even if typed by hand. Other kinds need it only if they come from
  // stock, which their `origem` shows.
  const lacking = movimentoIds
    .flatMap((id) => context.records(SngpcMovimentoSchema).find(id) ?? [])
    .filter(({ tipo, origem, lote }) => !lote && (tipo === "VENDA" || origem));
  if (!lacking.length) return;
  const names = [
    ...new Set(
      lacking.map(({ produtoNome, origem = "", numeroNota }) => {
        // `origem` may be the id of something other than an order; then no number is found and the
        // supplier's note identifies the item, as in "Clonazepam (nota nº 4)". Without either, the
        // name stands alone.
        const number = context.records(PedidoSchema).find(origem)?.numero;
        if (number) return `${produtoNome} (venda nº ${number})`;
        return numeroNota ? `${produtoNome} (nota nº ${numeroNota})` : produtoNome;
      }),
    ),
  ].join(", ");
  throw invalid(
    `Falta o lote de ${names}. Preencha-o em Movimentos de controlados, gere o arquivo de novo e transmita o novo.`,
  );
}

/** Refuses purchases without the number of the supplier's note, which stock entries typed by hand don't have. */
function demandNotes(context: Context, { movimentoIds = [] }: SngpcEnvioJson): void {
  const entries = movimentoIds.flatMap((id) => context.records(SngpcMovimentoSchema).find(id) ?? []);
  // A purchase typed by hand has no `origem` and isn't held back here.
  const lacking = entries.filter(({ tipo, origem, numeroNota }) => tipo === "COMPRA" && origem && !numeroNota);
  if (!lacking.length) return;
  const names = [...new Set(lacking.map(({ produtoNome, lote }) => `${produtoNome} (lote ${lote})`))].join(", ");
  throw invalid(
    `Falta o número da nota do fornecedor na entrada de ${names}. Preencha-o em Movimentos de controlados, gere o arquivo de novo e transmita o novo.`,
  );
}

/**
 * Turns only a missing answer into a 503 that invites another try; other errors pass unchanged. It
 * never returns, so `.catch(unanswered)` adds nothing to the type of the awaited result.
 */
const unanswered = (error: unknown): never => {
  if (!(error instanceof NoAnswer)) throw error;
  throw new Refusal(
    503,
    "UNAVAILABLE",
    `${error.message} Tente de novo: o que já chegou à ANVISA não é enviado duas vezes.`,
  );
};

/**
 * Assigns movements to a file when it is sent, even while its answer is unknown: then they can't change, and no other file reports them. They are
 * released if the file was surely not accepted.
 */
function passOn(context: Context, { movimentoIds = [] }: SngpcEnvioJson, from: string, to: string): void {
  const records = context.records(SngpcMovimentoSchema);
  for (const id of movimentoIds) {
    const movement = records.find(id);
    // Only movements that are where `from` says are moved. If file A holds a movement that file B
    // lists too, B can neither take it nor release it.
    if (movement && (movement.envioId ?? "") === from) records.update(id, { ...movement, envioId: to });
  }
}

/**
 * Sends a file at most once. It first settles what became of an earlier try, then checks the file,
 * marks it as on its way, asks the authority and stores the answer. The mark is saved before the
 * question, so a lost answer leaves a trace for the next try.
 */
async function transmit(context: Context, id: string): Promise<SngpcEnvioJson> {
  const envio = envios(context).get(id);
  if (sent.has(envio.status!)) return envio;
  const { rtCpf, sngpcEmail, sngpcSenha } = context.records(ConfigSchema).find(context.orgId)?.dfe?.farmacia ?? {};
  // Comes before any change, so missing settings leave the file as it was.
  if (!rtCpf || !sngpcEmail || !sngpcSenha)
    throw invalid(
      "Informe o farmacêutico responsável e o acesso dele ao SNGPC nas configurações da empresa, em Módulos, Farmácia.",
    );
  // After a lost answer, ask first whether the file has arrived, even if its movements have changed since.
  const known = envio.transmitidoEm ? await anvisa.find(context, id).catch(unanswered) : undefined;
  // Entered if the file was never sent, never arrived or was refused. An accepted one skips the
  // checks, since they could only reject what the authority already has.
  if (!known?.answer) {
    // Frees the file in a transaction of its own. If a check below then refuses, the movements can
    // be corrected, and without `transmitidoEm` the file no longer blocks `gera`.
    if (envio.transmitidoEm)
      context.transaction(() => {
        passOn(context, envio, id, "");
        envios(context).update(id, { ...envio, transmitidoEm: undefined });
      });
    demandCurrent(context, envio);
    demandPrescriptions(context, envio);
    demandBatches(context, envio);
    demandNotes(context, envio);
    // Back to "GERADO" even after a refusal, because `gera` recognises an unanswered file by this
    // status together with the time.
    context.transaction(() => {
      passOn(context, envio, "", id);
      envios(context).update(id, { ...envio, status: "GERADO", transmitidoEm: new Date().toISOString() });
    });
  }
  // If this throws, the marks above stay, and the next try starts by looking for the answer.
  const { answer, refused } = known?.answer
    ? known
    : await anvisa.ask(context, id, { xml: envio.xml ?? "" }).catch(unanswered);
  // Reads the file again, since `envio` still holds the state from before the marks.
  return context.transaction(() => {
    const current = envios(context).get(id);
    if (!answer) {
      passOn(context, current, id, "");
      return envios(context).update(id, { ...current, status: "REJEITADO", mensagem: refused!.text });
    }
    passOn(context, current, "", id);
    // The time of the attempt gives way to the time at which the authority received the file.
    return envios(context).update(id, {
      ...current,
      status: "TRANSMITIDO",
      protocolo: answer.protocolo,
      transmitidoEm: answer.recebidoEm,
      mensagem: `Recebido pela ANVISA com o protocolo ${answer.protocolo}.`,
    });
  });
}

// `transmit` reads the status and then waits for an answer, so two running at once could both find
// the file unsent.
rule(method.transmite, async ({ id = "" }, context) => ({
  envio: await oneByOne(context, "sngpc", () => transmit(context, id)),
}));

rule(method.consulta, async ({ id = "" }, context) => {
  const envio = envios(context).get(id);
  if (envio.status !== "TRANSMITIDO") return { envio };
  const known = await anvisa.find(context, id).catch(unanswered);
  // A file received at 12:00:00 is still open at 12:00:59 and validated at 12:01:00. Without a
  // time of receipt, `Date.parse("")` gives NaN, and the comparison is false.
  const isValidated = known?.answer && Date.now() - Date.parse(known.answer.recebidoEm ?? "") >= VALIDATION_MS;
  // The empty message goes only into the reply; the stored one stays.
  if (!isValidated) return { envio: { ...envio, mensagem: "" } };
  return {
    envio: envios(context).update(id, { ...envio, status: "VALIDADO", mensagem: "A ANVISA validou o arquivo." }),
  };
});

// Packs the XML as the single entry of a zip and gives it as base64, since the reply carries text
// and not bytes.
rule(method.arquivo, ({ id = "" }, context) => {
  const { nomeArquivo = "sngpc", xml = "" } = envios(context).get(id);
  return {
    nomeArquivo: `${nomeArquivo}.zip`,
    conteudo: Buffer.from(zipSync({ [`${nomeArquivo}.xml`]: strToU8(xml) })).toString("base64"),
  };
});

// --- Movements typed by hand

function checked(movement: SngpcMovimentoJson = {}): SngpcMovimentoJson {
  // Returns the movement unchanged, so that `create` can check it in passing. A missing one is
  // treated as empty and refused for its kind.
  const { tipo, data = "", produtoId, quantidade = 0, cnpjOrigem, cnpjDestino } = movement;
  if (!movementKinds.some(({ value }) => value === tipo)) throw invalid("Escolha o tipo do movimento.", "tipo");
  if (!daySpan(data) || data > today()) throw invalid("Informe a data do movimento, até hoje.", "data");
  if (!produtoId) throw invalid("Escolha o medicamento.", "produtoId");
  // Written as "not greater than 0" so that NaN is refused too.
  if (!(Number(quantidade) > 0)) throw invalid("Informe a quantidade.", "quantidade");
  if (tipo === "COMPRA" && !cnpjOrigem) throw invalid("Informe o CNPJ do fornecedor", "cnpjOrigem");
  if (tipo === "TRANSFERENCIA" && !cnpjDestino) throw invalid("Informe o CNPJ de destino", "cnpjDestino");
  // Both numbers are checked whenever they are given, even the one this kind doesn't need.
  for (const cnpj of [cnpjOrigem, cnpjDestino])
    if (cnpj && !isValidCnpj(cnpj)) throw invalid(`O CNPJ ${cnpj} não é válido.`);
  return movement;
}

/**
 * `envioId` is set as soon as a file is on its way, so this also holds while the answer is
 * unknown.
 */
const demandUnsent = (context: Context, id = "") => {
  if (context.records(SngpcMovimentoSchema).get(id).envioId)
    throw invalid("Este movimento já foi à ANVISA e não pode mais mudar.");
};

const records = SngpcMovimentoService.method;
rule(records.create, (request, _context, generic) => generic({ ...request, movimento: checked(request.movimento) }));
rule(records.update, (request, context, generic) => {
  demandUnsent(context, request.id);
  // Checks the movement as the generic rule answers it, not as it was requested. A refusal is
  // thrown inside the transaction and so undoes the change.
  return context.transaction(() => {
    const answer = generic(request);
    checked(answer.movimento);
    return answer;
  });
});
rule(records.delete, (request, context, generic) => {
  demandUnsent(context, request.id);
  // What has an `origem` follows from a stock movement and must be undone there.
  if (context.records(SngpcMovimentoSchema).get(request.id!).origem)
    throw invalid("Este movimento vem do estoque. Cancele a venda ou a entrada.");
  return generic(request);
});
