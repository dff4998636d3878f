/*
 * Checks what is copied from a person of the register into a note's carrier fields, above all
 * which number may stand as state registration. Missing data must give empty strings, so that a
 * new choice overwrites the old one.
 */
import { expect, it } from "vitest";
import { carrierOf } from "./carrier";

it("takes a carrier's registration as documents do, and never somebody's identity card", () => {
  const address = [{ address: "Rua A", city: "Betim", state: "MG" }];
  // The state of the first address picks the registration: MG gives "222", ahead of "333" for SP
  // and of ident "111".
  const company = { cpfCnpj: "12345678000195", ident: "111", ies: { MG: "222", SP: "333" }, address };
  expect(carrierOf(company)).toMatchObject({ transpIe: "222", transpMunicipio: "Betim", transpUf: "MG" });
  expect(carrierOf({ cpfCnpj: "12345678909", ident: "MG-1.234.567", address }).transpIe).toBe("");
  // Nothing stays of whoever was chosen before.
  expect(carrierOf({ id: "b" })).toMatchObject({ transpCpfCnpj: "", transpEndereco: "", transpUf: "" });
});
