import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { CampaignSchema } from "#schema/marketing/campaign/campaign_pb.js";
import { Context } from "./context.ts";
import { followRecords } from "./records.ts";
import { Store } from "./store.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-records-"));
const store = new Store(folder);
const campaigns = new Context(store, { orgId: "loja" }).records(CampaignSchema);

afterAll(() => {
  store.close();
  rmSync(folder, { recursive: true });
});

describe("what rules ask for", () => {
  beforeAll(() => {
    for (const [name, number] of [
      ["Natal", 1],
      ["Páscoa", 2],
      ["Verão", 4],
    ] as const)
      campaigns.create({ name, number });
  });

  it("is answered without reading the list", () => {
    expect(campaigns.first({ match: { name: "pascoa" } })).toMatchObject({ number: 2 });
    expect(campaigns.first({ match: { name: "Outono" } })).toBeUndefined();
    expect(campaigns.exists({ match: { number: 4 } })).toBe(true);
    expect(campaigns.count({ match: { number: [1, 4, 5] } })).toBe(2);
    expect(campaigns.sum("number", { match: { name: ["Natal", "Verão"] } })).toBe(5);
    expect([...campaigns.iterate()]).toHaveLength(3);
  });
});

it("are deleted for good, and what hangs on them sees them go", () => {
  const seen: string[] = [];
  followRecords((at, { typeName }, { org, id, action }) => {
    const data = at.get(typeName, org, id)?.data;
    if (org === "outra" && action !== "CREATE") seen.push(`${action} ${data?.name as string}`);
  });
  const others = new Context(store, { orgId: "outra" }).records(CampaignSchema);
  const { id = "" } = others.create({ name: "Fim" });
  others.delete(id, true);
  expect(seen).toEqual(["DELETE Fim", "REMOVE undefined"]);
  expect(() => others.restore(id)).toThrow("não encontrado");
});

describe("numbers", () => {
  const make = (fail = false) =>
    store.transaction(() => {
      const number = campaigns.nextNumber("number");
      campaigns.create({ name: `Campanha ${number}`, number });
      if (fail) throw new Error("no paper");
      return number;
    });

  it("follow the highest, and come back when the transaction fails", () => {
    expect(make()).toBe(5);
    expect(() => make(true)).toThrow("no paper");
    expect(make()).toBe(6);
    campaigns.create({ name: "À mão", number: 20 });
    expect(make()).toBe(21);
    // A mistyped one leaves no room for others.
    campaigns.create({ name: "Do arquivo", number: 2_147_483_647 });
    expect(make()).toBe(22);
  });

  it("are given once, whether or not the record stays", () => {
    const [one, two] = store.transaction(() => [campaigns.nextNumber("number"), campaigns.nextNumber("number")]);
    expect([one, two]).toEqual([23, 24]);
    expect(make()).toBe(25);
    expect(() => campaigns.nextNumber("number")).toThrow("within a transaction");
  });
});
