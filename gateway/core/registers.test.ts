import { afterAll, beforeAll, expect, it } from "vitest";
import { rmSync } from "node:fs";
import { startGateway, type Gateway } from "../gateway.ts";
import { copyOfSamples, password, user } from "../testData.ts";
import { catalogs } from "./catalogs.ts";
import type { JsonObject } from "./protoJson.ts";
import { actionOf, recordField, registers, routeOf } from "./schema.ts";

let dataFolder = "";
let gateway: Gateway;
let token = "";

async function call(path: string, body: object): Promise<JsonObject> {
  const answer = await fetch(`${gateway.address}/api${path}`, {
    method: "POST",
    headers: { Token: token, "Grpc-Metadata-tenant": "serra-azul" },
    body: JSON.stringify(body),
  });
  return (await answer.json()) as JsonObject;
}

beforeAll(async () => {
  dataFolder = await copyOfSamples();
  gateway = await startGateway({ port: 0, dataFolder });
  token = (await call("/users/login", { username: user, password })).token as string;
});

afterAll(async () => {
  await gateway.close();
  rmSync(dataFolder, { recursive: true });
});

it("answers every list page by page", async () => {
  const wrong: string[] = [];
  let tried = 0;
  for (const [service, { record }] of registers) {
    const method = service.methods.find((one) => actionOf(one, record) === "list")!;
    const { verb, path, portal, partner } = routeOf(method);
    const hasPages =
      method.input.fields.some((field) => field.name === "page_size") &&
      method.output.fields.some((field) => field.name === "next_page_token");
    if (verb !== "POST" || portal || partner || !hasPages) continue;
    const name = recordField(method.output, record)!.jsonName;
    const idsOf = (answer: JsonObject) => ((answer[name] ?? []) as JsonObject[]).map(({ id }) => id);
    const all = idsOf(await call(path, {}));
    if (all.length < 2) continue;
    tried++;
    const first = await call(path, { pageSize: 1 });
    const second = await call(path, { pageSize: 1, pageToken: first.nextPageToken });
    const last = await call(path, { pageSize: 1, pageToken: String(all.length - 1) });
    const pages = [first, second, last].flatMap(idsOf);
    if (pages.join() !== [all[0], all[1], all.at(-1)].join() || !first.nextPageToken || last.nextPageToken)
      wrong.push(`${path}: ${pages.length} of ${all.length}`);
  }
  expect(wrong).toEqual([]);
  expect(tried).toBeGreaterThan(30);
});

it("counts what every list holds", async () => {
  const wrong: string[] = [];
  for (const { module, record, fields } of catalogs.values()) {
    const [own, another] = [...registers.keys()].filter((service) => registers.get(service)!.record === record);
    // Some modules list a part of a register: quotes, sales.
    if (!own || another || [...catalogs.values()].filter((catalog) => catalog.record === record).length > 1) continue;
    const method = own.methods.find((one) => actionOf(one, record) === "list")!;
    const { verb, path, makerOnly, portal, partner } = routeOf(method);
    if (verb !== "POST" || makerOnly || portal || partner) continue;
    const facetFields = fields.flatMap(({ fieldName = "", fieldType }) => (fieldType === "SELECT" ? [fieldName] : []));
    const { total, message } = await call("/filters/facets", { module, facetFields });
    const list = (await call(path, {}))[recordField(method.output, record)!.jsonName] as JsonObject[] | undefined;
    if (Number(total) !== (list ?? []).length) wrong.push(`${module}: ${String(message ?? total)}, ${list?.length}`);
  }
  expect(wrong).toEqual([]);
});
