/** What the carts' list shows of one cart. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { escapeHtml } from "@/core/format/html";
import { formataDinheiro } from "@/core/format/numbers";
import { cartAddress, checkoutAddress } from "./storeLinks";

/** The first two names as chips, how many more there are, and the amount. */
export function itemChips(
  names: readonly (string | undefined)[],
  amount: unknown,
  kind: "product" | "service",
): string {
  // Empty names go first, so they take no chip and are not counted in "+n".
  const known = names.filter((name): name is string => Boolean(name));
  // Number(null) and Number("") are 0, which would show as a price. NaN keeps them out, while a
  // real 0 is still shown.
  const value = amount == null || amount === "" ? Number.NaN : Number(amount);
  const chips = known
    .slice(0, 2)
    .map((name) => `<span class="cart-chip is-${kind}" title="${escapeHtml(name)}">${escapeHtml(name)}</span>`);
  if (known.length > 2) chips.push(`<span class="cart-chip">+${known.length - 2}</span>`);
  if (Number.isFinite(value)) chips.push(`<b>${escapeHtml(formataDinheiro(value))}</b>`);
  // The dash stands only when there are neither names nor an amount.
  return chips.length ? `<span class="cart-chips">${chips.join("")}</span>` : "—";
}

/**
 * An empty address gives "" and so no link. The text goes in as it stands; the callers here pass
 * fixed words.
 */
const link = (address: string, text: string) =>
  address &&
  `<span class="cart-link"><a href="${escapeHtml(address)}" target="_blank" rel="noopener">${text}</a><button type="button" data-copy="${escapeHtml(address)}" aria-label="Copiar o link: ${text}"><i class="ri-file-copy-line"></i></button></span>`;
export const storeLinksHtml = (slug: string, id = ""): string =>
  slug ? link(cartAddress(slug, id), "Carrinho") + link(checkoutAddress(slug, id), "Checkout") : "—";

/** "há 3 h", "há 2 dias" */
export function openSince(createdAt: PedidoJson["createdAt"], now = Date.now()): string {
  // A missing or unreadable date becomes NaN here.
  const minutes = Math.floor((now - new Date(String(createdAt ?? "")).getTime()) / 60_000);
  // Written as a negation so that NaN fails it too, along with times still to come.
  if (!(minutes >= 0)) return "";
  if (minutes < 60) return `há ${minutes} min`;
  const hours = Math.floor(minutes / 60);
  // Hours run up to 47, so the days start at 2 and need no singular.
  if (hours < 48) return `há ${hours} h`;
  return `há ${Math.floor(hours / 24)} dias`;
}
