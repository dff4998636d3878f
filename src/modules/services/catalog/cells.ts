/** Cells of the service list, as markup. */
import type { ServicoJson } from "#schema/servico/servico_pb.js";
import { escapeHtml } from "@/core/format/html";

const tag = (text: string) =>
  `<span style="padding: 0 6px; border-radius: 8px; background: var(--surface-sunken); font-size: var(--font-small)">${escapeHtml(text)}</span>`;

/** Nothing means the grid's own cell. */
export function servicoCell(column: string, { nome, composto, tributacao }: ServicoJson): string | undefined {
  if (column === "servicoNFse" && tributacao) {
    const { codigoServicoNome, codigoServicoCodigo, cnaeCodigo } = tributacao;
    const tags = [codigoServicoNome, codigoServicoCodigo, cnaeCodigo && `CNAE: ${cnaeCodigo}`].filter(
      Boolean,
    ) as string[];
    return tags.length
      ? `<span style="display: flex; flex-wrap: wrap; gap: 2px 4px">${tags.map(tag).join("")}</span>`
      : "";
  }
  if (column === "tributacao") return escapeHtml(tributacao?.tributacaoNome);
  if (column === "nome" && composto) {
    return `${escapeHtml(nome)} <i class="ri-organization-chart" role="img" aria-label="Serviço Composto" title="Serviço Composto"></i>`;
  }
  return undefined;
}
