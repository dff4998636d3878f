/** Cells of the product list, as markup. */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { escapeHtml, recordLinkHtml } from "@/core/format/html";
import { quantityText } from "@/core/format/numbers";
import { serverUrl } from "@/core/services/http";
import { isKit } from "./shared/composition";
import { activeVariations } from "./shared/variations";
import { htmlLocalizacaoEstoque } from "./shared/stockPlace";

const addressOf = (url = "") => (url.startsWith("/api/") ? serverUrl(url) : url);

/** The cover; a click or the pointer on it shows the product's card, as Space does. Enter opens the product. */
export function photoCell(product: ProdutoJson): string {
  const url = product.primaryMedia?.url || product.foto?.urlDownload || "";
  const style = "width: 28px; height: 28px; border-radius: 4px; object-fit: cover; vertical-align: middle";
  const picture = url
    ? `<img class="produto-thumb" src="${escapeHtml(addressOf(url))}" alt="" loading="lazy" style="${style}">`
    : `<i class="produto-thumb ri-image-line" style="font-size: 20px; color: var(--text-faint); vertical-align: middle" aria-hidden="true"></i>`;
  return `<span role="button" data-action="produto-preview" data-pointer data-id="${escapeHtml(product.id)}" title="Ver o produto" style="cursor: pointer">${picture}</span>`;
}

const colorOf = ({ quantidadeEstoqueTotal: total = 0, quantidadeMinima: least = 0 }: ProdutoJson) =>
  total <= 0 ? "var(--danger)" : least && total <= least ? "var(--warning)" : "";

/** The stock, coloured where it runs out, with the way to the variations that share it and the shelf. */
export function stockCell(product: ProdutoJson): string {
  if (isKit(product)) return '<span title="Montado na venda, com o estoque das partes">kit</span>';
  const amount = quantityText(product.quantidadeEstoqueTotal ?? 0);
  const color = colorOf(product);
  const title = color && (product.quantidadeEstoqueTotal! > 0 ? "Estoque mínimo atingido" : "Sem estoque");
  const text = color ? `<b style="color: ${color}" title="${title}">${amount}</b>` : amount;
  const count = activeVariations(product).length;
  const link = count ? recordLinkHtml(`${count} var.`, product.id, "open-variation-link") : "";
  return [htmlLocalizacaoEstoque(product), link, text].filter(Boolean).join(" ");
}
