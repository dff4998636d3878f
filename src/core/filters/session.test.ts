// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import { restoreFilters, writeSession } from "./session";

const catalog = [{ fieldName: "nome" }];
const name = { field: "nome", text: "Ana" };
/**
 * The catalog has no field `saiu`, so entries like this one are dropped on restoring.
 */
const gone = { field: "saiu", text: "x" };

afterEach(() => sessionStorage.clear());

// An empty result has two meanings. If entries were stored and none is left, without a main text,
// nothing is restored and the caller can use its own start. A list stored empty was cleared by the
// user and comes back empty.
it.each([
  ["no item", null, undefined],
  [
    "a field that left",
    { filters: [gone, name], main: "", presetId: "p" },
    { filters: [name], main: "", presetId: "p" },
  ],
  ["only fields that left", { filters: [gone] }, undefined],
  ["a main text", { filters: [gone], main: "abc" }, { filters: [], main: "abc", presetId: null }],
  ["a filter that was emptied", { filters: [], main: "" }, { filters: [], main: "", presetId: null }],
])("%s", (_, stored, expected) => {
  if (stored) sessionStorage.setItem("k", JSON.stringify(stored));
  expect(restoreFilters("k", catalog)).toEqual(expected);
});

it("reads what it wrote, and ignores what is no state", () => {
  const state = { filters: [name], main: "a", presetId: "p" };
  writeSession("k", state);
  expect(restoreFilters("k", catalog)).toEqual(state);

  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  // "{" makes the parser throw, which is logged and caught; "null" parses well but holds no state,
  // so it ends in undefined without a log.
  for (const text of ["{", "null"]) {
    sessionStorage.setItem("k", text);
    expect(restoreFilters("k", catalog)).toBeUndefined();
  }
  expect(log).toHaveBeenCalledWith("Erro ao carregar filtros da sessão:", expect.anything());
});
