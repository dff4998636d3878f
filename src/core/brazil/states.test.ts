import { expect, it } from "vitest";
import { stateCode } from "./states";

it.each([
  ["pr", "PR"],
  ["Paraná", "PR"],
  ["para", "PA"],
  ["mato grosso do sul", "MS"],
  ["Mato Grosso", "MT"],
  ["Minas", "MG"],
  ["Rio Grande", ""],
  ["MI", ""],
  ["", ""],
])("takes %j for %j", (text, code) => expect(stateCode(text)).toBe(code));
