/*
 * Follows values of custom fields from typed text through `readValue` to the stored text, and from
 * there through `showValue` to the text on screen. Undefined means that the input was refused,
 * while an empty string is a value.
 */
import { describe, expect, it } from "vitest";
import type { CustomFieldJson } from "#schema/customfields/customfields_pb.js";
import { keyFromLabel, readValue, showValue, withDefaults } from "./ownFields";

const options = ["Indicação", "Feira livre"];

describe("values of own fields travel as text", () => {
  it.each<[CustomFieldJson["type"], string, string, string]>([
    ["STRING", " a ", "a", "a"],
    ["INT", "1.234", "1234", "1.234"],
    ["FLOAT", "1.234,5", "1234.5", "1.234,5"],
    ["DATE", "31/05/2024", "2024-05-31", "31/05/2024"],
    ["BOOLEAN", "não", "false", "Não"],
    ["SELECT", "indicacao", "Indicação", "Indicação"],
    ["MULTI_SELECT", "feira livre; Indicação", "Feira livre;Indicação", "Feira livre, Indicação"],
  ])("%s: %o is kept as %o and shown as %o", (type, typed, kept, shown) => {
    expect(readValue({ type, options }, typed)).toBe(kept);
    expect(showValue({ type, options }, kept)).toBe(shown);
  });

  // INT parses "1,5" as 1.5 and then refuses it as no integer. One unknown choice refuses a whole
  // MULTI_SELECT, so no part of it is kept.
  it.each<[CustomFieldJson["type"], string]>([
    ["INT", "1,5"],
    ["FLOAT", "mil"],
    ["DATE", "31/02/2024"],
    ["BOOLEAN", "talvez"],
    ["SELECT", "Rádio"],
    ["MULTI_SELECT", "Feira livre; Rádio"],
  ])("%s refuses %o", (type, typed) => expect(readValue({ type, options }, typed)).toBeUndefined());
});

// Separators are tried from strict to loose: "1,5 m, 5 m" must split at ", " before a bare comma,
// which would find the options "1", "5 m" and "5 m" instead.
it.each([
  ["SELECT", ["A+", "A-", "O-"], "A-", "A-"],
  ["SELECT", ["A+", "A-", "O-"], "o -", "O-"],
  ["SELECT", ["A+", "O+"], "A-", undefined],
  ["MULTI_SELECT", ["1,5 m", "5 m", "1"], "1,5 m, 5 m", "1,5 m;5 m"],
  ["MULTI_SELECT", ["A", "B", "AB"], "A,B", "A;B"],
  ["MULTI_SELECT", ["Sim, com ressalva", "Não"], "Sim, com ressalva", "Sim, com ressalva"],
] as const)("a sign, a comma or a decimal makes another option: %s of %j, %s", (type, own, typed, kept) =>
  expect(readValue({ type, options: [...own] }, typed)).toBe(kept),
);

// Defaults depend on whether the key is present, not on its value, so the empty b stays.
it("a new record gets defaults where it has no value; an empty text is one", () => {
  const fields = [{ key: "a", defaultValue: "1" }, { key: "b", defaultValue: "2" }, { key: "c" }];
  expect(withDefaults(fields, { b: "" })).toEqual({ a: "1", b: "" });
});

it("makes keys of labels", () => expect(keyFromLabel(" Como nos conheceu? ")).toBe("como_nos_conheceu"));
