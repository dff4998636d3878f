import type { AddressJson } from "#schema/person/person_pb.js";
import type { AddressRecord } from "@/core/kit/address/postalCode";

const members = {
  endCep: "zipCode",
  endEndereco: "address",
  endNumero: "number",
  endComplemento: "complement",
  endBairro: "neighborhood",
  endCidade: "city",
  endCidadeCodigo: "cityCode",
  endUf: "state",
} as const satisfies Record<keyof AddressRecord, keyof AddressJson>;

/** A person's address under the names that the address block reads and writes. */
export const asAddressRecord = (address: AddressJson): AddressRecord =>
  Object.defineProperties(
    {},
    Object.fromEntries(
      Object.entries(members).map(([name, own]) => [
        name,
        { enumerable: true, get: () => address[own], set: (value: string) => (address[own] = value) },
      ]),
    ),
  );
