/*
 * Writes filters into a query, reads them back and expects the same entries, so the writing and
 * reading halves must change together. It also covers what is left alone or refused in a query.
 */
import { expect, it } from "vitest";
import type { FilterEntry } from "@/core/filters/entries";
import { readListAddress, withListAddress } from "./listAddress";

it.each<FilterEntry>([
  { field: "createdAt", datePreset: "last7days" },
  { field: "createdAt", from: "2024-05-01", to: "2024-05-31" },
  { field: "createdAt", from: undefined, to: "2024-05-31T10:00:00-03:00" },
  { field: "valor", min: 0, max: undefined },
  { field: "valor", min: -1.5, max: 20 },
  { field: "nome", text: "a..b, @c: 50%" },
  { field: "pessoa.id", values: [{ value: "7", label: "Ana, a 1ª: 50%" }, { value: "a..b~" }] },
])("keeps the filter %o", (entry) => {
  // The trip through JSON leaves plain data, as a real address would. `toEqual` takes a bound that
  // is `undefined` as equal to one that is absent.
  const query = withListAddress({}, { main: "", filters: [entry] });
  expect(readListAddress(JSON.parse(JSON.stringify(query)))?.filters).toEqual([entry]);
});

it("replaces the list in a query and nothing else", () => {
  const before = { aba: "2", busca: "x", "f.tipo": "A", ordem: "nome" };
  const sort = { field: "criado", direction: "DESC" } as const;
  const query = withListAddress(before, { main: "ana", filters: [], sort });
  expect(query).toEqual({ aba: "2", busca: "ana", ordem: "-criado" });
  expect(readListAddress(query)).toEqual({ main: "ana", filters: [], sort });
  expect(readListAddress({ aba: "2" })).toBeUndefined();
  // `%E0%` is a broken escape, so decoding throws and the whole list address counts as absent.
  expect(readListAddress({ "f.tipo": "%E0%" })).toBeUndefined();
});
