/*
 * Checks which filter the list service sends and how the type of its record follows the list. A
 * subclass replaces the request method, notes what is sent and answers with whatever the test has
 * put into the shared variable.
 */
import { beforeEach, expect, it, vi } from "vitest";
import { CrudService } from "./CrudService";

let answer: object;
const sent: { path: string; body: unknown }[] = [];

class TestedService extends CrudService {
  override request = vi.fn(async (path: string, _method: string, body: unknown) => {
    sent.push({ path, body });
    return { data: answer } as never;
  });
}

beforeEach(() => {
  sent.length = 0;
  // An answer without a list has to come out as an empty array, which the first listing below
  // relies on.
  answer = {};
});

it("lists one type, another when asked, or all", async () => {
  const service = new TestedService("cargo");
  const orderBy = [{ fieldName: "name", direction: "DESC" }];
  expect(await service.crudList({ main: "ge", limit: 50, page: 2, orderBy })).toEqual([]);
  // A limit of 0 means no limit, so neither limit nor page appears in the filter.
  await service.crudList({ type: "setor", limit: 0 });
  // Without an argument the type is cleared, and the next listing has no condition.
  service.setDefaultType();
  await service.crudList({ ids: ["1"] });
  const ofType = (value: string) => [{ fieldName: "type", operator: "EQUALS", value }];
  expect(sent.map(({ body }) => body)).toEqual([
    { filter: { main: "ge", conditions: ofType("cargo"), limit: 50, page: 2, orderBy } },
    { filter: { main: "", conditions: ofType("setor") } },
    { filter: { main: "", conditions: [] }, ids: ["1"] },
  ]);
});

it("gives a new entry the list's type and leaves a saved one in its own", async () => {
  const service = new TestedService();
  service.setDefaultType("cargo");
  expect(service.record.type).toBe("cargo");
  answer = { crud: { id: "7", name: "Gerente", type: "cargo" } };
  expect(await service.crudCreate!()).toEqual({ record: { id: "7", name: "Gerente", type: "cargo" } });
  // The created record has an id by now, so only the default type changes and the record stays
  // "cargo".
  service.setDefaultType("setor");
  expect(service.record.type).toBe("cargo");
});
