import { CaixaSchema, CaixaService, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { fromCents } from "../../../src/core/money/money.ts";
import { budgetProblem } from "../../../src/modules/cash/shared/budgets.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";
import { accountOf, SALES_ACCOUNT } from "./shared/accounts.ts";
import { balanceOf } from "./shared/balances.ts";

const withBalance = (context: Context, account: CaixaJson): CaixaJson => ({ ...account, saldo: fromCents(balanceOf(context, account.id!)) });

rule(CaixaService.method.list, (request, context, generic) => {
  // The account of sales is there from the start.
  accountOf(context);
  return { caixaList: generic(request).caixaList?.map((account) => withBalance(context, account)) };
});

rule(CaixaService.method.get, ({ id = "" }, context) => {
  const account = id === SALES_ACCOUNT ? accountOf(context) : context.records(CaixaSchema).get(id);
  return { caixa: withBalance(context, account) };
});

rule(CaixaService.method.create, ({ caixa = {} }, _context, generic) => generic({ caixa: ready(caixa) }));

rule(CaixaService.method.update, ({ caixa = {}, ...request }, context, generic) => {
  const stored = context.records(CaixaSchema).get(request.id || caixa.id || "");
  const paths = request.updateMask?.paths ?? [];
  const changes = (member: "nome" | "tipoMoeda") => (!paths.length || paths.includes(member)) && caixa[member] !== stored[member];
  if (stored.nome === SALES_ACCOUNT && changes("nome")) throw invalid(`A conta "${SALES_ACCOUNT}" recebe as vendas e mantém o nome.`, "caixa.nome");
  if (changes("tipoMoeda") && balanceOf(context, stored.id!) !== 0) throw invalid(`A conta "${stored.nome}" tem saldo e mantém a moeda.`, "caixa.tipoMoeda");
  const answer = generic({ ...request, caixa: ready(caixa) });
  return { caixa: withBalance(context, answer.caixa!) };
});

rule(CaixaService.method.delete, ({ id = "", ...request }, context, generic) => {
  const { nome } = context.records(CaixaSchema).get(id);
  if (nome === SALES_ACCOUNT) throw invalid(`A conta "${SALES_ACCOUNT}" recebe as vendas e não pode ser excluída.`);
  if (balanceOf(context, id) !== 0) throw invalid(`A conta "${nome}" ainda tem saldo. Transfira o dinheiro antes de excluir.`);
  return generic({ ...request, id, hard: false });
});

/** Of a card, nothing is kept with which somebody could pay. */
function ready(account: CaixaJson): CaixaJson {
  const { card, nome, monthlyBudgetOverrides } = account;
  const problem = budgetProblem(monthlyBudgetOverrides);
  if (problem) throw invalid(problem, "caixa.monthlyBudgetOverrides");
  const named = nome === undefined ? account : { ...account, nome: nome.trim() };
  if (!card) return named;
  const digits = (card.cardNumber ?? "").replace(/\D/g, "").slice(-4);
  return { ...named, card: { ...card, cardNumber: digits && `**** ${digits}`, cardCvv: "" } };
}
