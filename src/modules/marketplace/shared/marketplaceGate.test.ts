/*
 * Checks which providers get a notice, by how its text begins.
 */
import { expect, it } from "vitest";
import { marketplaceGate } from "./marketplaceGate";

it.each([
  [{ service: " MercadoLivre ", category: 9 }, ""],
  [{ service: "shopee", name: "Shopee", category: 9 }, "A integração com Shopee ainda"],
  [{ service: "vtex", providerInfo: { category: "3" } }, "A integração com esse marketplace ainda"],
  [{ service: "openai", category: 14 }, ""],
  [{ service: "shopee" }, ""],
])("%o: %s", (provider, notice) => {
  // Any text starts with "", so the second comparison is needed to make an empty expectation
  // demand an empty notice.
  expect(marketplaceGate(provider).startsWith(notice) && Boolean(marketplaceGate(provider)) === Boolean(notice)).toBe(
    true,
  );
});
