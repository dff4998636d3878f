/*
 * Pins down which rows the selector shows, with their texts and order, and how companies fall into
 * sections. Small builders make the source, in which "a" is the default company and the first one
 * listed is the current one unless a case says otherwise.
 */
import { describe, expect, it } from "vitest";
import type { OrgRecord } from "@/core/stores/app";
import { groupedOrgItems, orgItems, type SelectorSource } from "./orgSelector";

const org = (id: string, more: Partial<OrgRecord> = {}): OrgRecord => ({ id, name: `Empresa ${id}`, ...more });
const source = (orgs: OrgRecord[], more: Partial<SelectorSource> = {}): SelectorSource => ({
  infoLogin: { orgs, defaultOrgId: "a" },
  currentOrg: orgs[0] ?? { id: "" },
  ...more,
});
const texts = (given: SelectorSource) => {
  const { orgs, options } = orgItems(given);
  return [...orgs, ...options].map(({ text }) => text);
};

describe("organisation selector", () => {
  // In the third case "b" is current but "a" is the default, hence the last option; the listed
  // "minhas_empresas" is dropped as a company and returns as an option. In the fourth, "x" is not
  // in the list, so it gets the prefix and makes two companies, which brings the options. In the
  // last, the current id is empty and adds no row.
  it.each<[string, SelectorSource, string[]]>([
    ["one company needs no options", source([org("a", { orgCodinome: "Loja", cpfCnpj: "12" })]), ["Loja - 12"]],
    ["compact", source([org("a", { cpfCnpj: "12" })], { compact: true }), ["Empresa a"]],
    [
      "another than the default company",
      source([org("b"), org("a"), org("minhas_empresas")], { mayAddOrg: true }),
      [
        "Empresa b",
        "Empresa a",
        "Adicionar Nova Empresa",
        "Gerenciar minhas empresas",
        "Definir empresa atual como padrão",
      ],
    ],
    [
      "inside a client's company",
      source([org("a")], { currentOrg: org("x") }),
      ["[Suporte] Empresa x", "Empresa a", "Gerenciar minhas empresas", "Definir empresa atual como padrão"],
    ],
    ["a session without a list", source([], { fallback: [org("a")] }), ["Empresa a"]],
  ])("%s", (_, given, expected) => {
    expect(texts(given)).toEqual(expected);
  });

  it("groups companies in the order of their first one", () => {
    const orgs = [
      org("a", { groupId: "g1" }),
      org("b"),
      org("c", { groupId: "g2" }),
      org("d", { groupId: "g1" }),
      org("e", { groupId: "g3", groupName: "Rede Sul" }),
    ];
    // The current company "a" belongs to g1, so that group takes its name from grupoInfo. g2 has
    // no name and gets the general title, g3 brings its own. "b" stands second in the list but has
    // no group, so it follows the groups.
    const sections = groupedOrgItems(source(orgs, { grupoInfo: { id: "g1", name: "Serra", orgIds: [] } }));
    expect(sections.map(({ key, items }) => [key, items.map(({ value }) => value).join()])).toEqual([
      ["Serra", "a,d"],
      ["Grupo de empresas", "c"],
      ["Rede Sul", "e"],
      ["Outras empresas", "b"],
      ["Opções", "minhas_empresas"],
    ]);
  });
});
