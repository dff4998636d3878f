/*
 * Describes a production cost's fields for forms and lists: captions, kinds and the choices for
 * how it is charged. The cost service derives its grid columns and type labels from here.
 */
import type { ProductionCostJson } from "#schema/productioncost/productioncost_pb.js";
import { type Fields, OF } from "@/core/fields/fields";

/**
 * `as const` keeps "FIXED" and "PER_UNIT" as literal types.
 */
export const costTypes = [
  { value: "FIXED", label: "Uma vez por ordem" },
  { value: "PER_UNIT", label: "Por unidade produzida" },
] as const;

export const costFields = {
  [OF]: "productioncost.ProductionCost",
  name: { caption: "Custo" },
  description: { caption: "Observação" },
  value: { caption: "Valor", type: "currency" },
  type: { caption: "Cobrança", options: costTypes },
  applyByDefault: { caption: "Lança sozinho", type: "boolean" },
  active: { caption: "Ativo", type: "boolean" },
  categoryNames: { caption: "Categorias" },
  tagNames: { caption: "Tags" },
} satisfies Fields<ProductionCostJson>;
