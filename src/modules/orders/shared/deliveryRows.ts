/** How a purchase of the online store reaches its buyer, as the staff reads it. */
import type { PedidoDeliveryJson } from "#schema/pedido/pedido_pb.js";
import { formataDinheiro } from "../../../core/format/numbers.ts";
import { fieldNameOf } from "../../../core/format/text.ts";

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

type Loose = Record<string, unknown>;
/** Marker before the state of the checkout's form, which is kept in the delivery instructions until the cart is an order. */
export const CHECKOUT_MARK = "__ECO_CHECKOUT__";
/** What whoever brings the goods reads. */
export const instructionsOf = ({ deliveryInstructions = "" }: PedidoDeliveryJson = {}): string =>
  deliveryInstructions.startsWith(CHECKOUT_MARK) ? "" : deliveryInstructions;
const text = (value: unknown) => String(value ?? "").trim();
const joined = (parts: unknown[], between: string) => parts.map(text).filter(Boolean).join(between);

export function addressText(given: PedidoDeliveryJson["address"]): string {
  const address = (given ?? {}) as Loose;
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
  const own = (name: string) => loose[name] ?? loose[fieldNameOf(name)];
  const fee = own("shippingFee");
  const zone = text(own("deliveryZoneName"));
  const method = deliveryMethodLabel(own("deliveryMethod"));
  const address = addressText(own("address") as PedidoDeliveryJson["address"]);
  let instructions = text(own("deliveryInstructions"));
  let where = address;
  if (instructions.startsWith(CHECKOUT_MARK)) {
    try {
      const { sameAsBilling } = JSON.parse(instructions.slice(CHECKOUT_MARK.length)) as { sameAsBilling?: boolean };
      if (sameAsBilling === true && !address) where = "Igual ao endereço de cobrança (cliente)";
    } catch {
      // Not readable: show nothing.
    }
    instructions = "";
  }
  const price =
    Number(fee ?? 0) > 0 ? formataDinheiro(Number(fee)) : fee != null && Number(fee) === 0 && zone ? "Grátis" : "";
  return [
    { label: "Modalidade", value: method },
    { label: "Retirada em", value: text(own("pickupLocationName")) },
    { label: "Frete / zona", value: zone === method ? "" : zone },
    { label: "Valor frete", value: price },
    { label: "Prazo (dias)", value: text(own("estimatedDays")) },
    { label: "Transporte", value: joined([own("carrierName"), own("carrierService")], " · ") },
    { label: "Endereço entrega", value: where },
    { label: "Instruções", value: instructions },
  ].filter(({ value }) => value);
}
