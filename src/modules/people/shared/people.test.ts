/*
 * Checks the shared rules for people: which state registration a document shows, what a new person
 * takes from a company lookup, how contacts, roles and tags read, what a copy leaves behind, and
 * how columns turn file text into values. Most tests pass small literal records to plain
 * functions; the copy goes through a PersonService, whose record and address list are inspected
 * afterwards. changeIdent and fillFromCompany alter the person they are given, so their tests
 * build a fresh record. The last test sends one person out through the columns and back in.
 */
import { describe, expect, it } from "vitest";
import type { ContactJson, PersonJson } from "#schema/person/person_pb.js";
import { customColumns, personColumns, readDocument, readPhone } from "./columns";
import { fillFromCompany } from "../companyData";
import { addressOfAction, proofText, type ContactActionDetail } from "./contactActions";
import { PersonService } from "./PersonService";
import { freeTags, hasRole, joinTags, roleNames } from "./roles";
import { changeIdent, resolveIe } from "./stateRegistration";

/**
 * Fourteen characters make this a company for isCompany. Tests spread the constant into a new
 * object, so no case alters it for another.
 */
const company: PersonJson = { cpfCnpj: "11222333000181" };
const withLetters: PersonJson = { cpfCnpj: "12ABC34501DE35" };
/**
 * Holds just the two address fields that resolveIe looks at.
 */
const at = (state: string, stateIdent: string) => ({ state, stateIdent });

describe("state registration of a document", () => {
  // The rows follow the order of the checks in resolveIe. Exemption comes before the entries, so a
  // company with SP "1" still reads "ISENTO". " rj " is trimmed and upper-cased to "RJ" and finds
  // "2". With entries for SP and RJ but a request for MG the answer is empty, although ident holds
  // "9". Without a state, the first address that has a number counts, so the empty one in SP is
  // passed over.
  it.each<[string, PersonJson | null, string | undefined, string]>([
    ["nobody", null, "SP", ""],
    ["an exempt company, whatever its entries", { ...company, identFree: true, ies: { SP: "1" } }, "SP", "ISENTO"],
    ["an exempt company with letters in its CNPJ", { ...withLetters, identFree: true }, "SP", "ISENTO"],
    ["an exempt individual", { cpfCnpj: "12345678909", identFree: true, ident: "MG1" }, "SP", ""],
    ["the entry of the state", { ...company, ies: { SP: "1", RJ: "2" } }, " rj ", "2"],
    ["the only entry, whatever its state", { ...company, ies: { SP: "1" } }, "RJ", "1"],
    ["two entries of other states", { ...company, ident: "9", ies: { SP: "1", RJ: "2" } }, "MG", ""],
    ["an individual with an identity card", { cpfCnpj: "12345678909", ident: "MG1" }, "MG", ""],
    ["a company's own number", { ...withLetters, ident: "9" }, "MG", "9"],
    ["the address in the state", { ...company, address: [at("SP", "1"), at("RJ", "2")] }, "RJ", "2"],
    ["any address, without a state", { ...company, address: [at("SP", ""), at("RJ", "2")] }, undefined, "2"],
  ])("%s", (_, person, uf, ie) => expect(resolveIe(person, uf)).toBe(ie));

  it("follows a correction in the form", () => {
    const person: PersonJson = { ...company, ident: "1", ies: { SP: "1", RJ: "2" } };
    // The number before was "1", which the SP entry also holds, so that entry becomes "3"; RJ
    // holds "2" and is left alone.
    changeIdent(person, "3");
    expect(resolveIe(person, "SP")).toBe("3");
    // Now "3" is the number before. SP matches it, becomes empty and is dropped, so that no blank
    // entry remains.
    changeIdent(person, "");
    expect(person.ies).toEqual({ RJ: "2" });
  });
});

describe("a new person takes from the company register", () => {
  const found = {
    razaoSocial: "A LTDA",
    nomeFantasia: "A",
    ie: " 12 ",
    uf: "sp",
    rua: "Rua B",
    cep: "01001000",
    telefone1: "1130000000",
  };

  // The number " 12 " is trimmed and filed under "SP", though the lookup says "sp"; the address
  // keeps the state as it came. The RJ entry that was there before survives.
  it("names, registration, address and contact", () => {
    const person: PersonJson = { ies: { RJ: "9" } };
    expect(fillFromCompany(person, found)).toBe(true);
    expect(person).toMatchObject({ name: "A LTDA", name2: "A", ident: "12", ies: { RJ: "9", SP: "12" } });
    expect(person.address).toMatchObject([{ address: "Rua B", zipCode: "01001000", state: "sp" }]);
    expect(person.contacts).toMatchObject([{ phone: "1130000000" }]);
  });

  // toEqual also fails on extra fields that have a value. So the exemption must set identFree and
  // no number, a number without a state must not create an entry in ies, and an empty lookup must
  // leave the person empty.
  it.each<[string, Partial<typeof found>, PersonJson]>([
    ["an exemption, in any case", { ie: "Isento" }, { identFree: true }],
    ["a number without its state", { ie: "12" }, { ident: "12" }],
    ["nothing for a CNPJ that was not found", {}, {}],
  ])("%s", (_, lookup, expected) => {
    const person: PersonJson = {};
    fillFromCompany(person, lookup);
    expect(person).toEqual(expected);
  });

  // Two lookups in a row on the same unsaved person, with an edit by hand in between.
  it("and drops the company before, but not what somebody changed of it", () => {
    const person: PersonJson = { ies: { RJ: "9" } };
    fillFromCompany(person, { ...found, email: "a@b.example" });
    // This edit marks the contact as the user's own, so the second lookup may not replace it.
    person.contacts![0]!.phone = "1130000001";
    // This company has no trade name and no registration. Both must become empty instead of
    // keeping "A" and "12", and the SP entry must go, while RJ, which came from no lookup, stays.
    fillFromCompany(person, { razaoSocial: "C LTDA", uf: "MG", rua: "Rua D", telefone1: "3130000000" });
    expect(person).toMatchObject({
      name: "C LTDA",
      name2: "",
      ident: "",
      ies: { RJ: "9" },
      address: [{ address: "Rua D" }],
    });
    // The edited phone stays, and so does the e-mail beside it, which came from the first lookup;
    // 3130000000 is not taken.
    expect(person.contacts).toMatchObject([{ phone: "1130000001", email: "a@b.example" }]);
  });

  // A person with an id counts as stored: the function answers false and changes nothing.
  it("and keeps address and contact that it has; a stored person stays as it is", () => {
    const own: PersonJson = { address: [{ address: "Rua C" }], contacts: [{ email: "a@b.example" }] };
    fillFromCompany(own, found);
    expect(own).toMatchObject({ address: [{ address: "Rua C" }], contacts: [{ email: "a@b.example" }] });
    const stored: PersonJson = { id: "1", name: "B" };
    expect(fillFromCompany(stored, found)).toBe(false);
    expect(stored).toEqual({ id: "1", name: "B" });
  });
});

describe("contacts", () => {
  // A verification outranks a vouch: with a verified phone and a vouched e-mail the text names the
  // phone alone.
  it.each<[ContactJson, string]>([
    [{ emailVerifiedAt: "x", phoneVerifiedAt: "x" }, "✓ E-mail e Telefone"],
    [{ phoneVerifiedAt: "x", emailVouch: {} }, "✓ Telefone"],
    [{ phoneVouch: {} }, "• Garantido"],
    [{}, "—"],
  ])("%o reads %s", (contact, text) => expect(proofText(contact)).toBe(text));

  // Without an address the answer is undefined, not a bare "mailto:". WhatsApp has no link here
  // even when the phone is known.
  it.each<[ContactActionDetail["action"], string | undefined, string | undefined]>([
    ["email", "mailto:a@b.example", undefined],
    ["phone", "tel:11", undefined],
    ["sms", "sms:11", undefined],
    ["whatsapp", undefined, undefined],
  ])("the action %s needs its address", (action, full, empty) => {
    expect(addressOfAction({ action, personName: "", personEmail: "a@b.example", personPhone: "11" })).toBe(full);
    expect(addressOfAction({ action, personName: "", personEmail: "", personPhone: "" })).toBe(empty);
  });
});

it("copies a person without what identifies him", () => {
  const service = new PersonService();
  const address = [{ id: "1", city: "Belo Horizonte", stateIdent: "5" }];
  service.setRecord({
    ...company,
    id: "9",
    name: "Ipê",
    ident: "1",
    ies: { SP: "1" },
    address,
    cliente: { limiteCredito: 500, saldoDevedor: 80 },
    vendedor: { comissao: 3, maquininhas: ["S920-1"] },
  });
  service.cloneRecord();
  // Terms such as the credit limit and the commission are copied; the document, the debt of 80 and
  // the card machines belong to the one person and are reset.
  expect(service.record).toMatchObject({
    name: "Ipê",
    cpfCnpj: "",
    ies: {},
    cliente: { limiteCredito: 500, saldoDevedor: 0 },
    vendedor: { comissao: 3, maquininhas: [] },
  });
  // The copy gets a CNPJ again because resolveIe ignores ident and addresses for anyone who is not
  // a company. An empty answer then proves that no number was left in ies, ident or the address.
  expect(resolveIe({ ...service.record, ...company }, "SP")).toBe("");
  expect(service.addressSchema.list).toMatchObject([{ city: "Belo Horizonte", stateIdent: "" }]);
});

it("keeps roles and free tags apart", () => {
  // "vendor" is passed first, yet the names come out with "Cliente" first, because personRoles
  // sets the order.
  const person = { tags: joinTags(["vendor", "customer"], [{ value: "VIP", color: "#fff" }]) };
  expect([roleNames(person), freeTags(person), hasRole(person, "driver")]).toEqual([
    ["Cliente", "Fornecedor"],
    [{ value: "VIP", color: "#fff" }],
    false,
  ]);
});

describe("a line of a file", () => {
  // Short numbers are filled up with zeros to the eleven digits of a CPF, as "191" shows, and
  // letters become capitals. Wrong check digits, or a number that a spreadsheet has written with
  // an exponent, give undefined.
  it.each([
    ["123.456.789-09", "12345678909"],
    ["191", "00000000191"],
    ["11.222.333/0001-81", "11222333000181"],
    ["12.abc.345/01de-35", "12ABC34501DE35"],
    ["123.456.789-00", undefined],
    ["1,12223E+13", undefined],
  ])("reads the document %s as %s", (text, document) => expect(readDocument(text)).toBe(document));

  // The country code 55 and the zero before an area code are dropped, while other country codes
  // and the zero of 0800 stay. An eight-digit mobile number gets its leading 9: "9977-1122"
  // becomes "999771122". Two numbers in one cell are refused, since neither can be preferred.
  it.each([
    ["+55 (31) 99876-5432", "31998765432"],
    ["031 3221-5500", "3132215500"],
    ["(34) 9912-3344", "34999123344"],
    ["9977-1122", "999771122"],
    ["0800 123 4567", "08001234567"],
    ["+351 912 345 678", "351912345678"],
    ["351912345678", "351912345678"],
    ["3221-5500 3221-5501", undefined],
    ["123", undefined],
  ])("reads the phone %s as %s", (text, phone) => expect(readPhone(text)).toBe(phone));

  it("comes back as it was written", () => {
    const columns = [
      ...personColumns,
      ...customColumns([
        { key: "n", label: "N", type: "FLOAT" },
        { key: "d", label: "D", type: "DATE" },
      ]),
    ];
    const person: PersonJson = {
      name: "A Ltda",
      cpfCnpj: "11222333000181",
      resale: true,
      identFree: true,
      status: "PERSON_STATUS_INACTIVE",
      tags: joinTags(["customer"], [{ value: "VIP", color: "" }]),
      cliente: { limiteCredito: 1234.5, vendedorNome: "Ana" },
      contacts: [{ phone: "31998765432", email: "a@b.example" }],
      address: [{ types: ["Principal"], zipCode: "01001000", state: "SP" }],
      customFields: { n: "1234.5", d: "2024-05-31" },
    };
    const back: PersonJson = {};
    // Columns without a value or without a write function are skipped. Numbers are handed over as
    // a Brazilian file has them, 1234.5 as "1234,5", and undefined from write means that the text
    // was accepted.
    for (const { read, write } of columns) {
      const value = read(person);
      if (value && write)
        expect(write(back, typeof value === "number" ? String(value).replace(".", ",") : value)).toBeUndefined();
    }
    // Compares the whole person, so a field added to the sample needs a column that can both read
    // and write it.
    expect(back).toEqual(person);
  });
});
