/** The company's NCM table, with imports of codes and rates from files and from the outside. */
import { NcmSchema, NcmService, type NcmJson } from "#schema/ncm/ncm_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { today } from "../../../src/core/money/days.ts";
import { writeReport } from "../../../src/modules/tax/shared/importReport.ts";
import { internalRate } from "../../../src/modules/tax/shared/states.ts";
import { cestColumns, ibptColumns, ncmColumns } from "../../../src/modules/tax/shared/tableFields.ts";
import type { Context } from "../../core/context.ts";
import { defineCounterpart, NoAnswer } from "../../core/counterparts.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { readTable, takeManyLines } from "../../core/imports.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { knownNcms, revoked } from "./data/ncms.ts";
import { codeId } from "./shared/standard.ts";
import { ncmTable } from "./shared/tables.ts";

const { method } = NcmService;

/**
 * Punctuation is dropped before the length is tested, so "0405.10.00" is kept as "04051000".
 */
function checked(ncm: NcmJson): NcmJson {
  const codigo = onlyNumber(ncm.codigo);
  if (codigo.length !== 8) throw invalid("O NCM tem oito dígitos.", "codigo");
  return { ...ncm, codigo };
}

/** Takes from the standard table whether a code is revoked: companies can't change that. */
function official(context: Context): (row: NcmJson) => NcmJson {
  const standard = context.records(NcmSchema, "");
  // Both members are overwritten even when the standard table lacks the row; they then become
  // undefined, whatever the company's row said.
  return (row) => {
    const { descontinuado, substitutos } = standard.find(row.id!) ?? {};
    return { ...row, descontinuado, substitutos };
  };
}

rule(method.list, ({ ids = [], ncm = [], tributacaoId, filter, skipIbptAutoRegister }, context) => {
  const table = ncmTable(context);
  const codes = [...ids, ...ncm];
  // Listing can write: a requested code that the company lacks but the built-in table knows is
  // saved first, so that it appears in the same answer. Only codes trigger this, not ids.
  if (!skipIbptAutoRegister) {
    for (const code of ncm) {
      const known = !table.find(code) && knownNcms.find(({ codigo }) => codigo === code);
      if (known) table.save(known);
    }
  }
  // Adds the codes used by products of this tax profile. If there are none, the answer is empty at
  // once, even when ids or codes were given.
  if (tributacaoId) {
    const used = context.records(ProdutoSchema).countValues({ fieldName: "ncm" }, { match: { tributacaoId } });
    if (!used.size) return { ncmList: [] };
    codes.push(...used.keys());
  }
  return { ncmList: table.list(filter, codes).map(official(context)) };
});
rule(method.get, ({ id, codigo }, context) => ({ ncm: official(context)(ncmTable(context).get(id || codigo!)) }));
rule(method.create, ({ ncm = {} }, context) => ({ ncm: ncmTable(context).create(checked(ncm)) }));
// The check runs on the row after the change, not on the request, because a partial update may
// leave out the code.
rule(method.update, ({ id, ncm = {}, updateMask }, context) => ({
  ncm: official(context)(
    ncmTable(context).update(id || ncm.id, (before) => checked(changed(NcmSchema, before, ncm, updateMask))),
  ),
}));
// The comma runs the removal and then returns an empty answer.
rule(method.delete, ({ id }, context) => (ncmTable(context).remove(id!), {}));

// --- Files

rule(method.importaTabela, async ({ fileString = "" }, context) => {
  const table = ncmTable(context);
  return {
    result: writeReport(await takeManyLines(context, readTable(fileString, ncmColumns), (row) => table.take(row))),
  };
});

rule(method.importaTabelaIbpt, async ({ fileString = "" }, context) => {
  const table = ncmTable(context);
  // Lines marked as beside are dropped before the import, so they are neither taken nor reported
  // as problems.
  const taken = await takeManyLines(
    context,
    readTable(fileString, ibptColumns).filter(({ record }) => !record.isBeside),
    ({ descricao, isBeside: _, ...rates }, problems) => {
      // A known code takes only the rates, which leaves the company's description alone. The
      // file's description serves just to create a missing code, and without one the line becomes
      // a problem in the report.
      if (table.find(rates.codigo!)) return table.take(rates);
      if (descricao) return table.take({ descricao, ...rates });
      problems.push(`o NCM ${rates.codigo} não está na tabela`);
    },
  );
  return { result: writeReport(taken) };
});

rule(method.importaTabelaCest, async ({ fileString = "" }, context) => {
  const table = ncmTable(context);
  const taken = await takeManyLines(
    context,
    readTable(fileString, cestColumns),
    ({ codigo = "", cest = "" }, problems) => {
      const ncm = table.find(codigo);
      // Codes are added and never removed. With "1702500" stored and "1702400" in the file, the
      // result is both, sorted; importing the same file again changes nothing.
      if (ncm) return table.take({ codigo, cests: [...new Set([...(ncm.cests ?? []), cest])].sort() });
      problems.push(`o NCM ${codigo} não está na tabela`);
    },
  );
  return { result: writeReport(taken) };
});

// --- Outside sources

const ibpt = defineCounterpart({
  name: "ibpt",
  title: "IBPT",
  refusals: { "404": "Código sem dados" },
  // The table's state rates are those of Minas Gerais, so for other states the rate comes from the
  // state's internal one.
  decide: ({ codigo, uf }: { codigo: string; uf: string }) => {
    const ncm = knownNcms.find((known) => known.codigo === codigo);
    if (!ncm) return { refused: "404" };
    return { ...ncm, aliquotaEstadual: uf === "MG" ? ncm.aliquotaEstadual : internalRate(uf) };
  },
});

const nomenclature = defineCounterpart({
  name: "nomenclatura",
  title: "Nomenclatura oficial (NCM)",
  refusals: { "503": "Tabela em manutenção" },
  // Returns revoked codes too; the update below filters them out itself.
  decide: (_: object) => ({
    ato: "Nomenclatura Comum do Mercosul vigente, publicada pela Receita Federal",
    codes: knownNcms.map(({ codigo }) => codigo!),
  }),
});

/** Turns a failed download into a message for the user. */
function toRefusal(error: unknown): never {
  // Only a missing answer becomes a 503. Other errors are thrown on unchanged, so that faults in
  // the code aren't disguised as an outage.
  throw error instanceof NoAnswer ? new Refusal(503, "UNAVAILABLE", error.message) : error;
}

rule(method.consultarIbpt, async ({ codigo = "", uf }, context) => {
  // Without a state in the request, the company's own is used.
  const state = uf || context.orgs.get(context.orgId).endUf || "";
  const { answer, refused } = await ibpt
    .ask(context, `${codigo}-${state}-${today()}`, { codigo, uf: state })
    .catch(toRefusal);
  // A code without data is no error for the user: it falls through to the empty answer below,
  // while other refusals are thrown.
  if (refused && refused.code !== "404") throw invalid(refused.text);
  if (!answer) return {};
  // The table and the answer name the validity differently, so both dates are renamed here.
  const {
    inicioVirgencia: vigenciaInicio,
    fimVirgencia: vigenciaFim,
    descricao,
    aliquotaFederal,
    aliquotaFederalImportados,
    aliquotaEstadual,
    aliquotaMunicipal,
  } = answer as NcmJson;
  return {
    descricao,
    aliquotaFederal,
    aliquotaFederalImportados,
    aliquotaEstadual,
    aliquotaMunicipal,
    vigenciaInicio,
    vigenciaFim,
  };
});

rule(method.sincronizaTabelaOficial, async (_, context) => {
  // The time in the key sets each update apart from earlier ones, unlike the query above, whose
  // key repeats within a day.
  const { answer, refused } = await nomenclature.ask(context, new Date().toISOString(), {}).catch(toRefusal);
  if (!answer) throw invalid(refused!.text);
  const codes = new Set(answer.codes.filter((code) => !revoked[code]));
  const counts = { cadastrados: 0, descontinuados: 0, reativados: 0, atualizados: 0 };
  // One transaction covers all rows, so a failure midway doesn't leave the table half updated.
  context.transaction(() => {
    const standard = context.records(NcmSchema, "");
    for (const ncm of knownNcms) {
      const id = codeId(ncm.codigo!);
      const row = standard.find(id);
      // Stays undefined for codes that aren't revoked, and so also serves as the test in the
      // branches below.
      const substitutos = revoked[ncm.codigo!]?.map((codigo) => ({
        codigo,
        descricao: knownNcms.find((known) => known.codigo === codigo)?.descricao,
      }));
      if (!row) {
        // Revoked codes were taken out of the set, so they are never created here, only marked if
        // present. Hidden rows are skipped as well.
        if (!codes.has(ncm.codigo!) || standard.hidden({ ids: [id] }).length) continue;
        standard.create(ncm, id);
        counts.cadastrados++;
      } else if (substitutos && !row.descontinuado) {
        // For 85171231 the first run sets the mark and names 85171300 as its replacement. On the
        // next run no branch applies, so repeating the update is harmless and counts nothing.
        standard.update(id, { ...row, descontinuado: true, substitutos });
        counts.descontinuados++;
      } else if (!substitutos && row.descontinuado) {
        standard.update(id, { ...row, descontinuado: false, substitutos: [] });
        counts.reativados++;
      }
    }
  });
  // A total of zero selects the message that the table was already up to date.
  const changes = Object.values(counts).reduce((total, count) => total + count, 0);
  return {
    ato: answer.ato,
    vigentesOficiais: codes.size,
    ...counts,
    resultado: changes ? "Tabela atualizada" : "A tabela já estava em dia",
  };
});
