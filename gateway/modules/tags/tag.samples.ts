/*
 * Creates example tags for each type of record that can have them. The table gives names and
 * colours by type, size decides how many of them are used, and a set of names decides which are
 * created as inactive.
 */
import { TagSchema } from "#schema/tag/tag_pb.js";
import type { Sample } from "../../core/samples/samples.ts";

/**
 * The order matters: a sample that isn't full takes the first three of each type, 18 tags in place
 * of 50. Put the most telling ones first.
 */
const tags: Record<string, [name: string, color: string][]> = {
  PERSON: [
    ["VIP", "#7c3aed"],
    ["ATACADO", "#2563eb"],
    ["VAREJO", "#0891b2"],
    ["INADIMPLENTE", "#dc2626"],
    ["CONVÊNIO", "#16a34a"],
    ["INDICAÇÃO", "#db2777"],
    ["CLIENTE NOVO", "#16a34a"],
    ["PRODUTOR RURAL", "#78350f"],
    ["REVENDEDOR", "#ea580c"],
    ["ENTREGA SEMANAL", "#64748b"],
    ["NÃO LIGAR", "#dc2626"],
    ["ANIVERSARIANTE", "#eab308"],
  ],
  PEDIDO: [
    ["URGENTE", "#dc2626"],
    ["RETIRA NA LOJA", "#0891b2"],
    ["ENTREGA AGENDADA", "#2563eb"],
    ["PRESENTE", "#db2777"],
    ["AGUARDA ESTOQUE", "#eab308"],
    ["FRETE GRÁTIS", "#16a34a"],
    ["CONFERIR", "#ea580c"],
    ["ENCOMENDA", "#7c3aed"],
  ],
  PRODUTO: [
    ["PROMOÇÃO", "#dc2626"],
    ["LANÇAMENTO", "#2563eb"],
    ["SAZONAL", "#eab308"],
    ["FORA DE LINHA", "#64748b"],
    ["FRÁGIL", "#ea580c"],
    ["REFRIGERADO", "#0891b2"],
    ["ORGÂNICO", "#16a34a"],
    ["SEM GLÚTEN", "#16a34a"],
    ["IMPORTADO", "#7c3aed"],
    ["SOB ENCOMENDA", "#78350f"],
  ],
  DEAL: [
    ["QUENTE", "#dc2626"],
    ["MORNO", "#eab308"],
    ["FRIO", "#2563eb"],
    ["FEIRA", "#7c3aed"],
    ["SITE", "#0891b2"],
    ["INDICAÇÃO", "#db2777"],
    ["LICITAÇÃO", "#78350f"],
    ["RETOMAR", "#ea580c"],
  ],
  CASE: [
    ["TROCA", "#ea580c"],
    ["GARANTIA", "#2563eb"],
    ["DÚVIDA", "#0891b2"],
    ["RECLAMAÇÃO", "#dc2626"],
    ["ELOGIO", "#16a34a"],
    ["SEGUNDA VIA", "#64748b"],
    ["ENTREGA ATRASADA", "#eab308"],
  ],
  PRODUCTION_ORDER: [
    ["PRIORIDADE", "#dc2626"],
    ["RETRABALHO", "#ea580c"],
    ["AMOSTRA", "#7c3aed"],
    ["TERCEIRIZADO", "#0891b2"],
    ["FALTA INSUMO", "#eab308"],
  ],
};

/**
 * Matched by name alone, whatever the type, so a name used under two types would be inactive in
 * both. SAZONAL is among the first three of its type, which gives the small sample an inactive tag
 * too.
 */
const retired = new Set(["LICITAÇÃO", "NÃO LIGAR", "SAZONAL"]);

const sample: Sample = (context, size) => {
  const records = context.records(TagSchema);
  for (const [type, entries] of Object.entries(tags)) {
    for (const [name, color] of size === "full" ? entries : entries.slice(0, 3)) {
      records.create({ type, name, color, inactive: retired.has(name) });
    }
  }
};
export default sample;
