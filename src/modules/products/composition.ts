/** Changes in the list of a product's parts. */
import type { ComposicaoItemJson } from "#schema/produto/produto_pb.js";
import { converteUnidade, toNumber } from "@/core/format/numbers";
import { multiply } from "@/core/money/money";

interface PartChange {
  item: ComposicaoItemJson;
  /** Set when the typed unit is of another kind: the quantity stands in the item's own unit then. */
  warning?: string;
}

/**
 * An item with what was typed into its row. It keeps its own unit: a quantity typed together with another one is
 * converted; a unit alone changes nothing, since "2 KG" with "G" behind it may be meant either way.
 */
export function changePart(item: ComposicaoItemJson, changes: Partial<ComposicaoItemJson>): PartChange {
  const { un: typedUnit = "", ...typed } = changes;
  const { un = "", nome } = item;
  const unit = typedUnit.trim().toUpperCase();
  const next: ComposicaoItemJson = { ...item, ...typed };
  let warning: string | undefined;
  if (unit && unit !== un.toUpperCase()) {
    const converted = converteUnidade(next.quantidade, unit, un);
    if (converted !== null) next.quantidade = changes.quantidade === undefined ? item.quantidade : converted;
    else {
      const kept = `${unit} não se converte em ${un}, que é a unidade de ${nome || "item"}. A quantidade foi mantida em ${un}`;
      warning = `${kept} — corrija se não for isso. A troca de UN só funciona dentro da mesma família (KG e G, M e CM).`;
    }
  }
  for (const member of ["quantidade", "valorUnitario", "valorUnitarioOriginal", "perdaPercentual"] as const)
    next[member] = toNumber(next[member]);
  return { item: { ...next, un, total: multiply(next.valorUnitario, next.quantidade) }, warning };
}
