import { CaixaSchema, type CaixaJson } from "#schema/caixa/caixa_pb.js";
import { CentroCustoSchema } from "#schema/centrocusto/centro_custo_pb.js";
import type { Sample } from "../../core/samples/samples.ts";
import { makeStandardChart } from "./shared/standardChart.ts";

const accounts: CaixaJson[] = [
  { nome: "VENDAS", tipo: "TIPO_CAIXA_DINHEIRO" },
  { nome: "Cofre", tipo: "TIPO_CAIXA_DINHEIRO" },
  {
    nome: "Banco Serrano",
    tipo: "TIPO_CAIXA_BANCO",
    bankAccount: { bankName: "Banco Serrano", agency: "0417", account: "25.883-1" },
  },
  {
    nome: "Cartão da empresa",
    tipo: "TIPO_CAIXA_CARTAO",
    card: { cardName: "Cartão da empresa", cardNumber: "**** 4410", cardBrand: "Elo" },
  },
];

/** Adds the sample accounts that the company does not have yet. */
const sample: Sample = (context, size) => {
  const [boxes, centres] = [context.records(CaixaSchema), context.records(CentroCustoSchema)];
  for (const account of size === "full" ? accounts : accounts.slice(0, 3)) {
    if (!boxes.exists({ match: { nome: account.nome } })) boxes.create({ tipoMoeda: "BRL", ...account });
  }
  for (const nome of ["Loja do centro", "Loja virtual", "Administração"])
    if (!centres.exists({ match: { nome } })) centres.create({ nome });
  makeStandardChart(context);
};
export default sample;
