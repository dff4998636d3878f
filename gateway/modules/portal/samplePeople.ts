/** Sample customers whose names describe their state. */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { cpfDigit, fold } from "../../../src/core/format/text.ts";
import type { Context } from "../../core/context.ts";

/**
 * The second check digit is computed over the root and the first digit, so the order matters. For
 * "111444777" the first is 3, and "1114447773" then gives 5.
 */
const withDigits = (root: string) => {
  const first = root + cpfDigit(root);
  return first + cpfDigit(first);
};

/** Creates a person. `root` is the CPF without its check digits. */
export function makePerson(context: Context, name: string, root: string, more: PersonJson = {}): PersonJson {
  const email = `${fold(name).replaceAll(" ", ".")}@cliente.example`;
  // Fields in `more` are spread last and replace whole values: a given contacts list takes the
  // place of the one built here, with its e-mail and phone. The phone is 3199 and seven digits of
  // the root, eleven in all.
  return context.records(PersonSchema).create({
    name,
    cpfCnpj: withDigits(root),
    status: "PERSON_STATUS_ACTIVE",
    tags: [{ value: "customer", color: "" }],
    contacts: [{ id: "1", name, email, phone: `3199${root.slice(0, 7)}` }],
    address: [
      {
        id: "1",
        types: ["Principal"],
        zipCode: "30130110",
        address: "Rua da Bahia",
        number: root.slice(0, 3),
        neighborhood: "Centro",
        city: "Belo Horizonte",
        cityCode: "3106200",
        state: "MG",
      },
    ],
    ...more,
  });
}
