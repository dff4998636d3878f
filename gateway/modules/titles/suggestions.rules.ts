/** Which account of the chart a title belongs to: as the company has classified others, else as an AI proposes. */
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

/** Titles that one answer classifies, and earlier ones from which it learns. */
const MOST = { answered: 100, known: 3000 };
/** Words that stand in titles of every kind. */
const empty = new Set(["conta", "contas", "pagamento", "fatura", "parcela", "mensal", "referente", "compra", "venda"]);

const wordsOf = (text = ""): Set<string> =>
  new Set(
    text
      .split(/[^\p{L}]+/u)
      .map(plainWord)
      .filter((word) => word.length > 2 && !empty.has(word)),
  );

interface Known {
  /** The title itself tells nothing of its own place. */
  title?: string;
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

/** The account for a title: its words decide, then its person. */
function suggest(title: ContasJson, known: readonly Known[], usual: ReadonlyMap<string, string>): string | undefined {
  const words = wordsOf(title.descricao);
  let best = { account: "", shared: 0 };
  for (const { title: own, account, words: others } of known) {
    if (own && own === title.id) continue;
    const shared = [...words].filter((word) => others.has(word)).length;
    // All words of the shorter text.
    if (shared > best.shared && shared === Math.min(words.size, others.size)) best = { account, shared };
  }
  return best.account || usual.get(title.pessoaId ?? "");
}

/** What words alone don't tell. */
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

/** The AI's choice by title. Whoever has chosen no AI gets on without one. */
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
    /** Whoever chose no account got the usual one. */
    const isOpen = ({ planoContaId }: ContasJson) => !planoContaId || planoContaId === usualId;
    const list = (request: ListContasRequestJson) =>
      titles(context).list({ ...titleFilter(context, request), limit: MOST.answered + 1, page: 0, skip: 0 });
    // Chosen ones are looked at whatever account they have.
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
      // An account's own name tells what belongs there, too.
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
      // Titles that nothing speaks for come as well: the user chooses their account. Others stay as somebody has put them.
      if (!isOpen(title) && (!planoContaId || planoContaId === title.planoContaId)) return [];
      const { id: contaId, descricao, pessoaNome, valor } = title;
      return [
        { contaId, descricao, pessoaNome, valor, planoContaId, planoContaNome: accounts.get(planoContaId) ?? "" },
      ];
    });
    return { sugestoes, haMais: open.length > MOST.answered, aviso };
  },
);
