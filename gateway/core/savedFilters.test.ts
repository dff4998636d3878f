import "./zone.ts";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import type { FilterDataJson } from "#schema/filter/filter_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import { TagSchema } from "#schema/tag/tag_pb.js";
import { UserGroupSchema } from "#schema/user_group/user_group_pb.js";
import type { UserJson } from "#schema/user/user_pb.js";
import { catalogs, understood } from "./catalogs.ts";
import { Context } from "./context.ts";
import { applyConditions } from "./filter.ts";
import type { JsonObject } from "./protoJson.ts";
import { Store } from "./store.ts";
import "./savedFilters.rules.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-filter-"));
const store = new Store(folder);
const { findRoute } = await import("./routes.ts");

const user = (id: string, groupId: string): UserJson => ({ id, name: id, orgs: { loja: { orgId: "loja", groupId } } });
let ana: Context, bia: Context, admin: Context;

async function call<T>(context: Context, verb: string, path: string, body: object = {}): Promise<T> {
  const { route, parameters } = findRoute(verb, path)!;
  return (await route.run(body as JsonObject, parameters, context)) as T;
}

beforeAll(() => {
  const setUp = new Context(store, { orgId: "loja" });
  const clerks = setUp
    .records(UserGroupSchema)
    .create({ name: "Caixas", permissions: { "cadastros.tag.consulta": {} } });
  const admins = setUp.records(UserGroupSchema).create({ name: "Administradores", administrator: true });
  const as = (id: string, groupId = clerks.id!) => new Context(store, { user: user(id, groupId), orgId: "loja" });
  [ana, bia, admin] = [as("ana"), as("bia"), as("chefe", admins.id)];
  for (const [name, type, inactive] of [
    ["VIP", "PERSON", false],
    ["NOVO", "PERSON", true],
    ["URGENTE", "PEDIDO", false],
  ] as const) {
    setUp.records(TagSchema).create({ name, type, inactive });
  }
});

afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

describe("saved filters", () => {
  const list = async (context: Context) =>
    (await call<{ filterDataList: FilterDataJson[] }>(context, "POST", "/filters/list", { module: "tag" }))
      .filterDataList;
  const save = async (context: Context, filter: FilterDataJson) =>
    (
      await call<{ filterData: FilterDataJson }>(context, "POST", "/filters", {
        filterData: { module: "tag", ...filter },
      })
    ).filterData;

  it("come after the module's catalog and presets, each user's own and the shared ones", async () => {
    await save(ana, { name: "Só minha", shared: false });
    const shared = await save(ana, { name: "De todos", shared: true });
    expect((await list(bia)).map(({ name }) => name)).toEqual(["Filtros", "Ativas", "Inativas", "De todos"]);
    expect((await list(ana)).map(({ name }) => name)).toContain("Só minha");

    await expect(call(bia, "DELETE", `/filters/${shared.id}`)).rejects.toThrow("Somente quem salvou");
    await call(admin, "DELETE", `/filters/${shared.id}`);
    expect((await list(bia)).map(({ name }) => name)).not.toContain("De todos");
  });

  it("are so few that colleagues don't wait for them", async () => {
    const description = "x".repeat(200_000);
    const { id } = await save(ana, { name: "Longa", description });
    await expect(save(ana, { name: "Outra", description })).rejects.toThrow("Exclua antes");
    await call(ana, "DELETE", `/filters/${id}`);
    await save(ana, { name: "Outra", description });
  });

  it("are never part of the system, whatever a client says", async () => {
    const saved = await save(ana, { name: "Esperta", padraoSistema: true, preset: true });
    expect(saved).toMatchObject({ padraoSistema: false, preset: false });
    await expect(call(admin, "DELETE", "/filters/tag.catalog")).rejects.toThrow("faz parte do sistema");
  });
});

describe("facets", () => {
  const facets = (context: Context, request: object) =>
    call(context, "POST", "/filters/facets", { module: "tag", ...request });

  it("count all records, the filtered ones, values and presets", async () => {
    const active: FilterJson = {
      conditions: [{ fieldName: "inactive", fieldType: "BOOLEAN", operator: "EQUALS", value: "false" }],
    };
    const presets = [
      { id: "a", filter: active },
      { id: "b", filter: { main: "vip" } },
    ];
    expect(await facets(ana, { filter: active, facetFields: ["type"], presets })).toMatchObject({
      total: "3",
      filteredTotal: "2",
      fields: [
        {
          fieldName: "type",
          values: [
            { value: "PEDIDO", label: "Pedidos", count: "1" },
            { value: "PERSON", count: "1" },
          ],
        },
      ],
      presets: [
        { id: "a", count: "2" },
        { id: "b", count: "1" },
      ],
    });
  });

  it("answer only who may see the list, and only for lists that exist", async () => {
    const stranger = new Context(store, { user: user("x", ""), orgId: "loja" });
    await expect(facets(stranger, {})).rejects.toThrow("permissão");
    // Saved filters: everybody lists others.
    for (const module of ["filter", "nada"])
      await expect(facets(admin, { module })).rejects.toThrow("não está disponível");
    await expect(facets(admin, { facetFields: ["senha"] })).rejects.toThrow('não tem o campo "senha"');
  });
});

// The data of every module's catalog: a wrong name in it would break that module's list.
describe.each([...catalogs.values()])("catalog $module", ({ record, fields, presets = [], meaning }) => {
  it("names fields that its records have", () => {
    for (const { fieldName } of fields)
      applyConditions(record, [], understood({ conditions: [{ fieldName, operator: "NOT_NULL" }] }, meaning));
  });

  it("has presets that the filter bar can hold", () => {
    const allowed: Record<string, string[]> = {
      INT: ["GTE", "LTE"],
      FLOAT: ["GTE", "LTE"],
      DATE: ["GTE", "LTE", "BETWEEN"],
      DATE_TIME: ["GTE", "LTE", "BETWEEN"],
    };
    for (const { conditions } of presets) {
      applyConditions(
        record,
        [],
        understood(
          {
            conditions: conditions.map(({ fieldName, fieldType, operator, value }) => ({
              fieldName,
              fieldType,
              operator,
              value,
            })),
          },
          meaning,
        ),
      );
      for (const { fieldName, fieldType = "STRING", operator = "EQUALS" } of conditions) {
        expect(fields.map((field) => field.fieldName)).toContain(fieldName);
        expect(allowed[fieldType] ?? ["IN", "EQUALS"]).toContain(operator);
      }
    }
  });
});
