/** Addresses that bring items along: "/loja/x/checkout?produto=1001&qtd=2". */
import type { LocationQuery, LocationQueryValue } from "vue-router";

interface LinkItem {
  productCode?: string;
  serviceCode?: string;
  quantity: number;
}

interface LinkCustomer {
  cpfCnpj: string;
  callbackUrl: string;
  externalReference: string;
}

type Value = LocationQueryValue | LocationQueryValue[] | undefined;
/**
 * Absent gives an empty list, one value a list of one, and a key without a value, which the router
 * reports as null, an empty string.
 */
const listOf = (value: Value): string[] =>
  value === undefined ? [] : [value].flat().map((entry) => String(entry ?? ""));
const textOf = (value: Value): string => (listOf(value)[0] ?? "").trim();

/**
 * Quantities are matched by position, products first and services after them:
 * "produto=1001&servico=7&qtd=2&qtd=3" gives two of product 1001 and three of service 7. Blank
 * codes are dropped only at the end, so they still use up their place.
 */
export function parseCheckoutLink({ produto, servico, qtd }: LocationQuery): LinkItem[] {
  const [products, services, quantities] = [listOf(produto), listOf(servico), listOf(qtd)];
  // A missing place takes the first quantity, so one "qtd" serves all items; zero or text becomes
  // 1.
  const quantity = (place: number) => Number(quantities[place] ?? quantities[0] ?? 1) || 1;
  return [
    ...products.map((code, index) => ({ productCode: code.trim(), quantity: quantity(index) })),
    ...services.map((code, index) => ({ serviceCode: code.trim(), quantity: quantity(products.length + index) })),
  ].filter((item) => ("productCode" in item ? item.productCode : item.serviceCode));
}

export const parseCheckoutLinkCustomer = ({ cpfCnpj, cnpj, callback, ref }: LocationQuery): LinkCustomer => ({
  cpfCnpj: textOf(cpfCnpj) || textOf(cnpj),
  callbackUrl: textOf(callback),
  externalReference: textOf(ref),
});
