/*
 * Checks which messages a value gets from its validation entries, using the exported functions
 * alone. The table sends one entry and one value at a time through building and checking, and
 * compares the whole list, so a surplus message fails as well as a lacking one. The cases after it
 * cover repeated checks, finished rules and the short check, which also writes into its entry.
 */
import { describe, expect, it, vi } from "vitest";
import { buildValidationRules, checkRules, firstMessages, type RuleEntry } from "./validation";

/**
 * The default caption puts "Nome" into the expected texts; `fieldName` takes precedence over it.
 */
const messages = (entry: RuleEntry, value: unknown, caption = "Nome") =>
  checkRules(buildValidationRules([entry], caption), value);

describe("messages", () => {
  it.each<[RuleEntry, unknown, string[]]>([
    [{ required: true }, "", ["O campo Nome é obrigatório"]],
    [{ required: true }, "  ", ["O campo Nome é obrigatório"]],
    [{ required: true }, [], ["O campo Nome é obrigatório"]],
    [{ required: true }, 0, []],
    [{ required: true }, false, []],
    [{ required: true, fieldName: "Apelido" }, null, ["O campo Apelido é obrigatório"]],
    [{ required: true, min: 2, max: 60 }, "", ["O campo Nome é obrigatório"]],
    [{ min: 2, max: 60 }, "a", ["O campo Nome deve ter entre 2 e 60 caracteres"]],
    [{ min: 2, max: 60 }, "", []],
    [{ min: 2 }, "a", ["O campo Nome deve ter pelo menos 2 caracteres"]],
    [{ max: "2" }, ["a", "b", "c"], ["O campo Nome deve ter no máximo 2 caracteres"]],
    [{ numeric: true, min: 1 }, "abc", ["O campo Nome deve ser maior ou igual a 1"]],
    [{ numeric: true, min: 1 }, "5", []],
    [{ type: "number", min: 0, max: 10 }, 11, ["O campo Nome deve estar entre 0 e 10"]],
    [{ type: "number", min: 0.01, max: 8.2 }, 9, ["O campo Nome deve estar entre 0,01 e 8,2"]],
    [{ type: "number", max: 10 }, 11, ["O campo Nome deve ser menor ou igual a 10"]],
    [{ numeric: true }, "x", ["O campo Nome deve ser numérico"]],
    [{ email: true }, "abc", ["Email inválido"]],
    [{ email: true, message: "X" }, "abc", ["X"]],
    [{ email: true }, "ana@loja.com.br", []],
    [{ regex: /^\d+$/ }, "1a", ["O campo Nome está em formato inválido"]],
    [{ onValidate: () => "Já existe" }, "a", ["Já existe"]],
    [{ onValidate: () => "" }, "a", []],
    [{ onValidate: () => false }, "a", ["O campo Nome é inválido"]],
    [{ onValidate: () => undefined }, "a", []],
    [{ email: true, min: 5 }, "abc", ["Email inválido", "O campo Nome deve ter pelo menos 5 caracteres"]],
  ])("%o on %o", (entry, value, expected) => {
    expect(messages(entry, value)).toEqual(expected);
  });

  it("names no field without a caption", () => {
    expect(messages({ required: true }, "", "")).toEqual(["Esse campo é obrigatório"]);
  });

  // With the flag "g", a pattern resumes where its last match ended: after "12" the second check
  // would start at index 2, find no digit and report an error.
  it("answers the same at every check of a pattern that remembers its place", () => {
    const rules = buildValidationRules([{ regex: /\d+/g }]);
    expect([checkRules(rules, "12"), checkRules(rules, "12")]).toEqual([[], []]);
  });
});

// A type other than "number" passes the entry through without generated texts; only `trigger` is
// dropped.
it("takes finished rules as they are, and entries of an object", () => {
  const rule = { type: "required", message: "Falta" };
  expect(buildValidationRules({ a: { ...rule, trigger: "blur" } })).toEqual([rule]);
});

// "abc" breaks both the email rule and the minimum of 5, but only the first message stays. The
// empty value sets `requiredValid` on the entry itself.
it("gives one message an entry in the short check", () => {
  const entry: RuleEntry = { required: true, email: true, min: 5 };
  const onValidate = vi.fn(() => "");
  expect(firstMessages([entry, { onValidate }], "abc")).toEqual(["Email inválido"]);
  expect(firstMessages([entry], "")).toEqual(["Esse campo é obrigatório"]);
  expect(entry.requiredValid).toBe(false);
});
