import { ConfigSchema } from "#schema/config/config_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import type { Sample } from "../../core/samples/samples.ts";
import { seal } from "../../core/vault.ts";
import { moveStock } from "../stock/shared/moveStock.ts";

export const after = ["config", "merchandise"];

/** The second sample company also sells medicines, three of them controlled. */
const medicines = [
  {
    nome: "Clonazepam 2 mg, 30 comprimidos",
    registroMs: "1057303490013",
    classeTerapeutica: 2,
    tipoReceituario: 2,
    ncm: "30049064",
    valorUnitario: 18.9,
    lote: "CZ2604",
  },
  {
    nome: "Amoxicilina 500 mg, 21 cápsulas",
    registroMs: "1023506210029",
    classeTerapeutica: 1,
    tipoReceituario: 5,
    ncm: "30049069",
    valorUnitario: 32.5,
    lote: "AM2611",
  },
  {
    nome: "Metilfenidato 10 mg, 30 comprimidos",
    registroMs: "1006800540018",
    classeTerapeutica: 2,
    tipoReceituario: 4,
    ncm: "30049069",
    valorUnitario: 64.9,
    lote: "MF2609",
  },
];

export const demoOnly = true;
export const isExample = true;

const sample: Sample = (context) => {
  if (context.orgId !== "serra-azul-automacao") return;
  for (const [index, { lote, ...medicine }] of medicines.entries()) {
    const product = context.records(ProdutoSchema).create({
      ...medicine,
      situacao: "ATIVO",
      un: "CX",
      unidadeSngpc: 1,
      codigoProduto: `M${index + 1}`,
      hasBatchControl: true,
      precoCusto: medicine.valorUnitario * 0.6,
    });
    moveStock(context, { origem: "AJUSTE", origemId: product.id!, referencia: "Estoque inicial" }, [
      {
        lineId: "1",
        produtoId: product.id!,
        quantidade: 20,
        custoUnitario: product.precoCusto as number,
        batch: {
          batchNumber: lote,
          expirationDate: new Date(new Date().getFullYear() + 1, 5 + index * 3, 30).toISOString(),
        },
      },
    ]);
  }
  const configs = context.records(ConfigSchema);
  const config = configs.find(context.orgId);
  if (!config) return;
  const farmacia = {
    rtNome: "Lívia Andrade",
    rtCpf: "12345678909",
    rtCrf: "MG-21044",
    sngpcEmail: "livia@serraazul.example",
    sngpcSenha: seal(context.store, "settings", "exemplo"),
    sngpcDiasEntreEnvios: 7,
  };
  configs.update(context.orgId, { ...config, dfe: { ...config.dfe, farmacia } });
};
export default sample;
