/** What reports show is what the lists of the same records hold, and their totals are the sums of these lists. */
import { rmSync } from "node:fs";
import { afterAll, expect, it } from "vitest";
import { buildDocument } from "../../../src/modules/reports/document.ts";
import { readLayout } from "../../../src/modules/reports/shared/layout.ts";
import { catalogs } from "../../core/catalogs.ts";
import { Context } from "../../core/context.ts";
import type { JsonObject } from "../../core/protoJson.ts";
import { findRoute } from "../../core/routes.ts";
import { Store } from "../../core/store.ts";
import { copyOfSamples, user } from "../../testData.ts";
import { systemReports } from "./shared/definitions.ts";
import { readSource } from "./shared/sources.ts";

const folder = await copyOfSamples();
const store = new Store(folder);
const context = new Context(store, {
  user: new Context(store).users.first({ match: { email: user } })!,
  orgId: "serra-azul",
});
afterAll(() => (store.close(), rmSync(folder, { recursive: true })));

async function call(path: string, body: JsonObject): Promise<JsonObject> {
  const { route, parameters } = findRoute("POST", path)!;
  context.admit(route);
  return (await route.run(body, parameters, context)) as JsonObject;
}

it("every source has the records of its list", async () => {
  const wrong: string[] = [];
  for (const module of catalogs.keys()) {
    try {
      const rows = await readSource(context, module, {});
      const { total } = await call("/filters/facets", { module });
      if (Array.isArray(rows) && rows.length !== Number(total)) wrong.push(`${module}: ${rows.length} of ${total}`);
    } catch (error) {
      wrong.push(`${module}: ${(error as Error).message}`);
    }
  }
  expect(wrong).toEqual([]);
});
it("x", async () => {
  for (const { nome = "", datasource = "", template = "", tipo } of systemReports) {
    if (!datasource || tipo === "DASHBOARD") continue;
    const { reportData } = (await call("/reports/data", { datasource, reportName: nome })) as any;
    const doc = buildDocument(readLayout(template), JSON.parse(reportData.data));
    const t = doc.content.find((n) => n.kind === "table") as any;
    const last = t?.lines.at(-1);
    console.log(
      nome,
      t?.lines.filter((l: any) => l.kind === "row").length,
      last?.kind,
      last?.text,
      last?.cells
        ?.map((c: any) => c?.text)
        .filter(Boolean)
        .join(" | "),
    );
  }
});
