/*
 * Checks that the cap applies only above `max`, and that a `value` of 0 gives way to `modelValue`.
 */
import { expect, it } from "vitest";
import { badgeText } from "./badge";

it.each([
  [120, undefined, 99, "99+"],
  [99, undefined, 99, "99"],
  [0, undefined, undefined, ""],
  [0, 7, undefined, "7"],
  [undefined, 0, undefined, "0"],
  [undefined, undefined, 99, ""],
])("value %s, modelValue %s, max %s: %s", (value, modelValue, max, text) =>
  expect(badgeText(value, modelValue, max)).toBe(text),
);
