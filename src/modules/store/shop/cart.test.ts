// @vitest-environment happy-dom
import { createPinia, setActivePinia } from "pinia";
import { beforeEach, expect, test, vi } from "vitest";
import { ask } from "./api";
import { useCartStore } from "./cart";

// `cart.ts` asks through this same module, so no request leaves the test. With `codeOf` fixed at
// "NO_RESPONSE", no failure here counts as NOT_FOUND.
vi.mock("./api", () => ({ ask: vi.fn(), failureText: String, codeOf: () => "NO_RESPONSE" }));

const asked = vi.mocked(ask);
/**
 * The once key travels in the third argument of `ask`; a call without options gives undefined
 * here.
 */
const keysOf = () => asked.mock.calls.map(([, , options]) => options?.once);

beforeEach(() => {
  asked.mockReset();
  // A new Pinia gives each test a new store, with no cart, line locks or once keys left from the
  // test before.
  setActivePinia(createPinia());
  vi.spyOn(console, "error").mockImplementation(() => undefined);
});

test("a change whose answer was lost is the same change when it is tried again", async () => {
  const cart = useCartStore();
  cart.setStoreSlug("emporio");
  // The line has a picture, so the picture look-up asks for nothing and the recorded calls are
  // those of the changes alone.
  const held = {
    cart: { id: "c1", situacao: "PENDENTE", produtos: [{ id: "1", produtoId: "mel", quantidade: 1, imageUrl: "x" }] },
  };
  asked.mockRejectedValueOnce(new Error("lost")).mockResolvedValue(held);
  expect([(await cart.addItem("mel")).success, (await cart.addItem("mel")).success]).toEqual([false, true]);
  await cart.addItem("cera");
  const [first, second, other] = keysOf();
  expect([Boolean(first), second === first, other === first]).toEqual([true, true, false]);

  asked.mockReset();
  // No remaining cart means that the split took everything, so the store forgets its cart and just
  // the new id comes back.
  asked.mockRejectedValueOnce(new Error("lost")).mockResolvedValue({ newCart: { id: "c2" }, remainingCart: undefined });
  const chosen = [{ lineId: "1", itemType: "product" }];
  await cart.splitCheckoutSelection(chosen);
  expect(await cart.splitCheckoutSelection(chosen)).toMatchObject({ success: true, checkoutCartId: "c2" });
  expect(keysOf()[0]).toBe(keysOf()[1]);
});

test("a line is locked from the tap on, also while another line's change is on its way", async () => {
  const cart = useCartStore();
  cart.setStoreSlug("emporio");
  const held = { cart: { id: "c1", situacao: "PENDENTE", produtos: [{ id: "1", quantidade: 1, imageUrl: "x" }] } };
  asked.mockResolvedValue(held);
  await cart.addItem("jarro");
  const changes = [cart.updateItemQuantity("1", "product", 2), cart.updateItemQuantity("2", "product", 0)];
  // Read before anything is awaited: the second line has to be locked although the first change
  // still holds the turn.
  expect([cart.isItemLoading("1", "product"), cart.isItemLoading("2", "product")]).toEqual([true, true]);
  await Promise.all(changes);
  expect([cart.isItemLoading("1", "product"), cart.isItemLoading("2", "product")]).toEqual([false, false]);
  // A minus takes one piece, whatever the line holds by now.
  expect(asked.mock.calls.at(-1)![1]).toMatchObject({ itemId: "2", removeAll: false });
});
