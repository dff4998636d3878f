import { expect, it } from "vitest";
import { readTypedEntry } from "./typedEntry";

it.each([
  ["5*", { quantidade: 5 }],
  ["2,5*", { quantidade: 2.5 }],
  ["18,90$", { valorUnitario: 18.9 }],
  ["50=", { total: 50 }],
  ["0*", undefined],
  ["1.000,00*", undefined],
  ["1.000*", undefined],
  ["1,250*", { quantidade: 1.25 }],
  ["café*", undefined],
  ["*", undefined],
])("reads %s", (text, entry) => expect(readTypedEntry(text, true)).toEqual(entry));

it("leaves prices alone where they may not change", () => expect(readTypedEntry("10$", false)).toBeUndefined());
