/** What the carts' list shows of one cart, and the rows about its delivery. */
import type { PedidoDeliveryJson, PedidoJson } from "#schema/pedido/pedido_pb.js";
import { escapeHtml } from "@/core/format/html";
import { formataDinheiro } from "@/core/format/numbers";
import { cartAddress, checkoutAddress } from "./storeLinks";

const methods: [code: number, names: string[], label: string][] = [
  [3, ["PICKUP"], "Retirada na loja"],
  [1, ["STANDARD"], "Entrega"],
  [2, ["EXPRESS"], "Expressa"],
  [4, ["CORREIOS_PAC", "_PAC"], "PAC"],
  [6, ["SEDEX10", "SEDEX_10"], "SEDEX 10"],
  [5, ["SEDEX"], "SEDEX"],
  [7, ["CUSTOM"], "Frete personalizado"],
];
export function deliveryMethodLabel(method: unknown): string {
  const text = String(method ?? "").toUpperCase();
  return methods.find(([code, names]) => text === String(code) || names.some((name) => text.includes(name)))?.[2] ?? "";
}

/** The first two names as chips, how many more there are, and the amount. */
export function itemChips(
  names: readonly (string | undefined)[],
  amount: unknown,
  kind: "product" | "service",
): string {
  const known = names.filter((name): name is string => Boolean(name));
  const value = amount == null || amount === "" ? Number.NaN : Number(amount);
  const chips = known
    .slice(0, 2)
    .map((name) => `<span class="cart-chip is-${kind}" title="${escapeHtml(name)}">${escapeHtml(name)}</span>`);
  if (known.length > 2) chips.push(`<span class="cart-chip">+${known.length - 2}</span>`);
  if (Number.isFinite(value)) chips.push(`<b>${escapeHtml(formataDinheiro(value))}</b>`);
  return chips.length ? `<span class="cart-chips">${chips.join("")}</span>` : "—";
}

const link = (address: string, text: string) =>
  address &&
  `<span class="cart-link"><a href="${escapeHtml(address)}" target="_blank" rel="noopener">${text}</a><button type="button" data-copy="${escapeHtml(address)}" aria-label="Copiar o link: ${text}"><i class="ri-file-copy-line"></i></button></span>`;
export const storeLinksHtml = (slug: string, id = ""): string =>
  slug ? link(cartAddress(slug, id), "Carrinho") + link(checkoutAddress(slug, id), "Checkout") : "—";

type Loose = Record<string, unknown>;
const MARK = "__ECO_CHECKOUT__";
const text = (value: unknown) => String(value ?? "").trim();
const joined = (parts: unknown[], between: string) => parts.map(text).filter(Boolean).join(between);
const snake = (name: string) => name.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`);

function addressText(address: Loose = {}): string {
  const own = (...names: string[]) => names.map((name) => address[name]).find(Boolean);
  const cep = text(own("cep", "postalCode", "zipCode"));
  return joined(
    [
      joined([own("street", "endereco", "address"), own("number", "numero")], ", "),
      joined([own("neighborhood", "bairro"), own("city", "cidade"), own("state", "uf")], " — "),
      cep && `CEP ${cep}`,
    ],
    " · ",
  );
}

export function deliveryRows(delivery?: PedidoDeliveryJson): { label: string; value: string }[] {
  if (!delivery) return [];
  const loose = delivery as Loose;
  const own = (name: string) => loose[name] ?? loose[snake(name)];
  const fee = own("shippingFee");
  const zone = text(own("deliveryZoneName"));
  const address = addressText(own("address") as Loose | undefined);
  let instructions = text(own("deliveryInstructions"));
  let where = address;
  if (instructions.startsWith(MARK)) {
    try {
      const { sameAsBilling } = JSON.parse(instructions.slice(MARK.length)) as { sameAsBilling?: boolean };
      if (sameAsBilling === true && !address) where = "Igual ao endereço de cobrança (cliente)";
    } catch {
      // Nothing that a person could read.
    }
    instructions = "";
  }
  const price =
    Number(fee ?? 0) > 0 ? formataDinheiro(Number(fee)) : fee != null && Number(fee) === 0 && zone ? "Grátis" : "";
  return [
    { label: "Modalidade", value: deliveryMethodLabel(own("deliveryMethod")) },
    { label: "Retirada em", value: text(own("pickupLocationName")) },
    { label: "Frete / zona", value: zone },
    { label: "Valor frete", value: price },
    { label: "Prazo (dias)", value: text(own("estimatedDays")) },
    { label: "Transporte", value: joined([own("carrierName"), own("carrierService")], " · ") },
    { label: "Endereço entrega", value: where },
    { label: "Instruções", value: instructions },
  ].filter(({ value }) => value);
}

/** "há 3 h", "há 2 dias" */
export function openSince(createdAt: PedidoJson["createdAt"], now = Date.now()): string {
  const minutes = Math.floor((now - new Date(String(createdAt ?? "")).getTime()) / 60_000);
  if (!(minutes >= 0)) return "";
  if (minutes < 60) return `há ${minutes} min`;
  const hours = Math.floor(minutes / 60);
  if (hours < 48) return `há ${hours} h`;
  return `há ${Math.floor(hours / 24)} dias`;
}
