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

const sample: Sample = (context, size) => {
  for (const account of size === "full" ? accounts : accounts.slice(0, 3)) context.records(CaixaSchema).create({ tipoMoeda: "BRL", ...account });
  for (const nome of ["Loja do centro", "Loja virtual", "Administração"]) context.records(CentroCustoSchema).create({ nome });
  const plan = context.records(PlanoContaSchema);
  Object.entries(chart).forEach(([nome, { tipo, groups }], first) => {
    const top = plan.create({ codigo: String(first + 1), nome, tipo });
    groups.forEach(([groupName, ...names], second) => {
      const codigo = `${top.codigo}.${place(second, 2)}`;
      const group = plan.create({ codigo, nome: groupName, tipo, parentId: top.id });
      names.forEach((name, third) => plan.create({ codigo: `${codigo}.${place(third, 3)}`, nome: name, tipo, parentId: group.id }));
    });
  });
};
export default sample;
