/** The standard chart of accounts of a new company, and the accounts that its settings use by default. */
import { ConfigSchema } from "#schema/config/config_pb.js";
import type { VendasJson } from "#schema/config/sales_pb.js";
import { PlanoContaSchema, type PlanoContaJson } from "#schema/planocontas/plano_contas_pb.js";
import { newConfig } from "../../../../src/core/config/model.ts";
import { OUTSIDE } from "../../../../src/modules/cash/shared/incomeStatement.ts";
import type { Context } from "../../../core/context.ts";
import { isMei } from "../../../core/federalRegister.ts";
import { keepForGood } from "../../../core/samples/examples.ts";

keepForGood(PlanoContaSchema.typeName);

export const SALES = "Vendas de produtos e serviços";
const OTHER_COSTS = "Outras despesas";
const COMMISSIONS = "Comissões";
/** Names of accounts that are used if they exist, since no setting names them. */
export const GOODS = "Compra para revenda";
export const MATERIALS = "Matérias-primas";
/** Fixed assets: they are bought for years, and are no cost of their month. */
export const ASSETS = "Máquinas, móveis e veículos";
export const CARD_FEES = "Taxas de cartão";
export const BANK_FEES = "Tarifas bancárias";
export const INTEREST_RECEIVED = "Juros recebidos";
export const INTEREST_PAID = "Juros pagos";
export const DISCOUNTS = "Descontos obtidos";
export const LOANS = "Empréstimos";
/** The account for surplus cash, kept apart from sales, whose total must be the same everywhere. */
export const TILL_SURPLUS = "Sobras de caixa";

type Group = [name: string, ...accounts: string[]];
const chart: { nome: string; tipo: string; groups: Group[] }[] = [
  {
    nome: "Receitas",
    tipo: "R",
    groups: [
      ["Vendas", SALES, "Fretes cobrados"],
      ["Outras receitas", INTEREST_RECEIVED, DISCOUNTS, TILL_SURPLUS],
    ],
  },
  {
    nome: "Despesas",
    tipo: "D",
    groups: [
      ["Mercadorias", GOODS, "Embalagens", "Fretes sobre compras", MATERIALS],
      ["Pessoal", "Salários", COMMISSIONS, "Encargos e benefícios"],
      ["Ocupação", "Aluguel", "Energia elétrica", "Água e esgoto", "Internet e telefone"],
      ["Administrativas", "Contabilidade", "Material de escritório", "Sistemas e assinaturas", OTHER_COSTS],
      ["Impostos", "Impostos sobre vendas", "Taxas e licenças"],
      ["Financeiras", BANK_FEES, CARD_FEES, INTEREST_PAID],
    ],
  },
  {
    nome: "Fora do resultado",
    tipo: OUTSIDE,
    groups: [
      ["Sócios e bancos", LOANS, "Aportes dos sócios", "Retiradas dos sócios"],
      ["Investimentos", ASSETS],
    ],
  },
];

const place = (index: number, digits: number) => String(index + 1).padStart(digits, "0");

/** Makes the standard chart, unless the company ever had an account: its changes and deletions stay. */
export function makeStandardChart(context: Context): void {
  const plan = context.records(PlanoContaSchema);
  if (plan.exists() || plan.hidden({ limit: 1 }).length) return;
  chart.forEach(({ nome, tipo, groups }, first) => {
    const top = plan.create({ codigo: String(first + 1), nome, tipo });
    groups.forEach(([groupName, ...accounts], second) => {
      const group = plan.create({
        codigo: `${top.codigo}.${place(second, 2)}`,
        nome: groupName,
        tipo,
        parentId: top.id,
      });
      accounts.forEach((name, third) =>
        plan.create({ codigo: `${group.codigo}.${place(third, 3)}`, nome: name, tipo, parentId: group.id }),
      );
    });
  });
}

/** The members of the settings that name accounts, filled from the standard chart. */
export function standardPlaces(context: Context): VendasJson {
  const find = (nome: string): PlanoContaJson => context.records(PlanoContaSchema).first({ match: { nome } }) ?? {};
  const [income, costs, commissions] = [SALES, OTHER_COSTS, COMMISSIONS].map(find);
  return {
    planoContaEntradaId: income.id,
    planoContaEntradaNome: income.nome,
    planoContaSaidaId: costs.id,
    planoContaSaidaNome: costs.nome,
    comissaoPlanoContaId: commissions.id,
    comissaoPlanoContaNome: commissions.nome,
  };
}

/**
 * Until the owner decides otherwise, larger discounts and money that goes back need somebody who may release them. So do lower
 * prices: typing one would be a discount that nobody asks about.
 */
export const FIRST_LIMITS: VendasJson = {
  descontoMaximo: 10,
  variacaoPrecoExigeLiberacao: true,
  limiteVariacaoPrecoMin: 10,
  estornoPagamentoExigeLiberacao: true,
};

/** Prepares the books of a new company. */
export function openBooks(context: Context): void {
  makeStandardChart(context);
  const config = newConfig();
  const { name, cpfCnpj } = context.orgs.get(context.orgId);
  // The company's record knows only whether it is in the Simples, and the notes of a MEI say something else.
  const dfe = isMei(cpfCnpj) ? { ...config.dfe, regimeTributario: "INDIVIDUAL" } : config.dfe;
  const vendas = { ...config.vendas, ...FIRST_LIMITS, ...standardPlaces(context) };
  context.records(ConfigSchema).create({ ...config, nome: name?.slice(0, 60), dfe, vendas }, context.orgId);
}
