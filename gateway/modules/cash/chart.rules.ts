/** The chart of accounts: codes follow the place in the tree, and accounts with postings cannot be deleted. */
import { CentroCustoSchema, CentroCustoService } from "#schema/centrocusto/centro_custo_pb.js";
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ContasSchema } from "#schema/contas/contas_pb.js";
import { MovimentoCaixaSchema } from "#schema/movimentocaixa/movimento_caixa_pb.js";
import { PlanoContaSchema, PlanoContaService, type PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { budgetProblem } from "../../../src/modules/cash/shared/budgets.ts";
import { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { beforeRestoring } from "../../core/restoring.ts";
import { rule } from "../../core/rules.ts";
import { reportAnswer } from "../reports/shared/files.ts";
import { chart, childrenOf, codeAt, demandNotInSettings, groupsOthers, placeAccount } from "./shared/chart.ts";

const { method } = PlanoContaService;

/**
 * Looks in both cash movements and bills, so one posting in either is enough to block a deletion;
 * the same test serves chart accounts and cost centres.
 */
const isUsed = (context: Context, match: { planoContaId: string } | { centroCustoId: string }) =>
  context.records(MovimentoCaixaSchema).exists({ match }) || context.records(ContasSchema).exists({ match });

/**
 * A budget problem arrives as text rather than as an exception; it is thrown here with the field
 * path, before anything is stored.
 */
function demandBudgets({ monthlyBudgetOverrides }: PlanoContaJson): void {
  const problem = budgetProblem(monthlyBudgetOverrides);
  if (problem) throw invalid(problem, "planoConta.monthlyBudgetOverrides");
}

/** Updates an account; its place, code and kind change only by moving it. */
rule(method.update, ({ planoConta = {}, ...request }, context, generic) => {
  // The stored parentId, codigo and tipo are spread last, so values sent for them by the caller
  // are overwritten. Changing them here would leave the codes of sibling accounts and of those
  // below out of step, which method.move renumbers together.
  demandBudgets(planoConta);
  const { parentId, codigo, tipo } = chart(context).get(request.id || planoConta.id || "");
  return generic({ ...request, planoConta: { ...planoConta, parentId, codigo, tipo } });
});

rule(method.create, ({ planoConta = {} }, context, generic) => {
  demandBudgets(planoConta);
  return generic({ planoConta: placeAccount(context, planoConta) });
});

/** Checks a restored account: its code may be taken, and its group moved or used for postings. */
beforeRestoring(PlanoContaSchema, (context, account) => {
  const { id = "", codigo = "", nome, parentId = "" } = account;
  if (parentId && !chart(context).find(parentId))
    throw invalid(`O grupo da conta ${codigo} ${nome} foi excluído. Restaure o grupo antes.`);
  // The code is blanked before placing, so the old one is not carried into the proposal. The
  // proposal is written only if one of the two tests below calls for it.
  const placed = placeAccount(context, { ...account, codigo: "" });
  // The account being restored counts itself here, so the code is taken only from the second match
  // on.
  const isTaken = chart(context).count({ match: { codigo } }) > 1;
  // Compares what precedes the last number of both codes. With a restored 1.2.03 and a proposed
  // 1.2.07 both give "1.2." and the free old code stays; if the group is now 1.4, "1.2." differs
  // from "1.4." and the account takes its new place.
  const [start] = (placed.codigo ?? "").split(/\d+$/);
  if (isTaken || codigo.replace(/\d+$/, "") !== start) chart(context).update(id, placed);
});

rule(method.delete, ({ id = "", ...request }, context, generic) => {
  const account = chart(context).get(id);
  const { codigo, nome } = account;
  // All refusals come before the generic deletion, and the accounts below are checked first, so a
  // group is refused even without postings of its own.
  if (groupsOthers(context, id)) throw invalid(`A conta ${codigo} ${nome} agrupa outras. Mova ou exclua essas antes.`);
  demandNotInSettings(context, account, "excluir");
  if (isUsed(context, { planoContaId: id }))
    throw invalid(`A conta ${codigo} ${nome} tem lançamentos e não pode ser excluída.`);
  return generic({ ...request, id });
});

rule(method.move, ({ id = "", parentId = "", afterId = "" }, context) =>
  context.transaction(() => {
    const moved = chart(context).get(id);
    const parent = parentId ? chart(context).get(parentId) : undefined;
    // Collects the target group and the groups above it. The set also ends the walk if parent
    // links form a circle, and a parent that is not found ends it too.
    const above = new Set<string>();
    for (
      let next = parent;
      next && !above.has(next.id!);
      next = next.parentId ? chart(context).find(next.parentId) : undefined
    )
      above.add(next.id!);
    // Finding the moved account here means that the target is the account itself or lies below it;
    // the move would cut that branch off from the tree.
    if (above.has(id))
      throw invalid(`A conta ${moved.codigo} ${moved.nome} não pode ficar abaixo de si mesma.`, "parentId");
    if (parent) demandNotInSettings(context, parent, "pôr contas dentro dela");
    // The moved account is taken out first, so positions are counted among the others, also when
    // it stays in the same group.
    const siblings = childrenOf(context, parentId).filter((sibling) => sibling.id !== id);
    // One past the position of the chosen sibling: the third one has index 2 and gives place 3. A
    // sibling that is not found gives -1 + 1 = 0, which the next line refuses; without afterId, 0
    // means first in the group.
    const place = afterId ? siblings.findIndex((sibling) => sibling.id === afterId) + 1 : 0;
    if (afterId && !place) throw invalid("A conta escolhida como anterior não está neste grupo.", "afterId");
    // Codes as they were before the move, to tell at the end which accounts have changed.
    const codes = new Map(
      chart(context)
        .list()
        .map((account) => [account.id, account.codigo]),
    );
    // Numbers a group from 1 and goes down into each account with the record just stored, so that
    // codes below build on the new code. Accounts that keep both code and group are not written
    // again.
    const renumber = (accounts: PlanoContaJson[], group: PlanoContaJson | undefined) =>
      accounts.forEach((account, index) => {
        // Read the accounts below first, in the order of their codes, which change next.
        const below = childrenOf(context, account.id);
        const codigo = codeAt(group, index + 1);
        const isMoved = account.id === id && (account.parentId ?? "") !== parentId;
        // Only the moved account gets the new parentId. The kind follows the group, and at the top
        // level, where there is no group, each account keeps its own.
        const next = { ...account, codigo, ...(account.id === id && { parentId }), tipo: group?.tipo || account.tipo };
        const kept = account.codigo !== codigo || isMoved ? chart(context).update(account.id!, next) : account;
        renumber(below, kept);
      });
    const before = moved.parentId ?? "";
    // Puts the moved account at its place in a copy of the list and numbers the whole target
    // group.
    renumber(siblings.toSpliced(place, 0, moved), parent);
    // Closes the gap in the group it left. That group is read afresh, because the first
    // renumbering may have changed its code; within one group the first pass was enough.
    if (before !== parentId) renumber(childrenOf(context, before), before ? chart(context).get(before) : undefined);
    return {
      changed: chart(context)
        .list()
        .filter(({ id: one, codigo }) => codes.get(one) !== codigo),
    };
  }),
);

rule(CentroCustoService.method.report, async ({ filter = {}, reportName, sendByEmail }, context) => {
  // The limit and page of the filter are replaced for the data, while the report still receives
  // the filter as it was sent.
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
  // The settings may name this cost centre for sales postings, so it is refused even if nothing
  // has been posted to it yet.
  if (context.records(ConfigSchema).find(context.orgId)?.vendas?.centroCustoId === id)
    throw invalid(
      `O centro de custo "${nome}" recebe lançamentos que o sistema faz. Escolha outro nas configurações antes de excluir.`,
    );
  if (isUsed(context, { centroCustoId: id }))
    throw invalid(`O centro de custo "${nome}" tem lançamentos e não pode ser excluído.`);
  return generic({ ...request, id });
});
