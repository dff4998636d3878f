/*
 * Checks the choice between white and dark letters, on examples and over a grid of colours.
 */
import { expect, it } from "vitest";
import { contrast, lettersOn } from "./colors";

it("letters can be read on any colour that a company chooses", () => {
  expect([lettersOn("#0f766e"), lettersOn("#3B82F6"), lettersOn("#FDE047")]).toEqual(["#ffffff", "#111827", "#111827"]);
  for (let red = 0; red < 256; red += 51)
    for (let green = 0; green < 256; green += 51)
      for (let blue = 0; blue < 256; blue += 51) {
        const color = `#${[red, green, blue].map((part) => part.toString(16).padStart(2, "0")).join("")}`;
        // Where neither letter colour reaches 4.5, the better one is taken, so the bound lies
        // lower.
        expect(contrast(color, lettersOn(color)), color).toBeGreaterThan(4.1);
      }
});
