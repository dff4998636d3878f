/** Delivery prices by postal code: the store's own zones, and the postal service. */
import type { CorreiosJson, EcommerceJson } from "#schema/ecommerce/ecommerce_pb.js";
import type { ShippingOptionJson } from "#schema/ecommerce/store_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { fromCents, toCents } from "../../../src/core/money/money.ts";

/** First postal code of each range with its state; some states have several ranges. */
const ranges: [from: number, state: string][] = [
  [1000, "SP"],
  [20000, "RJ"],
  [29000, "ES"],
  [30000, "MG"],
  [40000, "BA"],
  [49000, "SE"],
  [50000, "PE"],
  [57000, "AL"],
  [58000, "PB"],
  [59000, "RN"],
  [60000, "CE"],
  [64000, "PI"],
  [65000, "MA"],
  [66000, "PA"],
  [68900, "AP"],
  [69000, "AM"],
  [69300, "RR"],
  [69400, "AM"],
  [69900, "AC"],
  [70000, "DF"],
  [72800, "GO"],
  [73000, "DF"],
  [73700, "GO"],
  [76800, "RO"],
  [77000, "TO"],
  [78000, "MT"],
  [78900, "RO"],
  [79000, "MS"],
  [80000, "PR"],
  [88000, "SC"],
  [90000, "RS"],
];
const stateOfCep = (cep: string): string =>
  ranges.findLast(([from]) => Number(onlyNumber(cep).slice(0, 5)) >= from)?.[1] ?? "";

const regions = ["SP RJ ES MG", "PR SC RS", "DF GO MT MS TO", "BA SE PE AL PB RN CE PI MA", "PA AP AM RR AC RO"];
const regionOf = (state: string) => regions.findIndex((states) => states.includes(state));

/** Prices within the state, within the region, and beyond. */
const services: Record<string, { name: string; base: number[]; perKilo: number[]; days: number[] }> = {
  PAC: { name: "PAC", base: [18.5, 24.9, 32.9], perKilo: [2.1, 4.2, 7.8], days: [5, 7, 10] },
  SEDEX: { name: "SEDEX", base: [24.9, 38.9, 58.9], perKilo: [3.4, 7.9, 14.5], days: [1, 2, 4] },
};
const LEAST_KILOS = 0.3;

function byMail(
  { enabled, cepOrigem = "", servicos = [] }: CorreiosJson,
  cep: string,
  kilos: number,
): ShippingOptionJson[] {
  const [from, to] = [stateOfCep(cepOrigem), stateOfCep(cep)];
  if (!enabled || onlyNumber(cepOrigem).length !== 8 || !to) return [];
  const distance = from === to ? 0 : regionOf(from) === regionOf(to) ? 1 : 2;
  return servicos.flatMap((key) => {
    const service = services[key];
    if (!service) return [];
    const extra = Math.max(0, Math.ceil(Math.max(LEAST_KILOS, kilos) - 1));
    return {
      id: `correios-${key}`,
      name: service.name,
      fee: fromCents(toCents(service.base[distance]) + extra * toCents(service.perKilo[distance])),
      days: service.days[distance],
    };
  });
}

export const delivers = ({ delivery }: EcommerceJson): boolean =>
  delivery?.deliveryType !== "DELIVERY_TYPE_PICKUP" &&
  delivery?.deliveryType !== "DELIVERY_TYPE_NONE" &&
  Boolean(delivery?.zones?.length || delivery?.correios?.enabled);
/** Whether the store delivers; without zones and postal service, goods can only be picked up. */
export const handsOver = (store: EcommerceJson): boolean =>
  store.delivery?.deliveryType !== "DELIVERY_TYPE_NONE" &&
  (store.delivery?.deliveryType !== "DELIVERY_TYPE_DELIVERY" || !delivers(store));

export function shippingOptions(
  { delivery = {} }: EcommerceJson,
  { produtos = [], valorSubtotal }: PedidoJson,
  typed: string,
): ShippingOptionJson[] {
  const cep = onlyNumber(typed);
  if (cep.length !== 8) return [];
  const own = (delivery.zones ?? []).filter(
    ({ cepFrom, cepTo }) => cep >= onlyNumber(cepFrom).padEnd(8, "0") && cep <= onlyNumber(cepTo).padEnd(8, "9"),
  );
  const zones = own.map(({ id, name, fee, days, freeFrom }) => ({
    id,
    name,
    days: Number(days ?? 0),
    fee: Number(freeFrom) && toCents(valorSubtotal) >= toCents(freeFrom) ? 0 : Number(fee ?? 0),
  }));
  const kilos = produtos.reduce(
    (sum, { pesoUnitario, quantidade }) => sum + Number(pesoUnitario ?? 0) * Number(quantidade ?? 0),
    0,
  );
  return [...zones, ...byMail(delivery.correios ?? {}, cep, kilos)].toSorted((a, b) => Number(a.fee) - Number(b.fee));
}
