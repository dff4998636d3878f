/** Cells of the service list, as markup. */
import type { ServicoJson } from "#schema/servico/servico_pb.js";
import { escapeHtml } from "@/core/format/html";

/**
 * The zero min-width lets a flex item shrink below its text, without which the ellipsis would not
 * appear.
 */
const CUT = "flex: 0 1 auto; min-width: 0; overflow: hidden; text-overflow: ellipsis;";
const row = (content: string) =>
  `<span style="display: flex; gap: 4px; align-items: center; white-space: nowrap">${content}</span>`;
/**
 * The text is escaped in both places, since it stands in an attribute and in the content. The
 * title still shows in full what the style may cut off.
 */
const tag = (text: string, style = "flex: none;") =>
  `<span title="${escapeHtml(text)}" style="${style} padding: 0 6px; border-radius: 8px; background: var(--surface-sunken); font-size: var(--font-small)">${escapeHtml(text)}</span>`;

/** Nothing means the grid's own cell. */
export function servicoCell(column: string, { nome, composto, tributacao }: ServicoJson): string | undefined {
  if (column === "servicoNFse" && tributacao) {
    const { codigoServicoNome, codigoServicoCodigo, cnaeCodigo } = tributacao;
    // Only the service's name is cut off; its code and CNAE stay whole.
    const tags = [
      codigoServicoNome && tag(codigoServicoNome, CUT),
      codigoServicoCodigo && tag(codigoServicoCodigo),
      cnaeCodigo && tag(`CNAE: ${cnaeCodigo}`),
    ].filter(Boolean);
    // An empty text draws an empty cell, whereas undefined would hand the column back to the grid.
    return tags.length ? row(tags.join("")) : "";
  }
  if (column === "tributacao") return escapeHtml(tributacao?.tributacaoNome);
  // Only composite services get their own name cell, with an icon that stays visible beside a
  // shortened name.
  if (column === "nome" && composto) {
    return row(
      `<span style="${CUT}">${escapeHtml(nome)}</span> <i class="ri-organization-chart" role="img" aria-label="Serviço Composto" title="Serviço Composto"></i>`,
    );
  }
  return undefined;
}
