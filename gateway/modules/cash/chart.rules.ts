/** The chart of accounts: codes follow the place in the tree, and what postings name stays. */
import { CentroCustoSchema, CentroCustoService } from "#schema/centrocusto/centro_custo_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PlanoContaSchema, PlanoContaService, type PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { budgetProblem } from "../../../src/modules/cash/shared/budgets.ts";
import { byCode } from "../../../src/modules/cash/shared/incomeStatement.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { reportAnswer } from "../reports/shared/files.ts";

const { method } = PlanoContaService;
const chart = (context: Context) => context.records(PlanoContaSchema);

const isUsed = (context: Context, match: { planoContaId: string } | { centroCustoId: string }) =>
  context.records(MovimentoCaixaSchema).exists({ match }) || context.records(ContasSchema).exists({ match });

const childrenOf = (context: Context, parentId = "") => chart(context).list({ match: { parentId } }).toSorted(byCode);
/** "1" on the first level, "1.01" on the second, "1.01.003" below. */
const codeAt = (parent: PlanoContaJson | undefined, place: number): string => {
  if (!parent) return String(place);
  const digits = (parent.codigo ?? "").includes(".") ? 3 : 2;
  return `${parent.codigo}.${String(place).padStart(digits, "0")}`;
};

function demandBudgets({ monthlyBudgetOverrides }: PlanoContaJson): void {
  const problem = budgetProblem(monthlyBudgetOverrides);
  if (problem) throw invalid(problem, "planoConta.monthlyBudgetOverrides");
}

/** Its place, and with it its code, changes by moving alone. */
rule(method.update, ({ planoConta = {}, ...request }, context, generic) => {
  demandBudgets(planoConta);
  const { parentId, codigo } = chart(context).get(request.id || planoConta.id || "");
  return generic({ ...request, planoConta: { ...planoConta, parentId, codigo } });
});

rule(method.create, ({ planoConta = {} }, context, generic) => {
  demandBudgets(planoConta);
  const parent = planoConta.parentId ? chart(context).get(planoConta.parentId) : undefined;
  const taken = new Set(childrenOf(context, parent?.id).map(({ codigo }) => codigo));
  let place = taken.size + 1;
  while (taken.has(codeAt(parent, place))) place++;
  const codigo = planoConta.codigo?.trim() || codeAt(parent, place);
  if (chart(context).exists({ match: { codigo } }))
    throw invalid(`Já existe uma conta com o código ${codigo}.`, "planoConta.codigo");
  return generic({ planoConta: { ...planoConta, codigo, tipo: parent?.tipo || planoConta.tipo } });
});

rule(method.delete, ({ id = "", ...request }, context, generic) => {
  const { codigo, nome } = chart(context).get(id);
  if (chart(context).exists({ match: { parentId: id } }))
    throw invalid(`A conta ${codigo} ${nome} agrupa outras. Mova ou exclua essas antes.`);
  const { planoContaEntradaId, planoContaSaidaId, comissaoPlanoContaId, planoContaPerdaCombustivelId } =
    context.records(ConfigSchema).find(context.orgId)?.vendas ?? {};
  if ([planoContaEntradaId, planoContaSaidaId, comissaoPlanoContaId, planoContaPerdaCombustivelId].includes(id)) {
    throw invalid(
      `A conta ${codigo} ${nome} recebe lançamentos que o sistema faz. Escolha outra nas configurações antes de excluir.`,
    );
  }
  if (isUsed(context, { planoContaId: id }))
    throw invalid(`A conta ${codigo} ${nome} tem lançamentos e não pode ser excluída.`);
  return generic({ ...request, id });
});

rule(method.move, ({ id = "", parentId = "", afterId = "" }, context) =>
  context.transaction(() => {
    const moved = chart(context).get(id);
    const parent = parentId ? chart(context).get(parentId) : undefined;
    const above = new Set<string>();
    for (
      let next = parent;
      next && !above.has(next.id!);
      next = next.parentId ? chart(context).find(next.parentId) : undefined
    )
      above.add(next.id!);
    if (above.has(id))
      throw invalid(`A conta ${moved.codigo} ${moved.nome} não pode ficar abaixo de si mesma.`, "parentId");
    const siblings = childrenOf(context, parentId).filter((sibling) => sibling.id !== id);
    const place = afterId ? siblings.findIndex((sibling) => sibling.id === afterId) + 1 : 0;
    if (afterId && !place) throw invalid("A conta escolhida como anterior não está neste grupo.", "afterId");
    const changed: PlanoContaJson[] = [];
    const renumber = (accounts: PlanoContaJson[], group: PlanoContaJson | undefined) =>
      accounts.forEach((account, index) => {
        // Read before its code changes, which tells the order of those below.
        const below = childrenOf(context, account.id);
        const codigo = codeAt(group, index + 1);
        const isMoved = account.id === id && (account.parentId ?? "") !== parentId;
        const next = { ...account, codigo, ...(account.id === id && { parentId }), tipo: group?.tipo || account.tipo };
        const kept = account.codigo !== codigo || isMoved ? chart(context).update(account.id!, next) : account;
        if (account.codigo !== codigo) changed.push(kept);
        renumber(below, kept);
      });
    const before = moved.parentId ?? "";
    renumber(siblings.toSpliced(place, 0, moved), parent);
    if (before !== parentId) renumber(childrenOf(context, before), before ? chart(context).get(before) : undefined);
    return { changed };
  }),
);

rule(CentroCustoService.method.report, async ({ filter = {}, reportName, sendByEmail }, context) => {
  const data = context.records(CentroCustoSchema).list({ ...filter, limit: 0, page: 0 });
  return {
    response: await reportAnswer(context, {
      modulo: "centrocusto_relatorio",
      name: reportName,
      filter,
      data: { data },
      mail: sendByEmail,
    }),
  };
});

rule(CentroCustoService.method.delete, ({ id = "", ...request }, context, generic) => {
  const { nome } = context.records(CentroCustoSchema).get(id);
  if (isUsed(context, { centroCustoId: id }))
    throw invalid(`O centro de custo "${nome}" tem lançamentos e não pode ser excluído.`);
  return generic({ ...request, id });
});
