/** Price tables. */
import { TabelaPrecoSchema, TabelaPrecoService, type TabelaPrecoJson } from "#schema/tabelapreco/tabelapreco_pb.js";
import { inLists } from "../../../src/core/format/lists.ts";
import { besideColleagues } from "../../core/colleagues.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { changed } from "../../core/registers.ts";
import { mapInPortions } from "../../core/pieces.ts";
import { rule } from "../../core/rules.ts";
import { demandLiving } from "../../core/uses.ts";
import { resolvePrices, tablesOf } from "./shared/prices.ts";

/** Prepares a table for storing: with captions, and each entry for either a product or a maker. */
function settleTable(context: Context, table: TabelaPrecoJson, stored?: TabelaPrecoJson): TabelaPrecoJson {
  demandLiving(context, TabelaPrecoSchema, table, stored);
  // Products and makers share this set, so each of them can appear at most once in a table, and no
  // two entries compete for the same one.
  const seen = new Set<string>();
  const itens = (table.itens ?? []).map((item, index) => {
    const { id = "", produtoId = "", fabricanteId = "", produtoNome, fabricanteNome } = item;
    const name = produtoNome || fabricanteNome || `Item ${index + 1}`;
    // The two negations are equal when both ids are present or both are missing, and either case
    // is refused. Exactly one of them must be filled.
    if (!produtoId === !fabricanteId)
      throw invalid(`Escolha um produto ou um fabricante para ${name}.`, `tabelaPreco.itens[${index}]`);
    const key = produtoId || fabricanteId;
    if (seen.has(key)) throw invalid(`${name} está duas vezes na tabela.`, `tabelaPreco.itens[${index}]`);
    seen.add(key);
    // A new entry without an id takes that of its product or maker, which the check above has
    // already shown to be unique among the keys.
    return { ...item, id: id || key };
  });
  // The caption is derived from inativa each time, so a caption sent by the caller is overwritten
  // and the two cannot disagree.
  return { ...table, nome: table.nome?.trim(), itens, situacaoCaption: table.inativa ? "INATIVO" : "ATIVO" };
}

rule(TabelaPrecoService.method.create, ({ tabelaPreco = {} }, context) => ({
  tabelaPreco: context.records(TabelaPrecoSchema).create(settleTable(context, tabelaPreco)),
}));

rule(TabelaPrecoService.method.update, ({ id = "", tabelaPreco = {}, updateMask }, context) => {
  const records = context.records(TabelaPrecoSchema);
  const stored = records.get(id || tabelaPreco.id || "");
  // The change is first combined with the stored table, and only the result goes to settleTable.
  // That way the checks for missing and repeated entries see the whole table, even if only some
  // fields were sent.
  const sent = besideColleagues(context, TabelaPrecoSchema, stored, tabelaPreco, updateMask);
  const next = changed(TabelaPrecoSchema, stored, sent, updateMask);
  return { tabelaPreco: records.update(stored.id!, settleTable(context, next, stored)) };
});

/**
 * Products per portion when resolving prices: 450 products are handled as 200, 200 and 50.
 */
const AT_ONCE = 200;

rule(TabelaPrecoService.method.resolvePrecos, async ({ produtos = [], ...sale }, context) => {
  // Each portion receives the same details of the sale. The partial results are flattened into one
  // list at the end.
  const found = await mapInPortions(inLists(produtos, AT_ONCE), (part) =>
    resolvePrices(context, { ...sale, produtos: part }),
  );
  return { precos: found.flat() };
});

rule(TabelaPrecoService.method.getTabelaDoCliente, ({ clienteId, canal }, context) => {
  // Only the first table found counts. If there is none, both fields of the answer are undefined
  // and no error is raised.
  const [table] = tablesOf(context, { clienteId, canal });
  return { tabelaId: table?.id, tabelaNome: table?.nome };
});
