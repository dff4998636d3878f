/*
 * Checks that a month's files go out once even if the gateway stops while packing them, and which
 * months a span of dates covers in full. Each call of start plays one run of the gateway: new
 * modules over the same folder, so what was held in memory is gone and what was stored remains.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it, vi } from "vitest";
import { Context } from "../../core/context.ts";
import { Store } from "../../core/store.ts";
import { wholeMonths } from "./shared/deliveries.ts";

const folder = mkdtempSync(join(tmpdir(), "orbiva-deliveries-"));
afterAll(() => rmSync(folder, { recursive: true }));

const start = async () => {
  // Without this the second start would get the modules of the first, along with what they
  // remember.
  vi.resetModules();
  const { once, noteCommit } = await import("../../core/once.ts");
  const { deliverXmls, xmlDeliveredAt } = await import("./shared/deliveries.ts");
  const store = new Store(folder, noteCommit);
  const ask = (pack: () => Promise<string>) =>
    once(new Context(store, { user: { id: "ana" }, orgId: "loja", requestId: "r" }), {
      content: ["EnviaXmlsPeriodo", {}],
      // Each delivery is stored under its content, so a second one with "b" would raise the count
      // to 2.
      run: () =>
        deliverXmls(
          store,
          "loja",
          ["2026-11"],
          pack,
          (content) => (store.put("Sent", "loja", { id: content, data: {} }), { content }),
        ),
      mayWait: true,
      finish: (answer) => answer,
    });
  return {
    store,
    ask,
    sent: () => store.list("Sent", "loja").length,
    at: () => xmlDeliveredAt(store, "loja", "2026-11"),
  };
};

it("a month that was being packed when the gateway stopped goes out when it is asked for again, once", async () => {
  const first = await start();
  // The promise never settles, so the packing is still going on when the store is closed.
  void first.ask(() => new Promise(() => {}));
  await new Promise((resolve) => setTimeout(resolve, 5));
  first.store.close();
  const { store, ask, sent, at } = await start();
  for (const content of ["a", "b"]) expect(await ask(async () => content)).toEqual({ content: "a" });
  expect([sent(), Boolean(at())]).toEqual([1, true]);
  store.close();
});

it.each([
  ["2027-01-01", "2027-03-31", ["2027-01", "2027-02", "2027-03"]],
  ["2027-01-02", "2027-03-30", ["2027-02"]],
  ["2027-02-01", "2027-02-27", []],
])("who takes the files from %s to %s has these months", (first, last, months) =>
  expect(wholeMonths(first, last)).toEqual(months),
);
