/*
 * Checks how the permission catalogue becomes a tree and how grants change in it. A small
 * catalogue with two modules serves the tests, and the granting tests share its "Tags" resource.
 * Results are passed on from one call to the next, so each step starts from grants that the
 * functions made themselves.
 */
import { describe, expect, it } from "vitest";
import { conditionOf, grant, grantAll, permissionTree, setCondition, shareOf } from "./permissions";

const entry = (code: string, groupName: string, resource: string, name: string) => ({
  code,
  groupName,
  resource,
  name,
  description: "",
});
/**
 * "Cidades" stands after "Sistema" on purpose: entries of one module must come together even when
 * they are not neighbours.
 */
const catalog = [
  entry("cadastros.tag.consulta", "Cadastros", "Tags", "Consultar"),
  entry("cadastros.tag.altera", "Cadastros", "Tags", "Alterar"),
  entry("cadastros.tag.exclui", "Cadastros", "Tags", "Excluir"),
  entry("sistema.config.altera", "Sistema", "Configurações", "Alterar"),
  // A second file of the same module.
  entry("cadastros.cidade.consulta", "Cadastros", "Cidades", "Consultar"),
];
/**
 * The first resource of "Cadastros", with its three actions.
 */
const [tags] = permissionTree(catalog)[0].resources;

describe("the tree", () => {
  it("puts modules and resources together", () => {
    const names = permissionTree(catalog).map(({ name, resources }) => [
      name,
      resources.map((resource) => resource.name),
    ]);
    expect(names).toEqual([
      ["Cadastros", ["Tags", "Cidades"]],
      ["Sistema", ["Configurações"]],
    ]);
  });

  // The count is of resources, not actions. "configuracoes" matches without its accents; "alterar
  // tag" needs both words and fits Tags alone, while "alterar" also finds Configurações.
  it.each([
    ["configuracoes", 1],
    ["alterar tag", 1],
    ["alterar", 2],
    ["nada", 0],
  ])("finds %s", (search, count) =>
    expect(permissionTree(catalog, search).flatMap(({ resources }) => resources)).toHaveLength(count),
  );
});

describe("granting", () => {
  it("an action opens the resource, and closing it takes the actions along", () => {
    const changed = grant({}, tags, ["cadastros.tag.altera"], true);
    expect(Object.keys(changed).sort()).toEqual(["cadastros.tag.altera", "cadastros.tag.consulta"]);
    // Two of the three actions are granted by now, since "altera" brought "consulta" along.
    expect(shareOf(tags.actions, changed)).toBe("some");
    expect(grant(changed, tags, ["cadastros.tag.altera"], false)).toEqual({ "cadastros.tag.consulta": {} });
    // Starts from `changed` again, which the call before must therefore have left as it was.
    expect(grant(changed, tags, ["cadastros.tag.consulta"], false)).toEqual({});
  });

  it("keeps keys that the catalogue does not know, and conditions that stand", () => {
    const condition = { conditionType: "WEEKDAY", day: "1" } as const;
    const before = { "modulo.novo.consulta": {}, "cadastros.tag.consulta": { condition } };
    const all = grantAll(before, [tags], true);
    expect(all).toMatchObject(before);
    expect(conditionOf(all, tags)).toEqual(condition);
    // Revoking everything takes the conditions away with the grants, but not the key that belongs
    // to no known resource.
    expect(grantAll(all, [tags], false)).toEqual({ "modulo.novo.consulta": {} });
  });

  it("gives everything granted of a resource one condition", () => {
    const condition = { conditionType: "PERIOD", timeTo: "2026-01-31T03:00:00Z" } as const;
    const grants = setCondition({ "cadastros.tag.consulta": {}, "outra.coisa": {} }, tags, condition);
    expect(grants).toEqual({ "cadastros.tag.consulta": { condition }, "outra.coisa": {} });
    // Without a condition the grant stays and holds at all times.
    expect(setCondition(grants, tags)).toEqual({ "cadastros.tag.consulta": {}, "outra.coisa": {} });
  });
});
