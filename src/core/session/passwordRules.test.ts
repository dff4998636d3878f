/*
 * Checks which rules sample passwords meet, and that passwordFault() returns nothing exactly when
 * all four are met.
 */
import { expect, it } from "vitest";
import { passwordFault, passwordRules } from "./passwordRules";

it.each([
  ["segura1", ["minúscula", "número"]],
  ["abcdefg1", ["8", "minúscula", "número"]],
  ["ÉÇABCDE9", ["8", "maiúscula", "número"]],
  ["Ab3\nefgh", ["8", "minúscula", "maiúscula", "número"]],
])("%j holds %j", (password, met) => {
  const found = passwordRules(password)
    .filter(({ isMet }) => isMet)
    .map(({ text }) => text);
  // Turns each rule's text back into the expected word it contains; a rule met unexpectedly gives
  // undefined and fails the comparison.
  expect(found.map((text) => met.find((word) => text.includes(word)))).toEqual(met);
  expect(passwordFault(password) === undefined).toBe(met.length === 4);
});
