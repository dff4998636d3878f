/** What the buyer fills in: who he is, where it goes, and how it gets there. */
import { reactive, type Ref } from "vue";
import type { CheckoutDataJson, CheckoutPersonJson, DeliveryChoiceJson } from "#schema/ecommerce/checkout_pb.js";
import type { PedidoDeliveryJson } from "#schema/pedido/pedido_pb.js";
import type { ShippingOptionJson } from "#schema/ecommerce/store_pb.js";
import { onlyNumber } from "@/core/format/text";
import { type Address, emptyAddress, lookupCep } from "./address";
import type { useCartStore } from "./cart";

export type Shipping = Required<ShippingOptionJson>;

/**
 * Prefix that tells stored choices, which follow it as JSON, from instructions in plain words.
 */
const MARKER = "__ECO_CHECKOUT__";

/** What the form holds stays; empty members take what the document says. */
function fill<T extends object>(form: T, values: Partial<Record<keyof T, unknown>>): void {
  // Empty incoming values are skipped too, so a later answer can neither overwrite nor blank a
  // field that already holds something.
  for (const [name, value] of Object.entries(values))
    if (value && !form[name as keyof T]) form[name as keyof T] = value as T[keyof T];
}

const addressOf = ({ endCep, endEndereco, endNumero, endBairro, endCidade, endUf }: CheckoutPersonJson) => ({
  cep: endCep,
  endereco: endEndereco,
  numero: endNumero,
  bairro: endBairro,
  cidade: endCidade,
  uf: endUf,
});

/** The zone or carrier that the document names already. */
function shippingOf(delivery: PedidoDeliveryJson): Shipping | undefined {
  const { deliveryZoneId: id = "", deliveryZoneName: name = "" } = delivery;
  const [fee, days] = [Number(delivery.shippingFee) || 0, Number(delivery.estimatedDays) || 0];
  // A fee of 0 without id, name or days counts as no choice at all, which lets takeDelivery keep
  // the option that is already selected.
  return id || name || fee > 0 || days > 0 ? { id, name, fee, days } : undefined;
}

type DeliveryType = "" | "delivery" | "pickup";

/**
 * The method may come as the enum's number or as its name, so both are compared. Any other value
 * gives "", which means not chosen yet.
 */
function typeOf({ deliveryMethod }: PedidoDeliveryJson): DeliveryType {
  const method: unknown = deliveryMethod;
  if (method === 3 || method === "DELIVERY_METHOD_PICKUP") return "pickup";
  return method === 1 || method === "DELIVERY_METHOD_STANDARD" ? "delivery" : "";
}

/** Reads the choices of an earlier visit, which are stored within the delivery instructions. */
function choiceIn(instructions = ""): { selectedType?: string; sameAsBilling?: unknown } {
  if (!instructions.startsWith(MARKER)) return {};
  try {
    return JSON.parse(instructions.slice(MARKER.length)) as { selectedType?: string; sameAsBilling?: unknown };
  } catch {
    // The method says enough.
    return {};
  }
}

/**
 * Holds the form's state for one checkout. Answers of the server are merged in through takeAnswer,
 * and the two payload methods read the state back out for saving.
 */
export function useCheckoutForm(
  data: Readonly<Ref<CheckoutDataJson | undefined>>,
  hasDelivery: Readonly<Ref<boolean>>,
  /** The visitor's cart in this store; none where a document is paid by itself. */
  ownCart: () => ReturnType<typeof useCartStore> | undefined,
) {
  const customer = reactive({ nome: "", email: "", cpfCnpj: "", telefone: "" });
  const address = reactive(emptyAddress());
  const deliveryAddress = reactive(emptyAddress());
  const deliveryState = reactive({
    selectedType: "" as DeliveryType,
    sameAsBilling: true,
    selectedShipping: null as Shipping | null,
  });

  const fillCustomer = ({ nome, email, cpfCnpj, telefone }: CheckoutPersonJson) =>
    fill(customer, { nome, email, cpfCnpj, telefone });
  // The order decides who wins, since fill only touches empty fields: the document's person first,
  // then the account. The account's address is used only if the form has neither postcode nor
  // street, so that two addresses are not mixed.
  function takePerson({ pedido, account = {} }: CheckoutDataJson): void {
    const { pessoa = {} } = pedido ?? {};
    fillCustomer(pessoa);
    fill(address, addressOf(pessoa));
    fillCustomer(account);
    if (!address.cep && !address.endereco) fill(address, addressOf(account));
  }

  /** Takes over the postcode and the shipping option from the cart. */
  function takeFreight(): void {
    const cart = ownCart();
    const cep = onlyNumber(cart?.shippingCep);
    // Needs a complete postcode of 8 digits, and gives way to a delivery address or a delivery
    // type that is already there.
    if (cep.length !== 8 || deliveryAddress.cep || deliveryState.selectedType) return;
    const { id = "", name = "", fee, days } = cart?.selectedShipping ?? {};
    if (id) {
      deliveryState.selectedType = "delivery";
      deliveryState.selectedShipping = { id, name, fee: Number(fee) || 0, days: Number(days) || 0 };
    }
    // With the same postcode as the billing address, sameAsBilling can stay on. This relies on
    // takePerson having filled the address before.
    if (onlyNumber(address.cep) === cep) return;
    deliveryState.sameAsBilling = false;
    deliveryAddress.cep = cep;
    // Not awaited: the postcode is set at once, and the lookup works on the reactive address
    // itself.
    void lookupCep(deliveryAddress);
  }

  function takeDelivery({ pedido, hasDeliveryStep, mayDeliver, mayPickUp }: CheckoutDataJson): void {
    const delivery = pedido?.delivery;
    if (!hasDeliveryStep) return;
    // The document has no method yet, so the cart's freight may fill the gap. If that chooses
    // nothing and just one of the two ways is offered, that way is preselected; with both on offer
    // the buyer has to choose.
    if (!delivery?.deliveryMethod) {
      if (mayDeliver) takeFreight();
      if (!deliveryState.selectedType && mayDeliver !== mayPickUp)
        deliveryState.selectedType = mayDeliver ? "delivery" : "pickup";
      return;
    }
    // Runs only until a type is set, so later answers do not undo the buyer's choice. The stored
    // choice comes before the document's method, which serves when the instructions hold no usable
    // type.
    if (!deliveryState.selectedType) {
      const { selectedType, sameAsBilling } = choiceIn(delivery.deliveryInstructions);
      if (typeof sameAsBilling === "boolean") deliveryState.sameAsBilling = sameAsBilling;
      deliveryState.selectedType =
        selectedType === "pickup" || selectedType === "delivery" ? selectedType : typeOf(delivery);
    }
    // While delivery goes to the billing address, the document's delivery address is not copied
    // into the separate form.
    if (delivery.address && !deliveryState.sameAsBilling) {
      const { cep, street, number, neighborhood, city, state } = delivery.address;
      fill(deliveryAddress, { cep, endereco: street, numero: number, bairro: neighborhood, cidade: city, uf: state });
    }
    // Unlike the text fields, an option named by the document replaces the selected one; without
    // one, the selection stays.
    deliveryState.selectedShipping = shippingOf(delivery) ?? deliveryState.selectedShipping;
  }

  return {
    customer,
    address,
    deliveryAddress,
    deliveryState,
    /** What the document, and the customer's account, say of him. Once he is typing, what he typed, chose or emptied holds. */
    takeAnswer(answer: CheckoutDataJson): void {
      // The person is taken before the delivery, because takeFreight compares the cart's postcode
      // with the billing address. A masked answer leaves the customer's fields alone.
      if (!answer.isMasked) takePerson(answer);
      takeDelivery(answer);
    },
    /** Clears the data from the customer's account when he signs out. */
    clearCustomer(): void {
      // Empties the fields in place, so whoever holds these reactive objects sees the change. The
      // delivery address and the delivery choice remain.
      for (const form of [customer, address] as Record<string, string>[])
        for (const name of Object.keys(form)) form[name] = "";
    },
    // For a masked document no person is sent, as the form was not filled from it and its blanks
    // would say nothing true.
    personPayload: (): CheckoutPersonJson | undefined =>
      data.value?.isMasked
        ? undefined
        : {
            ...customer,
            endCep: address.cep,
            endEndereco: address.endereco,
            endNumero: address.numero,
            endBairro: address.bairro,
            endCidade: address.cidade,
            endUf: address.uf,
          },
    // Gives undefined when there is no delivery step or no type is chosen, so the caller leaves
    // delivery out. The address is a copy, which later typing does not alter, and a null option
    // becomes undefined.
    deliveryPayload(): DeliveryChoiceJson | undefined {
      const { selectedType: type, sameAsBilling, selectedShipping } = deliveryState;
      if (!hasDelivery.value || !type) return undefined;
      const target: Address = sameAsBilling ? address : deliveryAddress;
      return { type, sameAsBilling, address: { ...target }, shipping: selectedShipping ?? undefined };
    },
  };
}
export type CheckoutForm = ReturnType<typeof useCheckoutForm>;
