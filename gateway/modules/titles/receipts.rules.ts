/** The register of receipts: they are numbered, locked after they were signed, and can be imported from files. */
import { ReciboSchema, ReciboService, type ReciboJson } from "#schema/recibo/recibo_pb.js";
import { countText } from "../../../src/core/format/numbers.ts";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { receiptColumns } from "../../../src/modules/titles/shared/receiptFields.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { readTable, takeLines } from "../../core/imports.ts";
import { escapeHtml } from "../../core/pages.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { keepReadOnly } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { isInSigning } from "../signatures/shared/signing.ts";
import { receiptData } from "./receipts.ts";

/**
 * Create, update and the import's search for known receipts all go through here. It throws at the
 * first fault and returns a copy, leaving the given receipt as it is.
 */
function check(recibo: ReciboJson): ReciboJson {
  if (!["p", "r"].includes(recibo.tipo ?? "")) throw invalid("Diga se o valor foi pago ou recebido.", "recibo.tipo");
  if (!recibo.pessoaNome?.trim()) throw invalid("Informe a pessoa do recibo.", "recibo.pessoaNome");
  if (toCents(recibo.valor) <= 0) throw invalid("Informe um valor maior que zero.", "recibo.valor");
  if ((recibo.referente?.trim().length ?? 0) < 2) throw invalid("Informe a que se refere o valor.", "recibo.referente");
  // A missing date becomes the present moment; asToday and cloneRecibo rely on this when they
  // leave the date out.
  return {
    ...recibo,
    pessoaCpfCnpj: onlyCpfCnpj(recibo.pessoaCpfCnpj),
    dataHoraRegistro: recibo.dataHoraRegistro ?? new Date().toISOString(),
  };
}

const own = (recibo: ReciboJson) => keepReadOnly(ReciboSchema, recibo as JsonObject, undefined) as ReciboJson;

/** Whoever may not change receipts writes what he himself has received, today. */
function asToday(context: Context, recibo: ReciboJson): ReciboJson {
  const { user } = context.caller;
  // Calls without a user are not restricted either.
  if (!user || context.can("financeiro.recibo.altera")) return recibo;
  // Only a receiver named on a receipt of type "r" is replaced by the user's name. An empty one
  // stays empty, and receiptData then prints the organization.
  const recebidoPor = recibo.tipo === "r" && recibo.recebidoPor ? user.name : recibo.recebidoPor;
  return { ...recibo, recebidoPor, dataHoraRegistro: undefined };
}

/**
 * The order matters: asToday clears the date before check fills it in. Number and user are set
 * after the spread, so values for them in the request or in a cloned receipt have no effect.
 * Choosing the number and storing the receipt share one transaction.
 */
const create = (context: Context, recibo: ReciboJson): ReciboJson =>
  context.transaction(() => {
    const records = context.records(ReciboSchema);
    const { id: userId, name: userName } = context.caller.user ?? {};
    return records.create({
      ...check(own(asToday(context, recibo))),
      numero: records.nextNumber("numero"),
      userId,
      userName,
    });
  });

/**
 * Two locks: a completed signature holds for good, a running request only until it ends.
 */
function demandUnsigned(context: Context, { numero, assinatura }: ReciboJson): void {
  if (assinatura?.concluidoEm)
    throw invalid(`O recibo nº ${numero} está assinado e não muda mais. Clone o recibo para fazer outro.`);
  if (isInSigning(context, assinatura?.envelopeId))
    throw invalid(
      `O recibo nº ${numero} foi enviado para assinatura. Cancele o envio em Assinaturas para mudar o recibo.`,
    );
}

/** Leaves out a signature request that was cancelled or has expired. */
const shown = (context: Context, recibo: ReciboJson): ReciboJson =>
  recibo.assinatura?.envelopeId && !recibo.assinatura.concluidoEm && !isInSigning(context, recibo.assinatura.envelopeId)
    ? { ...recibo, assinatura: undefined }
    : recibo;

// Only the answer is changed; the stored receipt keeps its old request.
rule(ReciboService.method.get, (request, context, generic) => ({
  recibo: shown(context, generic(request).recibo ?? {}),
}));

rule(ReciboService.method.list, (request, context, generic) => {
  const { reciboList = [], ...answer } = generic(request);
  return { ...answer, reciboList: reciboList.map((recibo) => shown(context, recibo)) };
});

rule(ReciboService.method.create, ({ recibo = {} }, context) => ({ recibo: create(context, recibo) }));

rule(ReciboService.method.update, ({ id = "", recibo = {}, updateMask }, context) => {
  const records = context.records(ReciboSchema);
  // The lock is tested on the stored receipt, so a request that omits the signature does not get
  // past it.
  const stored = records.get(id || recibo.id || "");
  demandUnsigned(context, stored);
  // The check sees the outcome of the change, not the bare request.
  return { recibo: records.update(stored.id!, check(changed(ReciboSchema, stored, recibo, updateMask))) };
});

rule(ReciboService.method.delete, (request, context, generic) => {
  demandUnsigned(context, context.records(ReciboSchema).get(request.id ?? ""));
  return generic(request);
});

/** Copies a receipt with today's date and without signatures. */
rule(ReciboService.method.cloneRecibo, ({ id = "" }, context) => {
  // Without dataHoraRegistro, check sets the present time; create gives the copy its own number
  // and user.
  const { createdAt: _1, updatedAt: _2, dataHoraRegistro: _3, ...copy } = context.records(ReciboSchema).get(id);
  return { recibo: create(context, copy) };
});

rule(ReciboService.method.imprimirRecibo, async ({ id = "" }, context) => {
  const recibo = receiptData(context, context.records(ReciboSchema).get(id));
  return { response: await reportAnswer(context, { modulo: "recibo_impressao", data: { recibos: [recibo] } }) };
});

/** Tells which lines of a file were imported before. Equal lines are several receipts, each of which matches one stored receipt. */
function knownBefore(context: Context): (receipt: ReciboJson) => boolean {
  // For each key, how many stored receipts no line has claimed yet. It lives as long as the
  // returned function.
  const left = new Map<string, number>();
  return (receipt) => {
    // Runs own and check as create does, so an invalid line throws here and a line without a date
    // counts as today's.
    const { tipo, pessoaNome, valor, referente, dataHoraRegistro } = check(own(receipt));
    const day = dayOf(dataHoraRegistro!);
    // Only the day is in the key: two lines that differ just in the time of day are equal.
    const key = JSON.stringify([tipo, pessoaNome, valor, referente, day]);
    // The database is asked once per key, since a remaining 0 is kept by ?? and not counted again.
    // With two stored receipts and three equal lines, the first two find 2 and 1 and are known;
    // the third finds 0 and is new. Receipts created meanwhile therefore do not hide later equal
    // lines.
    const stored =
      left.get(key) ??
      context.records(ReciboSchema).count({
        match: { tipo, pessoaNome, valor, referente },
        conditions: [{ fieldName: "dataHoraRegistro", fieldType: "DATE", value: day }],
      });
    left.set(key, Math.max(0, stored - 1));
    return stored > 0;
  };
}

rule(ReciboService.method.import, ({ fileContent = "", recibos = [], validateOnly }, context) => {
  // Receipts given directly are numbered from 1 and come before the lines of the file.
  const given = recibos.map((record, index) => ({ line: index + 1, record, problems: [] as string[] }));
  const lines = [...given, ...(fileContent ? readTable<ReciboJson>(fileContent, receiptColumns, "fileContent") : [])];
  if (!lines.length) throw invalid("O arquivo não tem linhas para importar.", "fileContent");
  // One function for the whole import: a new one per line would match the same stored receipt
  // again and again.
  const isKnown = knownBefore(context);
  // The search has to come before create, or a new receipt would find itself and pass as known.
  const take = (record: ReciboJson, problems: string[]) => {
    if (problems.length) return undefined;
    if (isKnown(record)) return "unchanged" as const;
    create(context, record);
    return "created" as const;
  };
  const { created, unchanged, refused } = takeLines(context, lines, take, { validateOnly });
  // Messages can repeat text from the file, so they are escaped before they go into the HTML.
  const faults = refused.map(({ line, message }) => `<li>Linha ${line}: ${escapeHtml(message)}</li>`);
  const done = validateOnly ? "podem ser importados" : "importados";
  const others = unchanged ? ` ${countText(unchanged, "já estava", "já estavam")} aqui.` : "";
  // Known lines count only in the total: of 10 lines with 6 created, 3 known and 1 refused,
  // success is 6 and failed is 1.
  return {
    success: String(created),
    failed: String(refused.length),
    total: String(lines.length),
    htmlReport: `<p>${created} de ${lines.length} recibos ${done}.${others}</p>${faults.length ? `<ul>${faults.join("")}</ul>` : ""}`,
  };
});
