/*
 * Tables of a record, the address found for a postal code, and the record expected after
 * `fillAddress` has merged them.
 */
import { expect, it } from "vitest";
import { fillAddress, type AddressRecord } from "./postalCode";

const stored = {
  endEndereco: "Avenida Afonso Pena",
  endNumero: "10",
  endBairro: "Centro",
  endCidade: "Belo Horizonte",
  endCidadeCodigo: "3106200",
  endUf: "MG",
};
const curitiba = {
  endEndereco: "Rua XV",
  endBairro: "Alto",
  endCidade: "Curitiba",
  endCidadeCodigo: "4106902",
  endUf: "PR",
};

// The boolean tells whether the code replaces another one. In the third case both city codes are
// 3106200, so the empty street found doesn't erase the stored one; in the last they differ, so it
// does.
it.each<[string, AddressRecord, AddressRecord, boolean, AddressRecord]>([
  ["replaces the place of another one, not the number", stored, curitiba, true, { ...curitiba, endNumero: "10" }],
  [
    "leaves what was typed before there was one",
    { endEndereco: "Rua A" },
    curitiba,
    false,
    { ...curitiba, endEndereco: "Rua A" },
  ],
  ["of the same whole city leaves the street", stored, { ...stored, endEndereco: "", endBairro: "" }, true, stored],
  [
    "of another whole city takes the street away",
    stored,
    { ...curitiba, endEndereco: "", endBairro: "" },
    true,
    { ...curitiba, endNumero: "10", endEndereco: "", endBairro: "" },
  ],
])("a postal code %s", (_, record, found, isReplacement, expected) => {
  // `fillAddress` writes into its argument, and `stored` is shared by several cases.
  const address = { ...record };
  fillAddress(address, found, isReplacement);
  expect(address).toEqual(expected);
});
