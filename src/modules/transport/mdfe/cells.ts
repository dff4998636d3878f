/** Cells of the list of manifests. Everything that people typed is escaped. */
import type { MdfeJson } from "#schema/mdfe/mdfe_pb.js";
import { type BadgeKind, escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { CONTINGENCY_EMISSION } from "../shared/manifestCodes";
import { manifestStates } from "../shared/manifestFields";

/**
 * Keyed by the raw value of situacao. A state that is missing here is still drawn, with the
 * default tone and a question mark, because stateHtml falls back.
 */
const badges: Record<string, [tone: BadgeKind, icon: string]> = {
  DIGITADO: ["info", "ri-pencil-line"],
  PENDENTE: ["pending", "ri-time-line"],
  AUTORIZADO: ["success", "ri-truck-line"],
  REJEITADO: ["warning", "ri-error-warning-line"],
  ENCERRADO: ["default", "ri-flag-line"],
  CANCELADO: ["danger", "ri-close-circle-line"],
};

/**
 * An empty situacao counts as DIGITADO. A state without an entry in manifestStates shows its raw
 * value as the label.
 */
export function stateHtml({ situacao, tipoAmbiente, informadoExternamente }: MdfeJson): string {
  const state = situacao || "DIGITADO";
  const label = manifestStates.find(({ value }) => value === state)?.label ?? state;
  // With an empty hint the inner expression yields the empty string, so the tag gets no title
  // attribute at all.
  const tag = (text: string, hint = "") => ` <b class="transport-tag"${hint && ` title="${hint}"`}>${text}</b>`;
  return (
    statusBadgeHtml(label, ...(badges[state] ?? (["default", "ri-question-line"] as const))) +
    (tipoAmbiente === "2" ? tag("HOM") : "") +
    (informadoExternamente ? tag("INFORMADO", "MDF-e não emitido neste sistema, apenas informado") : "")
  );
}

/**
 * Without a plate the cell stays empty, even if there are trailers. Two trailers give "+2
 * reboques" after the plate, a single one "+1 reboque".
 */
function vehicleCell({ rodoviario, rodoviarioReboques = [] }: MdfeJson): string {
  if (!rodoviario?.tracaoPlaca) return "";
  const uf = rodoviario.tracaoUf ? ` · <small class="transport-none">${escapeHtml(rodoviario.tracaoUf)}</small>` : "";
  const count = rodoviarioReboques.length;
  return `<b>${escapeHtml(rodoviario.tracaoPlaca)}</b>${uf}${count ? ` +${count} ${count === 1 ? "reboque" : "reboques"}` : ""}`;
}

/**
 * Names the first driver and counts the others: three drivers show as the first name and "+2".
 */
const driversCell = ({ condutores = [] }: MdfeJson): string =>
  condutores.length
    ? escapeHtml(condutores[0]!.nome) + (condutores.length > 1 ? ` +${condutores.length - 1}` : "")
    : "";

function documentsCell({ descarregamentos = [] }: MdfeJson): string {
  // Adds up over all places of unloading; a place without the list counts as 0.
  const count = (member: "nfes" | "ctes") =>
    descarregamentos.reduce((total, place) => total + (place[member]?.length ?? 0), 0);
  // A count of 0 draws nothing, so a manifest without documents gets an empty cell.
  const badge = (number: number, name: string, tone: string) =>
    number ? `<span class="transport-count is-${tone}">${number} ${name}</span>` : "";
  return badge(count("nfes"), "NF-e", "nfe") + badge(count("ctes"), "CT-e", "cte");
}

/**
 * A string is the HTML of the cell, an object its style, and undefined leaves the column as it is.
 */
export function styleCell(column: string, row: object): string | Record<string, string> | undefined {
  const mdfe = row as MdfeJson & { formaEmissaoDescricao?: string };
  if (column === "situacao") return stateHtml(mdfe);
  if (column === "veiculo") return vehicleCell(mdfe);
  if (column === "condutores") return driversCell(mdfe);
  if (column === "documentos") return documentsCell(mdfe);
  // The form of emission may stand in either field, as the word or as the code, so both fields are
  // compared with both.
  const isContingency = [mdfe.formaEmissao, mdfe.formaEmissaoDescricao].some(
    (form) => form === "CONTINGENCIA" || form === CONTINGENCY_EMISSION,
  );
  return column === "formaEmissaoDescricao" && isContingency
    ? { backgroundColor: "var(--info-soft)", color: "var(--warning)" }
    : undefined;
}
