import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { escapeHtml } from "@/core/format/html";

/** Where the product stands, as a small mark for a cell of the list. */
export function htmlLocalizacaoEstoque({ localizacoes = [] }: ProdutoJson): string {
  const places = localizacoes.filter(({ localizacao }) => localizacao?.trim());
  if (!places.length) return "";
  const pin = (title: string) => `<i class="ri-map-pin-line" title="${escapeHtml(title)}" aria-hidden="true"></i>`;
  const style = "font-size: 11px; color: var(--text-faint)";
  if (places.length === 1) {
    return `<span style="${style}">${pin("Localização no estoque")} ${escapeHtml(places[0].localizacao)}</span>`;
  }
  const all = places.map(({ estoqueNome, localizacao }) => `${estoqueNome}: ${localizacao}`).join(" · ");
  return `<span style="${style}">${pin(all)}</span>`;
}
