import { expect, it } from "vitest";
import { registerOrigin } from "./thisTill";

it.each([
  ["192.168.0.10", "http://192.168.0.10"],
  ["192.168.0.10:4000/pdv", "http://192.168.0.10:4000"],
  ["caixa-1", "http://caixa-1"],
  ["https://caixa.local", "https://caixa.local"],
  ["exemplo.com.br", undefined],
  ["192.168.0.10.exemplo.com", undefined],
  ["http://192.168.0.10@exemplo.com", undefined],
  ["javascript:alert(1)", undefined],
  ["172.40.0.1", undefined],
  ["", undefined],
])("finds a register of the shop's own network in %j", (typed, origin) => expect(registerOrigin(typed)).toBe(origin));
