/** Cells of the items' list, and the sentence about their new prices. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { escapeHtml } from "@/core/format/html";
import { unitPriceText } from "@/core/format/numbers";
import { itemSemEstoque } from "@/modules/nfe/shared/codes";

export const itemEhSemEstoque = (item: NfeProdutoJson, naturezaDaNota = ""): boolean =>
  Boolean(itemSemEstoque(item, naturezaDaNota));

const small = (html: string, color = "text-muted") =>
  `<small class="note-item-line" style="color:var(--${color})">${html}</small>`;
const top = (html: string) => `<span class="note-item-line">${html}</span>`;
const marked = (color: string, icon: string) => `<i class="${icon}" style="color:var(--${color})"></i>`;

/** Markup, or nothing for the grid's own cell. */
export function styleCell(column: string, item: NfeProdutoJson, isEntrada = false, natureza = ""): string | object {
  const name = escapeHtml(item.produtoNomeNfe || item.produtoNome);
  if (isEntrada && column === "produtoNomeNfe") {
    if (item.produtoId) {
      const signs =
        marked("success", "ri-check-line") +
        (item.entradaAlteracaoPreco ? marked("success", "ri-money-dollar-circle-line") : "");
      const linkedBy = item.entradaVinculadoPor ? small(escapeHtml(item.entradaVinculadoPor)) : "";
      return `${top(name)}${small(`Sistema: ${escapeHtml(item.produtoNome)} ${signs}`)}${linkedBy}`;
    }
    const reason = itemSemEstoque(item, natureza);
    if (reason)
      return `${top(name)}${small(`<i class="ri-alert-line"></i> ${reason}: não entra no estoque`, "warning")}`;
    return `<span style="color:var(--danger)"><i class="ri-forbid-line"></i> ${name}</span>`;
  }
  if (isEntrada && column === "un" && Number(item.conversaoFator) > 0) {
    return `${top(escapeHtml(item.un))}${small(`×${Number(item.conversaoFator).toLocaleString("pt-BR")}${item.conversaoUn ? ` ${escapeHtml(item.conversaoUn)}` : ""}`)}`;
  }
  if (column === "produtoNomeNfe" && item.obs) return `${top(name)}${small(escapeHtml(item.obs))}`;
  if (column === "impostos.icms.cst")
    return `${escapeHtml(item.impostos?.icms?.origem)}.${escapeHtml(item.impostos?.icms?.cst)}`;
  return {};
}

export function msgAlteracaoPreco(item: NfeProdutoJson): string {
  const told = (name: string, price: unknown, before: unknown) =>
    Number(price ?? 0) > Number(before ?? 0)
      ? ` ${name} foi atualizado para ${unitPriceText(Number(price))}.`
      : ` ${name} não foi atualizado pois o preço no momento do aceite estava maior.`;
  return (
    told("Valor à vista", item.vendaPrecoAvista, item.vendaPrecoAvistaAnterior) +
    told("Valor a prazo", item.vendaPrecoAprazo, item.vendaPrecoAprazoAnterior) +
    told("Valor atacado", item.vendaPrecoAtacado, item.vendaPrecoAtacadoAnterior)
  );
}
