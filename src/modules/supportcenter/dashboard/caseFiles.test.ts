/*
 * Checks that cutting a file of cases loses none and keeps their order, and that the results of
 * the pieces add up.
 */
import { expect, it } from "vitest";
import { joined, PORTION, portionsOf } from "./caseFiles";

it("cuts a large file into files of their own, and leaves what is none to the server", () => {
  // Two full portions and one case more, so the last piece holds a single case.
  const cases = Array.from({ length: PORTION * 2 + 1 }, (_, id) => ({ case: { id } }));
  const parts = portionsOf(JSON.stringify({ version: "1", cases })).map(
    (part) => JSON.parse(part) as { version: string; cases: object[] },
  );
  expect(parts.map(({ version, cases: own }) => [version, own.length])).toEqual([
    ["1", PORTION],
    ["1", PORTION],
    ["1", 1],
  ]);
  expect(parts.flatMap((part) => part.cases)).toEqual(cases);
  // No JSON, no cases, cases that are no list, and null: each comes back as one unchanged piece.
  for (const text of ["nome;telefone", "{}", '{"cases":3}', "null"]) expect(portionsOf(text)).toEqual([text]);
  const part = { success: 2, failed: 1, skipped: 3, total: 6, errors: ["x"], result: "a" };
  expect([joined([part]), joined([part, part])]).toEqual([
    part,
    { success: 4, failed: 2, skipped: 6, total: 12, errors: ["x", "x"], result: "" },
  ]);
});
