/** The tables of CFOP, entry CFOP, NCM and ANP: standard rows of the system, and the company's own ones. */
import { AnpSchema, AnpService } from "#schema/anp/anp_pb.js";
import { CfopSchema, CfopService, type CfopJson } from "#schema/cfop/cfop_pb.js";
import { CfopEntradaSchema, CfopEntradaService, type CfopEntradaJson } from "#schema/cfopentrada/cfopentrada_pb.js";
import { NcmSchema } from "#schema/ncm/ncm_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { today } from "../../../src/core/money/days.ts";
import { describeCfop, operations } from "../../../src/modules/tax/shared/cfops.ts";
import { reportText } from "../../../src/modules/tax/shared/importReport.ts";
import { cfopColumns } from "../../../src/modules/tax/shared/tableFields.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { applyFilter } from "../../core/filter.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { readTable, takeManyLines } from "../../core/imports.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { atStart } from "../../core/starting.ts";
import type { Store } from "../../core/store.ts";
import { entries } from "./data/entries.ts";
import { knownNcms, later } from "./data/ncms.ts";
import { fuelsOn } from "./shared/fuels.ts";
import { fillNow, fillTable } from "./shared/standard.ts";
import { cfopTable, entryTable } from "./shared/tables.ts";

export async function fillTables(store: Store): Promise<void> {
  // The CFOP list is imported inside the callback, so it is loaded only when `fillTable` asks for
  // the rows.
  await fillTable(store, CfopSchema, "codigo", async () => {
    const { cfops } = await import("../../../src/core/brazil/data/cfop.ts");
    return cfops().map(({ code, description }) => describeCfop(code, description));
  });
  fillNow(store, CfopEntradaSchema, "sufixo", entries, 4);
  // Codes that are in `later` are held back here, so they do not join the standard rows at this
  // point.
  fillNow(
    store,
    NcmSchema,
    "codigo",
    knownNcms.filter(({ codigo }) => !later.has(codigo!)),
  );
}
atStart(fillTables);

// --- CFOP

rule(CfopService.method.list, ({ ids, filter }, context) => ({ cfopList: cfopTable(context).list(filter, ids) }));
rule(CfopService.method.get, ({ id }, context) => ({ cfop: cfopTable(context).get(id!) }));
rule(CfopService.method.create, ({ cfop = {} }, context) => ({ cfop: cfopTable(context).create(checkedCfop(cfop)) }));
// The check runs on the merged row, not on the members sent. An update that leaves out the code
// therefore still passes, as long as the stored code is valid.
rule(CfopService.method.update, ({ id, cfop = {}, updateMask }, context) => ({
  cfop: cfopTable(context).update(id || cfop.id, (before) =>
    checkedCfop(changed(CfopSchema, before, cfop, updateMask)),
  ),
}));
rule(CfopService.method.delete, ({ id }, context) => (cfopTable(context).remove(id!), { id }));

function checkedCfop(cfop: CfopJson): CfopJson {
  // "5102" passes; "8102", "510" and a missing code are refused. The row is returned unchanged, so
  // that callers can wrap the check around it.
  if (!/^[1-7]\d{3}$/.test(cfop.codigo ?? "")) throw invalid("O CFOP tem quatro dígitos e começa com 1 a 7.", "codigo");
  return cfop;
}

/**
 * Leads from the document type in a request to the column that allows it. A type that is not
 * listed here finds no column, so `findByOperacao` answers with an empty list instead of an error.
 */
const validIn: Record<string, keyof CfopJson> = {
  nfe: "validoNfe",
  nfce: "validoNfce",
  cte: "validoCte",
  cteos: "validoCteOs",
};

rule(CfopService.method.findByOperacao, ({ tipoOperacao = "", tipoDocumento = "", foraEstado }, context) => {
  // An unknown operation is refused with the list of valid ones; otherwise it would look like an
  // operation that has no CFOPs.
  if (!operations.some(({ value }) => value === tipoOperacao)) {
    throw invalid(
      `Não existe a operação "${tipoOperacao}". Use ${operations.map(({ value }) => value).join(", ")}.`,
      "tipoOperacao",
    );
  }
  const found = cfopTable(context).list({
    conditions: [{ fieldName: "tipoOperacao", operator: "EQUALS", value: tipoOperacao }],
  });
  // Both conditions only narrow the list if they are given. Without `foraEstado`, codes for other
  // states stay in the answer beside the rest.
  const isValid = (cfop: CfopJson) =>
    (!tipoDocumento || cfop[validIn[tipoDocumento]]) && (!foraEstado || cfop.foraDoEstado);
  return { cfopList: found.filter(isValid).map(({ codigo, descricao }) => ({ codigo, descricao })) };
});

rule(CfopService.method.importaTabela, async ({ fileString = "" }, context) => {
  const table = cfopTable(context);
  // Imported rows go through the same check as those typed in, line by line.
  const taken = await takeManyLines(context, readTable(fileString, cfopColumns), (row) => table.take(checkedCfop(row)));
  return { mensagem: reportText(taken) };
});

// --- Entry CFOP

/** Locks standard rows for companies. They can add a row with the same suffix, which then applies instead. */
const withLock = <Row extends { padrao: boolean }>(row: Row, isMaker: boolean) => ({
  ...row,
  somenteLeitura: row.padrao && !isMaker,
});

rule(CfopEntradaService.method.list, ({ ids, filter }, context) => {
  const table = entryTable(context);
  // The lock is worked out for each answer from `padrao` and from who is asking, so the same row
  // can be locked for one user and open for another.
  return { cfopEntradaList: table.list(filter, ids).map((row) => withLock(row, table.isMaker)) };
});
rule(CfopEntradaService.method.get, ({ id }, context) => {
  const table = entryTable(context);
  return { cfopEntrada: withLock(table.get(id!), table.isMaker) };
});
rule(CfopEntradaService.method.create, ({ cfopEntrada = {} }, context) => ({
  cfopEntrada: entryTable(context).create(checkedEntry(context, cfopEntrada)),
}));
rule(CfopEntradaService.method.update, ({ id, cfopEntrada = {}, updateMask }, context) => {
  const table = entryTable(context);
  // The id may come beside the row or within it; the one beside it wins.
  const key = id || cfopEntrada.id!;
  // The flag is worked out anew from the stored row. What the request says in `somenteLeitura` has
  // no influence, and the refusal comes before anything is changed.
  if (withLock(table.get(key), table.isMaker).somenteLeitura) {
    throw invalid("Esta linha vem com o sistema. Inclua outra com o mesmo sufixo: a da empresa passa a valer.");
  }
  return {
    cfopEntrada: table.update(key, (before) =>
      checkedEntry(context, changed(CfopEntradaSchema, before, cfopEntrada, updateMask)),
    ),
  };
});
rule(CfopEntradaService.method.delete, ({ id }, context) => (entryTable(context).remove(id!), { id }));

function checkedEntry(context: Context, row: CfopEntradaJson): CfopEntradaJson {
  for (const member of ["sufixo", "sufixoEntrada", "sufixoUsoConsumo"] as const) {
    const value = row[member] ?? "";
    // A filled suffix needs exactly three digits: "102" passes, "5102" does not. Only
    // `sufixoUsoConsumo` may stay empty.
    if (value ? !/^\d{3}$/.test(value) : member !== "sufixoUsoConsumo")
      throw invalid("O sufixo são os três últimos dígitos do CFOP.", member);
    // Goods booked under a code that does not exist make the month's fiscal file invalid.
    if (value && member !== "sufixo" && !["1", "2", "3"].some((group) => cfopTable(context).find(group + value)))
      throw invalid(`Não existe CFOP de entrada que termine em ${value}.`, member);
  }
  return row;
}

// --- ANP

/** Lists the fuels known here. Other ANP codes are found if they are typed completely, or if a product of the company has them. */
rule(AnpService.method.list, ({ filter = {} }, context) => {
  const known = fuelsOn(today());
  const codes = new Set(known.map(({ codigo }) => codigo));
  // Products that share a code become one entry, with the description of the last one read. At
  // most 500 products are looked at; a code beyond them can still be found by typing it in full.
  const others = new Map(
    context
      .records(ProdutoSchema)
      .list({ conditions: [{ fieldName: "codigoAnp", operator: "NOT_NULL" }], limit: 500 })
      .map(({ codigoAnp = "", codigoAnpDescricao }) => [codigoAnp, codigoAnpDescricao]),
  );
  const typed = filter.main?.trim() ?? "";
  // Setting the code to its own earlier description keeps the text of a product that has it. For a
  // new code this is undefined, and the general description below takes its place.
  if (/^\d{9}$/.test(typed)) others.set(typed, others.get(typed));
  // Codes from products are kept only if they have nine digits and are not among the known fuels,
  // so no code appears twice. Having no record of their own, they get an id made from the code:
  // nine digits with fifteen zeros before them.
  const list = [
    ...known,
    ...[...others]
      .filter(([codigo]) => /^\d{9}$/.test(codigo) && !codes.has(codigo))
      .map(([codigo, descricao]) => ({
        id: codigo.padStart(24, "0"),
        codigo,
        descricao: descricao || "Outro combustível ou lubrificante",
      })),
  ];
  // The filter is spread last, so an order given in the request replaces the one by code. It runs
  // over the joined list, which treats known and added codes alike.
  return { anpList: applyFilter(AnpSchema, list as JsonObject[], { orderBy: [{ fieldName: "codigo" }], ...filter }) };
});
