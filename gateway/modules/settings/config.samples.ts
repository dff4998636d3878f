import { ConfigSchema } from "#schema/config/config_pb.js";
import { newConfig } from "../../../src/core/config/model.ts";
import type { Sample } from "../../core/samples/samples.ts";

const sample: Sample = (context, size) => {
  if (size !== "full") return;
  const config = newConfig();
  const { name: nome } = context.orgs.get(context.orgId);
  context.records(ConfigSchema).create(
    {
      ...config,
      nome,
      im: "1187420012",
      vendas: {
        ...config.vendas,
        usaBalanca: true,
        agruparItensIguais: true,
        descontoMaximo: 10,
        margemLucroPadrao: 35,
        margemComissao: 3,
        geraComissaoProduto: true,
        comissaoProdutoVencimentoValor: 30,
        impressaoInfoAdicional: "Trocas em até 7 dias, com a nota e a embalagem fechada.",
      },
      dfe: {
        ...config.dfe,
        regimeTributario: "SIMPLES",
        cnaePrincipal: { codigo: "4712100", nome: "Comércio varejista de mercadorias em geral, com predominância de alimentos" },
        contador: { nome: "Otávio Rezende", email: "otavio@rezendecontabil.example", telefone: "3133310920", crc: "MG-084512/O-3" },
      },
      financeiro: { avisoVencimentoEmail: true, cashbackDiasCredito: 1, cashbackDiasExpira: 90 },
    },
    context.orgId,
  );
};
export default sample;
export const demoOnly = true;
