/*
 * Checks the plain functions behind the company screens with literal records: taking over a
 * looked-up company, finding one the user has already, and turning a stored group into a form and
 * back. Most cases compare whole results, so an unexpected value fails as well as a missing one.
 * Only the last case involves a service, whose GET is replaced so that no request is sent.
 */
import type { AxiosResponse } from "axios";
import { describe, expect, it, vi } from "vitest";
import type { OrgGroupJson } from "#schema/org/org_group_pb.js";
import type { OrgJson } from "#schema/org/org_pb.js";
import { formOf, groupOf, orgsInGroup, summaryOf } from "./groupForm";
import { findSameCompany, takeCompany } from "./newOrg";
import { TentativasCadastroService } from "./TentativasCadastroService";

describe("a company found by its CNPJ", () => {
  it("fills in the record, with codes as texts and without punctuation", () => {
    const org: OrgJson = { email: "eu@loja.example", simples: true, ie: "1" };
    // The empty nomeFantasia wins over nome2, because ?? passes on only null and undefined; the
    // empty text then becomes null. The empty email is filtered out, so the typed one stays, while
    // ie "2" replaces "1".
    takeCompany(org, {
      cnpj: "12.abc.345/01de-35",
      razaoSocial: "Loja Ltda",
      nomeFantasia: "",
      nome2: "Outra",
      email: "",
      ie: "2",
      cep: "30.112-010",
      numero: 850,
      cidadeCodigo: 3106200,
      rua: "Rua Pernambuco",
      uf: "MG",
      telefone1: "3132215500",
    });
    expect(org).toEqual({
      cpfCnpj: "12ABC34501DE35",
      name: "Loja Ltda",
      name2: null,
      email: "eu@loja.example",
      simples: true,
      ie: "2",
      endCep: "30112010",
      endNumero: "850",
      endCidadeCodigo: "3106200",
      endEndereco: "Rua Pernambuco",
      endUf: "MG",
      telefone: "3132215500",
    });
  });

  it("leaves no names of another one when nothing is known of it", () => {
    const org: OrgJson = { name: "Antiga", name2: "Antiga", email: "a@b.c" };
    takeCompany(org, { cnpj: "11222333000181" });
    // The names are written even when nothing was found. The email stays, since no earlier look-up
    // filled it in for this record.
    expect(org).toEqual({ cpfCnpj: "11222333000181", name: null, name2: null, email: "a@b.c" });
  });

  it("is known when the user has it already, however the number is written", () => {
    const own = [{ id: "a" }, { id: "b", cpfCnpj: "11.222.333/0001-81" }];
    expect(findSameCompany({ cpfCnpj: "11222333000181" }, own)?.id).toBe("b");
    // Company "a" has no number either, and two missing numbers must not count as the same
    // company.
    expect(findSameCompany({ cpfCnpj: "" }, own)).toBeUndefined();
  });
});

describe("the form of a group", () => {
  const stored: OrgGroupJson = {
    id: "g",
    name: "Grupo",
    orgIds: ["a", "b"],
    sync: [{ collection: "ORG_GROUP_COLLECTION_PRODUTO" }],
  };

  it("knows what the group does not say, and sends no more than the group shares", () => {
    // The added entry names no real collection and has to disappear on the way through the form.
    const form = formOf({ ...stored, sync: [...stored.sync!, { collection: "ORG_GROUP_COLLECTION_UNSPECIFIED" }] });
    expect(form.creditLimit).toBe("ORG_GROUP_CREDIT_LIMIT_PER_COMPANY");
    expect(groupOf(form)).toEqual({
      ...stored,
      creditLimit: "ORG_GROUP_CREDIT_LIMIT_PER_COMPANY",
      sync: [{ collection: "ORG_GROUP_COLLECTION_PRODUTO", onDelete: "ORG_GROUP_DELETE_PROPAGATE" }],
    });
    expect(groupOf(formOf())).toEqual({
      name: "",
      orgIds: [],
      creditLimit: "ORG_GROUP_CREDIT_LIMIT_PER_COMPANY",
      sync: [],
    });
  });

  const orgs = [
    { id: "a", groupId: "g", groupName: "Velho" },
    { id: "b", groupId: "g" },
    { id: "c", groupId: "outro" },
    { id: "d" },
  ];
  // The expected ids stand in the order a, b, c, d. A company that leaves gets an empty text,
  // while d keeps undefined if it never joined. In the first row b leaves and d joins, which gives
  // "g", "", "outro", "g".
  it.each([
    ["saved without one of its companies", { ...stored, orgIds: ["a", "d"] }, "g", ["g", "", "outro", "g"]],
    ["left by the current company", { ...stored, orgIds: ["b", "d"] }, "g", ["", "g", "outro", "g"]],
    ["undone", undefined, "g", ["", "", "outro", undefined]],
    ["new", { ...stored, id: "n", orgIds: ["d"] }, "", ["g", "g", "outro", "n"]],
  ])("brings the session's companies up to date when %s", (_how, group, formerId, ids) => {
    expect(orgsInGroup(orgs, group, formerId).map(({ groupId }) => groupId)).toEqual(ids);
  });
});

// Zero takes the plural. Of the three divergencias only the one with corrigida true is left out,
// so an entry without the field counts too: 2.
it.each([
  [{ verificados: 12, corrigidas: 1 }, "12 cadastros conferidos, 1 copiado para as outras empresas."],
  [{ verificados: 1 }, "1 cadastro conferido, 0 copiados para as outras empresas."],
  [
    { verificados: 3, corrigidas: 1, divergencias: [{ corrigida: true }, {}, { corrigida: false }] },
    "3 cadastros conferidos, 1 copiado para as outras empresas; 2 não puderam ser copiados — rode de novo ou confira o cadastro.",
  ],
])("a comparison %j reads %s", (answer, text) => expect(summaryOf(answer)).toBe(text));

// Empty values are left out, and the order of the address does not follow that of the filter:
// busca comes first there and last here.
it.each([
  [{}, "/orgs/signup-attempts?"],
  [
    { busca: "a & b", dataInicial: "2026-01-02", result: "", reason: "cnpj" } as const,
    "/orgs/signup-attempts?dataInicial=2026-01-02&reason=cnpj&busca=a+%26+b",
  ],
])("attempts with the filter %j are asked for at %s", async (filter, address) => {
  const service = new TentativasCadastroService();
  const get = vi.spyOn(service, "GET").mockResolvedValue({ data: {} } as AxiosResponse);
  // An answer without a list must still give an empty array.
  expect(await service.listar(filter)).toEqual([]);
  expect(get).toHaveBeenCalledWith(address);
});
