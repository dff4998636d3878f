/** Suggests the chart account of titles: by similar ones that were classified before, else by an AI. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { ListContasRequestJson } from "#schema/contas/operations_pb.js";
import { ContasService } from "#schema/contas/service_pb.js";
import type { SugestaoPlanoContaJson } from "#schema/contas/summaries_pb.js";
import { PlanoContaSchema, type PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { plainWord } from "../../../src/core/fields/table.ts";
import type { TitleKind } from "../../../src/modules/titles/shared/kinds.ts";
import type { Context } from "../../core/context.ts";
import { Refusal } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { askAi, defineAi } from "../ai/shared/askAi.ts";
import { closest } from "../ai/shared/words.ts";
import { usualPlaces } from "../cash/shared/usualPlaces.ts";
import { titleFilter } from "./shared/queries.ts";
import { kindOf } from "./rights.ts";
import { titles } from "./shared/titles.ts";

/** Most titles for which suggestions are made, and most earlier ones that are compared. */
const MOST = { answered: 100, known: 3000 };
/** Words that say nothing, since titles of every kind have them. */
const empty = new Set(["conta", "contas", "pagamento", "fatura", "parcela", "mensal", "referente", "compra", "venda"]);

const wordsOf = (text = ""): Set<string> =>
  new Set(
    text
      .split(/[^\p{L}]+/u)
      .map(plainWord)
      .filter((word) => word.length > 2 && !empty.has(word)),
  );

interface Known {
  /** The title's id, so that it is not compared with itself. */
  title?: string;
  account: string;
  person: string;
  words: Set<string>;
}

/** The share of a person's titles that must have the same chart account for it to be his usual one. */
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

/** Chart accounts for this kind of title, without those that group others. */
function openAccounts(context: Context, kind: TitleKind): PlanoContaJson[] {
  const chart = context.records(PlanoContaSchema).list();
  const groups = new Set(chart.map(({ parentId }) => parentId));
  return chart.filter(({ id, tipo }) => !groups.has(id) && tipo !== (kind === "pag" ? "R" : "D"));
}

/** Suggests an account by the title's words, else by its person. */
function suggest(title: ContasJson, known: readonly Known[], usual: ReadonlyMap<string, string>): string | undefined {
  const words = wordsOf(title.descricao);
  let best = { account: "", shared: 0 };
  for (const { title: own, account, words: others } of known) {
    if (own && own === title.id) continue;
    const shared = [...words].filter((word) => others.has(word)).length;
    // Accept only if all words of the shorter text match.
    if (shared > best.shared && shared === Math.min(words.size, others.size)) best = { account, shared };
  }
  return best.account || usual.get(title.pessoaId ?? "");
}

/** Asks an AI about titles that the words don't decide. */
const choosing = defineAi({
  id: "contas.plano",
  title: "Plano de contas das contas",
  type: "text",
  instruction:
    "Classifique contas a pagar ou a receber de uma empresa no plano de contas dela. Em contas, o que classificar; em planos, os únicos que você pode escolher. Responda com o id da conta e o id do plano. Deixe de fora o que nenhum plano descreve.",
  shape: { sugestoes: [{ contaId: "", planoId: "" }] },
  play: ({ contas, planos }: Question) => ({
    sugestoes: contas.flatMap(({ id, descricao, pessoa }) => {
      const text = `${descricao} ${pessoa}`.split(/\s+/).filter((word) => !empty.has(plainWord(word)));
      const found = closest(text.join(" "), planos, ({ nome }) => nome);
      return found ? [{ contaId: id, planoId: found.id }] : [];
    }),
  }),
});

interface Question {
  contas: { id: string; descricao: string; pessoa: string }[];
  planos: { id: string; nome: string }[];
}

/** The AI's suggestions by title; empty if the company has no AI. */
async function askForAccounts(
  context: Context,
  titles: readonly ContasJson[],
  accounts: ReadonlyMap<string, string>,
  integrationId: string,
): Promise<{ chosen: Map<string, string>; aviso?: string }> {
  if (!titles.length || !accounts.size) return { chosen: new Map() };
  const question: Question = {
    contas: titles.map(({ id = "", descricao = "", pessoaNome = "" }) => ({ id, descricao, pessoa: pessoaNome })),
    planos: [...accounts].map(([id, nome]) => ({ id, nome })),
  };
  try {
    const { sugestoes } = await askAi(context, choosing, question, { integrationId });
    const known = sugestoes.filter(({ planoId }) => accounts.has(planoId));
    return { chosen: new Map(known.map(({ contaId, planoId }) => [contaId, planoId])) };
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    return { chosen: new Map(), ...(error.code !== "AI_NOT_CONFIGURED" && { aviso: error.message }) };
  }
}

rule(
  ContasService.method.sugerePlanoContaIa,
  async ({ listContasRequest: wanted = {}, aiIntegrationId = "" }, context) => {
    const tipo = kindOf(wanted.tipo);
    const usualId = usualPlaces(context, tipo === "rec").planoContaId ?? "";
    /** Whether the user has chosen no chart account, so that the title has none or the default one. */
    const isOpen = ({ planoContaId }: ContasJson) => !planoContaId || planoContaId === usualId;
    const list = (request: ListContasRequestJson) =>
      titles(context).list({ ...titleFilter(context, request), limit: MOST.answered + 1, page: 0, skip: 0 });
    // Selected titles get suggestions even if they have an account.
    const isChosen = Boolean(wanted.ids?.length || wanted.filter?.ids?.length);
    const rest = { ...wanted, semPlanoConta: false };
    const open = isChosen
      ? list(rest)
      : [...list({ ...wanted, semPlanoConta: true }), ...(usualId ? list({ ...rest, planoContaId: usualId }) : [])];
    if (!open.length) return { sugestoes: [], haMais: false };
    const accounts = new Map(openAccounts(context, tipo).map((account) => [account.id!, account.nome ?? ""]));
    const earlier = titles(context).list({
      match: { tipo },
      conditions: [
        { fieldName: "planoContaId", operator: "NOT_NULL" },
        ...(usualId ? [{ fieldName: "planoContaId", value: usualId, not: true }] : []),
      ],
      orderBy: [{ fieldName: "createdAt", direction: "DESC" }],
      limit: MOST.known,
    });
    const known = [
      ...earlier.flatMap(({ id, planoContaId = "", pessoaId = "", descricao }): Known[] =>
        accounts.has(planoContaId)
          ? [{ title: id, account: planoContaId, person: pessoaId, words: wordsOf(descricao) }]
          : [],
      ),
      // Compare with the names of the accounts, too.
      ...[...accounts].map(([account, nome]): Known => ({ account, person: "", words: wordsOf(nome) })),
    ];
    const usual = usualAccounts(known);
    const shown = open.slice(0, MOST.answered);
    const byWords = new Map(shown.map((title) => [title.id, suggest(title, known, usual)]));
    const { chosen, aviso } = await askForAccounts(
      context,
      shown.filter((title) => isOpen(title) && !byWords.get(title.id)),
      accounts,
      aiIntegrationId,
    );
    const sugestoes = shown.flatMap((title): SugestaoPlanoContaJson[] => {
      const planoContaId = byWords.get(title.id) ?? chosen.get(title.id!) ?? "";
      // Include titles without a suggestion, so that the user can choose. Leave out those whose account the user has set, unless another one is
      // suggested.
      if (!isOpen(title) && (!planoContaId || planoContaId === title.planoContaId)) return [];
      const { id: contaId, descricao, pessoaNome, valor } = title;
      return [
        { contaId, descricao, pessoaNome, valor, planoContaId, planoContaNome: accounts.get(planoContaId) ?? "" },
      ];
    });
    return { sugestoes, haMais: open.length > MOST.answered, aviso };
  },
);
