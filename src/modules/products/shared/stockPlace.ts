import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { escapeHtml } from "@/core/format/html";

const placesOf = ({ localizacoes = [] }: ProdutoJson) => localizacoes.filter(({ localizacao }) => localizacao?.trim());

/** "A-12", or in which stock location it stands where. */
export function textoLocalizacao(product: ProdutoJson): string {
  const places = placesOf(product);
  return places.length > 1
    ? places.map(({ estoqueNome, localizacao }) => `${estoqueNome}: ${localizacao}`).join(" · ")
    : (places[0]?.localizacao ?? "");
}

/** Where the product stands, as a small mark for a cell of the list. */
export function htmlLocalizacaoEstoque(product: ProdutoJson): string {
  const text = escapeHtml(textoLocalizacao(product));
  if (!text) return "";
  const isOne = placesOf(product).length === 1;
  const pin = `<i class="ri-map-pin-line" title="${isOne ? "Localização no estoque" : text}" aria-hidden="true"></i>`;
  return `<span style="font-size: 11px; color: var(--text-faint)">${isOne ? `${pin} ${text}` : pin}</span>`;
}
