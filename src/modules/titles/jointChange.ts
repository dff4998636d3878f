/*
 * Holds the logic of changing many titles at once, apart from any screen: the rows of the list,
 * the empty form, and the texts that name the target and ask for consent. Titles enter through
 * withTitles, which turns them into rows and reports what was new. filterNames decides which
 * filters count as set, and both usesFilters and targetText rest on it.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { escapeHtml } from "@/core/format/html";
import { formataDinheiro } from "@/core/format/numbers";
import { withNew } from "@/core/kit/records/bulkChange";
import type { JointChange } from "@/modules/titles/shared/ContaService";

/** A listed title. */
export interface TitleRow {
  id: string;
  nome: string;
  divida: number;
  vencimento?: string;
  situacao?: string;
  tipoMoeda?: string;
  cotacaoMoeda?: number;
}

/** Each debt in its own currency. */
export const debtColumn = (caption: string) => ({
  name: "divida",
  caption,
  type: "currency",
  width: 120,
  cellTemplate: (_cell: HTMLElement, { data }: { data: TitleRow }) =>
    escapeHtml(formataDinheiro(data.divida, data.tipoMoeda)),
});

/**
 * Gives a list of one row, or an empty one for a title without an id, so that flatMap drops it. A
 * given debt wins even when it is 0. Without one, a title in "QUITADO" owes 0 and any other owes
 * its full amount: with valor 100, "PENDENTE" gives 100.
 */
export const toTitleRow = ({
  id,
  pessoaNome,
  descricao,
  divida,
  valor,
  vencimento,
  situacao,
  tipoMoeda,
  cotacaoMoeda,
}: ContasJson): TitleRow[] =>
  id
    ? [
        {
          id,
          nome: pessoaNome || descricao || "",
          divida: Number(divida ?? (situacao === "QUITADO" ? 0 : valor) ?? 0),
          vencimento,
          situacao,
          tipoMoeda,
          cotacaoMoeda,
        },
      ]
    : [];

/**
 * The ids are left out because the listed titles are kept apart from the filters.
 */
export type Filters = Omit<JointChange["filtro"], "ids">;
export type Changes = JointChange["alteracoes"];

/**
 * A function and not a constant, so that each form gets nested objects of its own and changing one
 * leaves the others alone.
 */
export const newFilters = (): Required<Filters> => ({
  pessoa: {},
  planoConta: {},
  centroCusto: {},
  semPlanoConta: false,
});

/**
 * Counts as no change at all in countChanges: objects without an id, false flags and a null amount
 * are all passed over.
 */
export const newChanges = (): Changes => ({
  planoConta: {},
  centroCusto: {},
  removerPlanoContas: false,
  removerCentroCustos: false,
  valor: null,
  alterarTipoMoeda: false,
  tipoMoeda: "",
  baixaAutomatica: false,
  naoBaixaAutomatica: false,
  vencimento: null,
});

/** How many of the changes count; a due date is carried along. */
export const countChanges = (changes: Changes): number =>
  [
    changes.planoConta?.id,
    changes.centroCusto?.id,
    changes.removerPlanoContas,
    changes.removerCentroCustos,
    Number(changes.valor ?? 0) !== 0,
    changes.alterarTipoMoeda,
    changes.baixaAutomatica,
    changes.naoBaixaAutomatica,
  ].filter(Boolean).length;

/**
 * A record counts as a filter only with an id, so the empty objects of newFilters give no names.
 * The order here is the order in the text.
 */
const filterNames = ({ pessoa, planoConta, centroCusto, semPlanoConta }: Filters): string[] => [
  ...(pessoa?.id ? ["pessoa"] : []),
  ...(planoConta?.id ? ["plano de contas"] : []),
  ...(centroCusto?.id ? ["centro de custo"] : []),
  ...(semPlanoConta ? ["sem plano de contas"] : []),
];

export const usesFilters = (filters: Filters): boolean => filterNames(filters).length > 0;

/**
 * Listed titles come first, and filters beside them are only hinted at. With nothing listed the
 * filters are spelled out, as in "filtros por pessoa + sem plano de contas".
 */
export function targetText(listed: number, filters: Filters): string {
  const names = filterNames(filters);
  if (listed) return `${listed} conta(s) listada(s)${names.length ? " + filtros" : ""}`;
  return names.length ? `filtros por ${names.join(" + ")}` : "nenhum alvo selecionado";
}

/**
 * With both listed titles and filters the wording makes clear that the two sets add up: the
 * filters do not narrow the list. With filters alone it stresses that every matching title is
 * changed.
 */
export function questionText(changes: number, listed: number, hasFilters: boolean): string {
  const start = `Confirma aplicar ${changes} alteração(ões)`;
  if (listed && hasFilters) return `${start} nas ${listed} contas listadas E também nas que casarem com os filtros?`;
  if (listed) return `${start} em ${listed} conta(s) listada(s)?`;
  return hasFilters ? `${start} em TODAS as contas que casarem com os filtros definidos?` : `${start}?`;
}

/** The list with these titles added, each once, and what there is to tell about it. */
export function withTitles(
  list: readonly TitleRow[],
  added: readonly ContasJson[],
): { list: TitleRow[]; text: string; isNews: boolean } {
  // Titles without an id are gone before withNew counts, so they appear in neither number.
  const { list: next, adicionados, ignorados } = withNew(list, added.flatMap(toTitleRow));
  const parts = [
    adicionados && `${adicionados} conta(s) adicionada(s)`,
    ignorados && `${ignorados} já estava(m) na lista`,
  ];
  // A count of 0 is falsy and leaves its part out, so no stray separator remains. Repeated titles
  // alone are no news.
  return { list: next, text: parts.filter(Boolean).join(". "), isNews: adicionados > 0 };
}
