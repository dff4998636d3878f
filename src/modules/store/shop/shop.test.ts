/*
 * Checks the shop's rules where they are plain functions: amounts, addresses, links, opening
 * hours, missing fields and mixed lists. Nothing is mounted and no server is reached; the card
 * test puts its own `fetch` in place. Each test builds its own small data and compares whole
 * results, so one changed amount or one extra member makes it fail. The expected values can be
 * worked out by hand from the input above them.
 */
import { expect, test, vi } from "vitest";
import { emptyCard, tokenize } from "./cards";
import {
  cartItemsTotal,
  cartLines,
  cartListSubtotal,
  cartSaved,
  cartTotalDiscount,
  lineDiscount,
  lineEffectiveUnitPrice,
  lineTotal,
} from "./cartPricing";
import { isSameQuery, readState, writeState } from "./catalogFilters";
import { parseCheckoutLink, parseCheckoutLinkCustomer } from "./checkoutLink";
import { usePaymentMethod } from "./checkoutMethod";
import { documentNumberLabelKey } from "./documentNumber";
import { formatPhoneMask, isValidEmail, isValidPhone } from "./favoritesStore";
import { mixItems } from "./mixItems";
import { isStoreOpenNow } from "./openingHours";
import { coletaIdsProdutos, completaListaProdutos } from "./productListMerge";
import { resolveStoreLink } from "./storeLinks";
import { customerFaults, deliveryFaults } from "./validation";

test("a cart's amounts agree with each other, however its members are written", () => {
  // Two at 10 instead of 12.5 make a line of 20 and a discount of 2 × 2.5 = 5.
  const offer = { quantidade: 2, valorUnitario: 10, valorUnitarioOriginal: 12.5 };
  expect([lineTotal(offer), lineDiscount(offer), lineEffectiveUnitPrice(offer)]).toEqual([20, 5, 10]);
  // The same members with capital letters must count too. Here the discount is an amount for the
  // whole line: 3 × 10 - 1 = 29, and 29 / 3 rounds to 9.67 apiece.
  const reduced = { Quantidade: 3, ValorUnitario: 10, DescontoValor: 1 };
  expect([lineTotal(reduced), lineDiscount(reduced), lineEffectiveUnitPrice(reduced)]).toEqual([29, 1, 9.67]);
  const cart = { produtos: [offer], servicos: [{ quantidade: 1, valorUnitario: 30 }], descontoValor: 4 };
  expect(cartLines(cart).map(({ itemType }) => itemType)).toEqual(["product", "service"]);
  // List prices make 2 × 12.5 + 30 = 55. The line's discount of 5 and the cart's own 4 make 9,
  // which leaves 46.
  expect([cartListSubtotal(cart), cartTotalDiscount(cart), cartItemsTotal(cart), cartSaved(cart)]).toEqual([
    55, 9, 46, 9,
  ]);
  expect([cartLines(undefined), cartItemsTotal(null)]).toEqual([[], 0]);
});

test("a filtered catalogue is told by its address, and foreign keys stay", () => {
  const categories = [
    { id: "c1", slug: "cafes", nome: "Cafés" },
    { id: "c2", slug: "doces", nome: "Doces" },
  ];
  // The category of the path joins those of the query, so both c1 and c2 are chosen.
  const { state, sort } = readState({ cats: "doces", priceMin: "10", onSale: "1", utm_source: "x" }, categories, {
    category: "cafes",
  });
  expect([state.categories, state.priceMin, state.priceMax, state.onSale, sort]).toEqual([
    ["c1", "c2"],
    10,
    null,
    true,
    "relevance",
  ]);
  const query = writeState({ utm_source: "x", page: "2", brands: "old" }, state, "price_asc", categories, {
    category: "cafes",
  });
  // "cafes" is missing from `cats` because the path already names it. The old `brands` goes, since
  // the state has none, while `utm_source` and `page` belong to others and stay.
  expect(query).toEqual({ utm_source: "x", page: "2", cats: "doces", priceMin: "10", onSale: "1", sort: "price_asc" });
  expect([isSameQuery(query, { ...query }), isSameQuery(query, { ...query, brands: "b" })]).toEqual([true, false]);
});

test("a part is paid as it was typed, and without an amount nothing is", () => {
  const { part, partialValue, lacksAmount } = usePaymentMethod();
  part.isOn = true;
  // A dot before two digits at the end is a decimal point, but in "1.050,00" it parts the
  // thousands. Negative amounts and words count as nothing typed.
  for (const [typed, amount] of [
    ["10.50", 10.5],
    ["10,50", 10.5],
    ["1.050,00", 1050],
    ["R$ 80", 80],
    ["", 0],
    ["-5", 0],
    ["tudo", 0],
  ] as const) {
    part.typed = typed;
    expect([typed, partialValue.value, lacksAmount.value]).toEqual([typed, amount, amount === 0]);
  }
  part.isOn = false;
  expect(lacksAmount.value).toBe(false);
});

test.each([{}, { message: "Número inválido" }, { cause: [] }])(
  "a card service that sends no token charges nothing, and says so: %o",
  async (answer) => {
    // The answers range from an empty object to a message and an empty list of causes; each must
    // end in the same assurance to the customer.
    vi.stubGlobal("fetch", () => Promise.resolve(Response.json(answer, { status: 400 })));
    const card = { ...emptyCard(), numero: "4111111111111111", vencimento: "12/30" };
    for (const gateway of ["MERCADOPAGO", "PAGARME"])
      await expect(tokenize(card, { gateway, integrationPublicKey: "key" }, "")).rejects.toThrow("nada foi cobrado");
  },
);

test("an address brings items and the customer's document along", () => {
  // Quantities are matched by place, products first and then services. The blank product is
  // dropped but still uses up its 1, so S1 gets the 3.
  expect(parseCheckoutLink({ produto: ["1001", " "], servico: "S1", qtd: ["2", "1", "3"] })).toEqual([
    { productCode: "1001", quantity: 2 },
    { serviceCode: "S1", quantity: 3 },
  ]);
  // A quantity that is no number falls back to 1.
  expect(parseCheckoutLink({ produto: "7", qtd: "none" })).toEqual([{ productCode: "7", quantity: 1 }]);
  expect(parseCheckoutLinkCustomer({ cnpj: "12", ref: "A-1" })).toEqual({
    cpfCnpj: "12",
    callbackUrl: "",
    externalReference: "A-1",
  });
  expect([documentNumberLabelKey(), documentNumberLabelKey({ tipo: "os" })]).toEqual([
    "store.checkout.orderNumber",
    "store.checkout.serviceOrderNumber",
  ]);
});

test("links within a store stay below its address", () => {
  const within = { params: { slug: "serra" }, meta: {} };
  // Store paths get the store's prefix, with or without a leading slash. A link that already names
  // a store, a foreign address and an anchor stay as they are.
  expect(
    ["/carrinho", "produto/7", "/loja/outra", "https://x.com", "#topo", ""].map((link) =>
      resolveStoreLink(link, within),
    ),
  ).toEqual(["/loja/serra/carrinho", "/loja/serra/produto/7", "/loja/outra", "https://x.com", "#topo", ""]);
  expect(resolveStoreLink("/carrinho", { params: {}, meta: { isCustomDomainStore: true } })).toBe("/carrinho");
});

test("a short list is filled with what was not shown yet, then with the rest", () => {
  const list = [{ id: "a" }, { Id: "b" }, { id: "c" }];
  expect(completaListaProdutos(list, coletaIdsProdutos([{ id: "a" }], null), 2)).toEqual([{ Id: "b" }, { id: "c" }]);
  // Only c is new, so a, the first of those already shown, fills the second place and b is cut
  // off.
  expect(completaListaProdutos(list, ["a", "b"], 2)).toEqual([{ id: "c" }, { id: "a" }]);
});

test("a store is open by its own clock", () => {
  const schedule = {
    timezone: "America/Sao_Paulo",
    days: [{ dayOfWeek: 1, isOpen: true, timeSlots: [{ openTime: "08:00", closeTime: "12:00" }] }],
  };
  // The chosen day is a Monday, place 1 in the week, and the offset is that of the schedule's
  // zone. Both ends of a slot count as open.
  const at = (time: string) => isStoreOpenNow(schedule, new Date(`2026-03-02T${time}:00-03:00`));
  expect([at("07:59"), at("08:00"), at("12:00"), at("12:01")]).toEqual([false, true, true, false]);
  // `Intl` throws on an unknown zone, and the store then counts as closed.
  expect(isStoreOpenNow({ ...schedule, timezone: "Nowhere/City" })).toBe(false);
});

test("the checkout says what is missing, and asks only for what it needs", () => {
  const nowhere = { cep: "", endereco: "", numero: "", bairro: "", cidade: "", uf: "" };
  // The document has the right length but eleven equal digits, which must not pass. The empty
  // phone is reported as missing, not as invalid.
  const person = { nome: "Ana", cpfCnpj: "111.111.111-11", email: "ana@", telefone: "" };
  expect(customerFaults(person, nowhere, ["name", "document", "email", "phone"])).toEqual({
    cpfCnpj: "CPF/CNPJ inválido",
    email: "Informe um e-mail válido",
    telefone: "Telefone é obrigatório",
  });
  // The same faulty person passes when the name alone is asked for.
  expect(customerFaults(person, nowhere, ["name"])).toEqual({});
  expect(deliveryFaults({ selectedType: "", sameAsBilling: false }, nowhere)).toEqual({
    type: "Selecione o tipo de entrega",
  });
  expect(deliveryFaults({ selectedType: "delivery", sameAsBilling: true }, nowhere)).toEqual({});
  // With an address of its own, each of the six empty fields is a fault; the case above, which
  // reuses the billing address, has none.
  expect(Object.keys(deliveryFaults({ selectedType: "delivery", sameAsBilling: false }, nowhere))).toHaveLength(6);
  expect([
    formatPhoneMask("31987654321"),
    isValidPhone("3198765432"),
    isValidPhone("319876"),
    isValidEmail("a@b.co"),
  ]).toEqual(["(31) 98765-4321", true, false, true]);
});

test("products and services are one list, to which further pages add below alone", () => {
  const list = (hasMore: boolean, ...prices: number[]) => ({
    hasMore,
    items: prices.map((valorUnitario) => ({ id: String(valorUnitario), valorUnitario })),
  });
  const prices = (sort: string, ...lists: ReturnType<typeof list>[]) =>
    mixItems(lists, sort).map(({ valorUnitario }) => valorUnitario);
  expect(prices("price_asc", list(false, 1, 4, 9), list(false, 2, 3))).toEqual([1, 2, 3, 4, 9]);
  const first = prices("price_asc", list(true, 1, 4), list(false, 2, 7));
  // The 7 is held back: the first list has more to come, and its next page could bring something
  // cheaper, as the 5 below shows.
  expect(first).toEqual([1, 2, 4]);
  // What the visitor has already seen keeps its place, and the new prices follow below it.
  expect(prices("price_asc", list(false, 1, 4, 5, 9), list(false, 2, 7))).toEqual([...first, 5, 7, 9]);
  // Without a price order the lists take turns until the shorter one runs out.
  expect(prices("relevance", list(false, 1, 2, 3), list(false, 8))).toEqual([1, 8, 2, 3]);
  // Nothing is known yet of a list that is empty but has more to come, so even the 1 has to wait.
  expect(prices("price_asc", list(true), list(false, 1))).toEqual([]);
});
