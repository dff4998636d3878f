/*
 * Checks the plain functions behind the sign-up: how looked-up company data merge with typed
 * values, leave and return as the document changes, which fault blocks a form, and how a
 * provider's callback query is read. The company cases share one typed record and a builder whose
 * only variable is the registration status.
 */
import { describe, expect, it } from "vitest";
import { toCompanyRecord } from "@/core/kit/company/lookup";
import { readOutcome } from "./oauth";
import { addressLine, changeDocument, fillCompanyFromCnpj, signupFault } from "./signup";

describe("company of a sign-up", () => {
  const typed = { cpfCnpj: "1", razaoSocial: "Digitada", ramoAtividade: "Ótica" };
  const found = (situacao_cadastral: string) =>
    toCompanyRecord(
      {
        razao_social: "Ótica Boa Vista Ltda",
        estabelecimento: {
          situacao_cadastral,
          logradouro: "Rua das Flores",
          numero: "10",
          ddd1: "31",
          telefone1: "33334444",
        },
      },
      "11222333000181",
    );

  it("comes from the lookup, with what only the form knows", () => {
    const company = fillCompanyFromCnpj(typed, found("Ativa"));
    expect(company).toMatchObject({
      cpfCnpj: "11222333000181",
      razaoSocial: "Ótica Boa Vista Ltda",
      telefone: "3133334444",
      ramoAtividade: "Ótica",
    });
    expect(addressLine(company)).toBe("Rua das Flores, 10");
  });

  it("goes with its CNPJ and comes back with it, without what somebody typed", () => {
    const brought = fillCompanyFromCnpj(typed, found("Ativa"));
    // The trade name differs from what the lookup brought, so from here on it counts as typed.
    const own = { ...brought, nomeFantasia: "Boa Vista" };
    // With 13 digits the number is still being edited, so the address brought for the full CNPJ
    // has to stay.
    const begun = changeDocument(own, "1122233300018", brought);
    expect(begun).toMatchObject({ rua: "Rua das Flores", cpfCnpj: "1122233300018" });
    // A complete other number drops the values that still equal the brought ones. The changed
    // trade name stays, and so does the line of business, which changeDocument never counts as
    // brought.
    const other = changeDocument(begun, "11444777000161", brought);
    expect(other).toMatchObject({ nomeFantasia: "Boa Vista", ramoAtividade: "Ótica" });
    expect([other.razaoSocial, other.rua, other.telefone]).toEqual([undefined, undefined, undefined]);
    expect(changeDocument(other, "11222333000181", brought)).toEqual(own);
  });

  it("stays as typed when the company found is closed", () => {
    expect(fillCompanyFromCnpj(typed, found("Baixada"))).toEqual(typed);
  });
});

// The first goal has nine characters once trimmed, one short of the ten required, so it fails
// although the terms are accepted.
it.each([
  [{ goal: "  vender+++  ", terms: true }, "Conte em poucas palavras"],
  [{ goal: "vender mais", terms: false }, "Os termos e condições devem ser aceitos"],
  [{ goal: "vender mais", terms: true }, undefined],
])("what a sign-up lacks: %o", (form, fault) => {
  const found = signupFault(form);
  if (fault) expect(found).toContain(fault);
  else expect(found).toBeUndefined();
});

// The description wins over the bare error code, and a query with neither code nor error gets the
// fixed sentence.
it.each([
  [{ code: "c", state: "s", provider: "p" }, ""],
  [{ error: "access_denied", error_description: "A pessoa recusou" }, "A pessoa recusou"],
  [{ state: "s" }, "O provedor não enviou a autorização."],
])("an outside provider's answer: %o", (query, error) => {
  expect(readOutcome(query).error).toBe(error);
});
