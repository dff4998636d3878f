/*
 * Fills a company with sample groups of people, each with a name and a note: six for the size
 * "full", otherwise the first two.
 */
import { GrupoPessoaSchema } from "#schema/grupopessoa/grupopessoa_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

const groups = {
  "Consumidor final": "Compra para a própria casa.",
  "Bares e restaurantes": "Entrega pela manhã, faturamento quinzenal.",
  Revenda: "Tabela de atacado a partir de 12 unidades.",
  "Hotéis e pousadas": "",
  "Empresas e escritórios": "Cestas e cafés mensais.",
  Funcionários: "Desconto de 10%, acerto em folha.",
};

/**
 * `slice(0, undefined)` runs to the end. Entries keep the order written above, so a smaller sample
 * gets "Consumidor final" and "Bares e restaurantes".
 */
const sample: Sample = (context, size) => {
  const records = context.records(GrupoPessoaSchema);
  for (const [nome, obs] of Object.entries(groups).slice(0, size === "full" ? undefined : 2))
    records.create({ nome, obs });
};
export default sample;
