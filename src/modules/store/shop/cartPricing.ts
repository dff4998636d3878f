/** Amounts of a cart as it is shown. Servers write the members in lower camel case or with a capital letter. */
import type { CartJson, CartLineJson } from "#schema/ecommerce/store_pb.js";

export type Line = CartLineJson | Record<string, unknown>;
export type TaggedLine = CartLineJson & { itemType: "product" | "service" };
type Loose = Record<string, unknown>;

/**
 * Zero counts as present, while missing, empty and unreadable values are passed over: (undefined,
 * "", "abc", "12.5") gives 12.5, but (0, 5) gives 0. With nothing usable the result is 0, so
 * callers can't tell that apart from a real zero.
 */
export function firstPresentNumber(...values: unknown[]): number {
  for (const value of values) {
    if (value === undefined || value === null || value === "") continue;
    const number = Number(value);
    if (Number.isFinite(number)) return number;
  }
  return 0;
}

/**
 * The small addition lifts halves that binary numbers hold slightly too low: 1.005 * 100 is
 * 100.49999999999999 and would round to 1, but so becomes 1.01. What is no number counts as 0.
 */
export const toCents = (amount: unknown): number =>
  Math.round((Number(amount) || 0) * 100 + Number.EPSILON * 100) / 100;

/** Prices of one unit may have fractions of a cent. */
const toPrice = (amount: number): number => Math.round(amount * 10_000) / 10_000;

/** What is charged, whatever currency the visitor reads prices in. */
export const inReais = (amount: unknown): string =>
  Number(amount ?? 0).toLocaleString("pt-BR", { style: "currency", currency: "BRL" });

const of = (line: Line | null | undefined, ...names: string[]): unknown[] =>
  names.map((name) => (line as Loose | null | undefined)?.[name]);

/**
 * A quantity of 0 or none counts as 1, so a line is never worth nothing for want of it.
 */
export const lineQuantity = (line?: Line | null): number =>
  firstPresentNumber(...of(line, "quantidade", "Quantidade")) || 1;
export const lineUnitPrice = (line?: Line | null): number =>
  toPrice(firstPresentNumber(...of(line, "valorUnitario", "ValorUnitario")));
export const lineUnitPriceOriginal = (line?: Line | null): number =>
  toPrice(firstPresentNumber(...of(line, "valorUnitarioOriginal", "ValorUnitarioOriginal")));

/**
 * The server's subtotal goes first. Without one above 0 it is worked out, and rounded after
 * multiplying: 3 pieces at 3.3333 make 9.9999, shown as 10.
 */
export function lineSubtotal(line?: Line | null): number {
  const given = firstPresentNumber(...of(line, "valorSubtotal", "ValorSubtotal", "subtotal", "Subtotal"));
  return toCents(given > 0 ? given : lineQuantity(line) * lineUnitPrice(line));
}

const ownDiscount = (line?: Line | null) => firstPresentNumber(...of(line, "descontoValor", "DescontoValor"));

/**
 * For the whole line, not one piece. Without a discount of its own, the fall in price counts: from
 * 12 to 10 with 3 pieces is 6.
 */
export function lineDiscount(line?: Line | null): number {
  const given = ownDiscount(line);
  if (given > 0) return toCents(given);
  const [original, price] = [lineUnitPriceOriginal(line), lineUnitPrice(line)];
  return original > price && price >= 0 ? toCents((original - price) * lineQuantity(line)) : 0;
}

export function lineTotal(line?: Line | null): number {
  const fields = of(line, "valorTotal", "ValorTotal", "total", "Total");
  const given = firstPresentNumber(...fields);
  // A total of 0 is valid, as for a gift, but `given` is also 0 when no total came; looking at the
  // fields themselves tells the two apart.
  if (given >= 0 && fields.some((value) => value !== undefined && value !== null)) return toCents(given);
  // A price below the one before is reduced already: only what the line says itself comes off.
  return toCents(Math.max(0, lineSubtotal(line) - Math.max(0, ownDiscount(line))));
}

export const lineHasDiscount = (line?: Line | null): boolean => lineDiscount(line) > 0;
export const lineListPrice = (line?: Line | null): number => Math.max(lineUnitPriceOriginal(line), lineUnitPrice(line));

export function lineEffectiveUnitPrice(line?: Line | null): number {
  const [quantity, price] = [lineQuantity(line), lineUnitPrice(line)];
  if (quantity <= 0 || !lineHasDiscount(line)) return price;
  // A price already lowered stands as it is. Otherwise the line's own discount is spread over its
  // pieces: 2 at 10 with 4 off total 16, so 8 each.
  return lineUnitPriceOriginal(line) > price && !(ownDiscount(line) > 0) ? price : toCents(lineTotal(line) / quantity);
}

/**
 * Takes the first name that holds a list; a cart with neither gives an empty one.
 */
const linesOf = (cart: Loose, ...names: string[]) =>
  (names.map((name) => cart[name]).find(Array.isArray) ?? []) as CartLineJson[];

/**
 * Products come before services. The lines are copies with their type added, so setting a member
 * on one does not reach the cart.
 */
export const cartLines = (cart?: CartJson | null): TaggedLine[] =>
  cart
    ? [
        ...linesOf(cart as Loose, "produtos", "Produtos").map((line) => ({ ...line, itemType: "product" as const })),
        ...linesOf(cart as Loose, "servicos", "Serviços").map((line) => ({ ...line, itemType: "service" as const })),
      ]
    : [];

/**
 * Rounds once more after adding, since 0.1 + 0.2 is not exactly 0.3.
 */
const sum = (amounts: readonly number[]) => toCents(amounts.reduce((total, amount) => total + amount, 0));

export const cartItemsDiscount = (cart?: CartJson | null): number => sum(cartLines(cart).map(lineDiscount));
/**
 * The discount given on the cart itself, apart from those of its lines.
 */
export const cartLevelDiscount = (cart?: CartJson | null): number =>
  toCents(firstPresentNumber(...of(cart, "descontoValor", "DescontoValor")));
export const cartTotalDiscount = (cart?: CartJson | null): number =>
  sum([cartItemsDiscount(cart), cartLevelDiscount(cart)]);

/**
 * Counts lowered lines at their earlier price: 3 pieces down from 12 to 10 count 36. If their
 * total is 30, `cartSaved` comes to 6.
 */
export const cartListSubtotal = (cart?: CartJson | null): number =>
  sum(
    cartLines(cart).map((line) =>
      lineUnitPriceOriginal(line) > lineUnitPrice(line)
        ? toCents(lineUnitPriceOriginal(line) * lineQuantity(line))
        : lineSubtotal(line),
    ),
  );

/** What the items come to, as the server worked it out. */
export const cartItemsTotal = (cart?: CartJson | null): number =>
  toCents(sum(cartLines(cart).map(lineTotal)) - cartLevelDiscount(cart));
/** What the buyer saves: offers, rules and coupon together, so that the sums on the page agree. */
export const cartSaved = (cart?: CartJson | null): number =>
  Math.max(0, toCents(cartListSubtotal(cart) - cartItemsTotal(cart)));
