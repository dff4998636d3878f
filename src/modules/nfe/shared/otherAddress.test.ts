/*
 * Checks when a resent note needs another address; "Compras@" matches "compras@" because case is
 * ignored, so nothing is offered.
 */
import { expect, it } from "vitest";
import { otherAddress } from "./otherAddress";

it.each([
  ["ana@antigo.example", "ana@novo.example"],
  ["", "ana@novo.example"],
  ["Compras@novo.example", ""],
])("a note sent to %s again names where its customer is reached now", (noted, now) => {
  expect(otherAddress(noted, [{ email: "ana@novo.example" }, { email: "compras@novo.example" }])).toBe(now);
});
