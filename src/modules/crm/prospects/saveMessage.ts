/*
 * Turns the counts of a save into title, message and type, taking a missing count as 0.
 */
import type { SaveAsLeadsResponseJson } from "#schema/crm_prospect/crm_prospect_pb.js";

/** What became of companies that were saved, with or without deals. */
export function saveMessage(
  { savedCount = 0, skippedCount = 0, dealsCreatedCount = 0, errors = [] }: SaveAsLeadsResponseJson,
  withDeals: boolean,
): { title: string; message: string; type: "success" | "warning" } {
  // Zero counts become empty texts and drop out before joining: 3 saved, 0 skipped and 3 deals
  // give two parts with one comma.
  const parts = [
    savedCount > 0 ? `${savedCount} lead(s) salvo(s)` : "",
    skippedCount > 0 ? `${skippedCount} já existia(m)` : "",
    withDeals && dealsCreatedCount > 0 ? `${dealsCreatedCount} oportunidade(s) no funil` : "",
  ]
    .filter(Boolean)
    .join(", ");
  // One error is enough for a warning, even if companies were saved.
  if (errors.length)
    return {
      type: "warning",
      title: "Concluído com avisos",
      message: `${parts}. ${errors.length} erro(s) durante a operação.`,
    };
  return {
    type: "success",
    title: withDeals ? "Oportunidades criadas" : "Leads salvos",
    message: parts || "Nada novo para salvar",
  };
}
