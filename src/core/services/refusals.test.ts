/*
 * Reads the gateway's TypeScript sources, without tests, as one text and expects each entry of
 * refusalCodes to occur in it.
 */
import { readdirSync, readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { refusalCodes } from "./refusals";

it("every code that screens ask for is one that the gateway sends", () => {
  const rules = readdirSync("gateway", { recursive: true, encoding: "utf8" })
    .filter((name) => /(?<!\.test)\.ts$/.test(name))
    .map((name) => readFileSync(`gateway/${name}`, "utf8"))
    .join("\n");
  // Whole words only: TWOFA_REQUIRED_TOTP does not count as a find for TWOFA_REQUIRED.
  const unknown = refusalCodes.filter((code) => !new RegExp(`\\b${code}\\b`).test(rules));
  expect(unknown).toEqual([]);
});
