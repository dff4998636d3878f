/*
 * Checks that the cache shares a running request, lets an entry expire, gives way to another key
 * and obeys a forced reading. The clock is faked, and the entry lives in the module, so it is
 * emptied before each test.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { limpaCacheCatalogo, obtemCatalogo } from "./catalogCache";

beforeEach(() => {
  vi.useFakeTimers();
  limpaCacheCatalogo();
});
afterEach(() => vi.useRealTimers());

it("asks once for one connection within five minutes, and never shows another one's choices", async () => {
  let calls = 0;
  const crm = { getCatalog: () => Promise.resolve({ call: ++calls }) };
  const both = await Promise.all([obtemCatalogo(crm, "loja a"), obtemCatalogo(crm, "loja a")]);
  expect(both).toEqual([{ call: 1 }, { call: 1 }]);
  vi.advanceTimersByTime(299_000);
  expect(await obtemCatalogo(crm, "loja a")).toEqual({ call: 1 });
  // 299 000 and 1000 ms make exactly 300 000, which no longer counts as fresh.
  vi.advanceTimersByTime(1000);
  expect(await obtemCatalogo(crm, "loja a")).toEqual({ call: 2 });
  expect(await obtemCatalogo(crm, "loja b")).toEqual({ call: 3 });
  // "loja b" has taken the only entry, so the first key has to be asked for again.
  expect(await obtemCatalogo(crm, "loja a")).toEqual({ call: 4 });
  expect(await obtemCatalogo(crm, "loja a", { forca: true })).toEqual({ call: 5 });
});

it("keeps neither a failure nor an empty answer", async () => {
  const crm = {
    getCatalog: vi
      .fn<() => Promise<string | null>>()
      .mockRejectedValueOnce(new Error("fora"))
      .mockResolvedValueOnce(null)
      .mockResolvedValue("cheio"),
  };
  await expect(obtemCatalogo(crm, "loja")).rejects.toThrow("fora");
  expect([
    await obtemCatalogo(crm, "loja"),
    await obtemCatalogo(crm, "loja"),
    await obtemCatalogo(crm, "loja"),
  ]).toEqual([null, "cheio", "cheio"]);
});
