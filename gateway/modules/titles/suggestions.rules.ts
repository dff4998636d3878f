/** Which account of the chart a title belongs to, as the company has classified others: no outside service is asked. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { ContasService } from "#schema/contas/service_pb.js";
import type { SugestaoPlanoContaJson } from "#schema/contas/summaries_pb.js";
import { PlanoContaSchema, type PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { plainWord } from "../../../src/core/fields/table.ts";
import type { TitleKind } from "../../../src/modules/titles/shared/kinds.ts";
import type { Context } from "../../core/context.ts";
import { rule } from "../../core/rules.ts";
import { titleFilter } from "./shared/queries.ts";
import { kindOf } from "./rights.ts";
import { titles } from "./shared/titles.ts";

/** Titles that one answer classifies, and earlier ones from which it learns. */
const MOST = { answered: 100, known: 3000 };
/** They stand in titles of every kind. */
const empty = new Set(["conta", "contas", "pagamento", "fatura", "parcela", "mensal", "referente", "compra", "venda"]);

const wordsOf = (text = ""): Set<string> =>
  new Set(
    text
      .split(/[^\p{L}]+/u)
      .map(plainWord)
      .filter((word) => word.length > 2 && !empty.has(word)),
  );

interface Known {
  account: string;
  person: string;
  words: Set<string>;
}

/** What somebody's titles are nearly always booked under. */
const USUAL = 0.6;
function usualAccounts(known: readonly Known[]): Map<string, string> {
  const byPerson = Map.groupBy(
    known.filter(({ person }) => person),
    ({ person }) => person,
  );
  return new Map(
    [...byPerson].flatMap(([person, own]) => {
      const counts = [...Map.groupBy(own, ({ account }) => account)].map(([account, { length }]) => ({
        account,
        share: length / own.length,
      }));
      const most = counts.sort((a, b) => b.share - a.share)[0]!;
      return most.share >= USUAL ? [[person, most.account] as const] : [];
    }),
  );
}

/** Accounts that take postings of this kind: those that group others do not. */
function openAccounts(context: Context, kind: TitleKind): PlanoContaJson[] {
  const chart = context.records(PlanoContaSchema).list();
  const groups = new Set(chart.map(({ parentId }) => parentId));
  return chart.filter(({ id, tipo }) => !groups.has(id) && tipo !== (kind === "pag" ? "R" : "D"));
}

/** Its words decide, then its person. */
function suggest(title: ContasJson, known: readonly Known[], usual: ReadonlyMap<string, string>): string | undefined {
  const words = wordsOf(title.descricao);
  let best = { account: "", shared: 0 };
  for (const { account, words: others } of known) {
    const shared = [...words].filter((word) => others.has(word)).length;
    // All words of the shorter text.
    if (shared > best.shared && shared === Math.min(words.size, others.size)) best = { account, shared };
  }
  return best.account || usual.get(title.pessoaId ?? "");
}

rule(ContasService.method.sugerePlanoContaIa, ({ listContasRequest: wanted = {} }, context) => {
  const tipo = kindOf(wanted.tipo);
  const query = titleFilter(context, { ...wanted, semPlanoConta: true });
  const open = titles(context)
    .list({ ...query, limit: MOST.answered + 1, page: 0, skip: 0 })
    .filter(({ planoContaId }) => !planoContaId);
  if (!open.length) return { sugestoes: [], haMais: false };
  const accounts = new Map(openAccounts(context, tipo).map((account) => [account.id!, account.nome ?? ""]));
  const earlier = titles(context).list({
    match: { tipo },
    conditions: [{ fieldName: "planoContaId", operator: "NOT_NULL" }],
    orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
    limit: MOST.known,
  });
  const known = [
    ...earlier.flatMap(({ planoContaId = "", pessoaId = "", descricao }): Known[] =>
      accounts.has(planoContaId) ? [{ account: planoContaId, person: pessoaId, words: wordsOf(descricao) }] : [],
    ),
    // An account's own name tells what belongs there, too.
    ...[...accounts].map(([account, nome]): Known => ({ account, person: "", words: wordsOf(nome) })),
  ];
  const usual = usualAccounts(known);
  // Titles that nothing speaks for come as well: the user chooses their account.
  const sugestoes = open.slice(0, MOST.answered).map((title): SugestaoPlanoContaJson => {
    const planoContaId = suggest(title, known, usual) ?? "";
    const { id: contaId, descricao, pessoaNome, valor } = title;
    return { contaId, descricao, pessoaNome, valor, planoContaId, planoContaNome: accounts.get(planoContaId) ?? "" };
  });
  return { sugestoes, haMais: open.length > MOST.answered };
});
