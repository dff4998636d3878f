/*
 * Fills one demo company with a small restaurant: for each group of the menu a network printer,
 * its dishes and their opening stock, and at the end the table settings in the company's
 * configuration. The printers and dishes do not depend on that configuration, so they are created
 * even if it is missing.
 */
import { ConfigSchema } from "#schema/config/config_pb.js";
import { ImpressoraSchema } from "#schema/impressora/impressora_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import type { Sample } from "../../core/samples/samples.ts";
import { moveStock } from "../stock/shared/moveStock.ts";

export const after = ["config", "merchandise"];

/** Sample of a café in the second company: tables in two rooms, a kitchen and a bar. */
const menu: Record<string, ProdutoJson[]> = {
  Cozinha: [
    { nome: "Pizza marguerita", valorUnitario: 43, ncm: "19059090" },
    { nome: "Filé com fritas", valorUnitario: 58.9, ncm: "16025000" },
    { nome: "Caldo de mandioca", valorUnitario: 22, ncm: "21041011" },
  ],
  Bar: [
    { nome: "Suco de laranja 300 ml", valorUnitario: 11.5, ncm: "20091900" },
    { nome: "Caipirinha", valorUnitario: 19, ncm: "22089000" },
  ],
};

/**
 * The number ranges must not overlap, so that a table number belongs to one room: 1 to 24 and 50
 * to 61 give 24 and 12 tables.
 */
const sectors = [
  { id: "1", name: "Salão", code: "PRINCIPAL", startNumber: 1, endNumber: 24, active: true },
  { id: "2", name: "Varanda", code: "VARANDA", startNumber: 50, endNumber: 61, active: true },
];

export const demoOnly = true;
export const isExample = true;

const sample: Sample = (context) => {
  if (context.orgId !== "serra-azul-automacao") return;
  for (const [index, [nome, dishes]] of Object.entries(menu).entries()) {
    context.records(ImpressoraSchema).create({
      nome,
      grupo: nome.toUpperCase(),
      tipoConexao: "REDE",
      host: `192.168.0.${50 + index}`,
      porta: 9100,
      ativo: true,
    });
    for (const [position, dish] of dishes.entries()) {
      // Cost is 35% of the price, so a pizza at 43 costs 15.05. The product and its stock movement
      // use the same figure.
      const custoUnitario = Number(dish.valorUnitario) * 0.35;
      const { id = "" } = context.records(ProdutoSchema).create({
        ...dish,
        situacao: "ATIVO",
        un: "UN",
        codigoProduto: `${nome[0]}${position + 1}`,
        grupoProducao: nome,
        precoCusto: custoUnitario,
      });
      // Stock the ingredients.
      moveStock(context, { origem: "AJUSTE", origemId: id, referencia: "Estoque inicial" }, [
        { lineId: "1", produtoId: id, quantidade: 60, custoUnitario },
      ]);
    }
  }
  const configs = context.records(ConfigSchema);
  const config = configs.find(context.orgId);
  if (!config) return;
  const consumo = { type: "table", autoApplyServiceFee: true, defaultServiceFeePercent: 10, sectors };
  // Spreads the stored values first, so other settings stay, while `consumo` is replaced as a
  // whole.
  configs.update(context.orgId, { ...config, vendas: { ...config.vendas, consumo } });
};
export default sample;
