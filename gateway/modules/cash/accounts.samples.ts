import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import { PlanoContaSchema } from "#schema/planocontas/plano_contas_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

const accounts: CaixaJson[] = [
  { nome: "VENDAS", tipo: "TIPO_CAIXA_DINHEIRO" },
  { nome: "Cofre", tipo: "TIPO_CAIXA_DINHEIRO" },
  { nome: "Banco Serrano", tipo: "TIPO_CAIXA_BANCO", bankAccount: { bankName: "Banco Serrano", agency: "0417", account: "25.883-1" } },
  { nome: "Cartão da empresa", tipo: "TIPO_CAIXA_CARTAO", card: { cardName: "Cartão da empresa", cardNumber: "**** 4410", cardBrand: "Elo" } },
];

type Branch = [name: string, ...children: string[]];
const chart: Record<string, { tipo: string; groups: Branch[] }> = {
  Receitas: {
    tipo: "R",
    groups: [["Vendas", "Venda de mercadorias", "Serviços prestados", "Fretes cobrados"], ["Outras receitas", "Juros recebidos", "Descontos obtidos"]],
  },
  Despesas: {
    tipo: "D",
    groups: [
      ["Mercadorias", "Compra para revenda", "Embalagens", "Fretes sobre compras"],
      ["Pessoal", "Salários", "Comissões", "Encargos e benefícios"],
      ["Ocupação", "Aluguel", "Energia elétrica", "Água e esgoto", "Internet e telefone"],
      ["Administrativas", "Contabilidade", "Material de escritório", "Sistemas e assinaturas"],
      ["Impostos", "Simples Nacional", "Taxas municipais"],
      ["Financeiras", "Tarifas bancárias", "Taxas de cartão", "Juros pagos"],
    ],
  },
};

const place = (index: number, digits: number) => String(index + 1).padStart(digits, "0");

/** The company may have some already: what it sold with, or examples that it took over. */
const sample: Sample = (context, size) => {
  const [boxes, centres, plan] = [context.records(CaixaSchema), context.records(CentroCustoSchema), context.records(PlanoContaSchema)];
  for (const account of size === "full" ? accounts : accounts.slice(0, 3)) {
    if (!boxes.exists({ match: { nome: account.nome } })) boxes.create({ tipoMoeda: "BRL", ...account });
  }
  for (const nome of ["Loja do centro", "Loja virtual", "Administração"]) if (!centres.exists({ match: { nome } })) centres.create({ nome });
  const entry = (codigo: string, nome: string, tipo: string, parentId?: string) => plan.first({ match: { codigo } }) ?? plan.create({ codigo, nome, tipo, parentId });
  Object.entries(chart).forEach(([nome, { tipo, groups }], first) => {
    const top = entry(String(first + 1), nome, tipo);
    groups.forEach(([groupName, ...names], second) => {
      const codigo = `${top.codigo}.${place(second, 2)}`;
      const group = entry(codigo, groupName, tipo, top.id);
      names.forEach((name, third) => entry(`${codigo}.${place(third, 3)}`, name, tipo, group.id));
    });
  });
};
export default sample;
