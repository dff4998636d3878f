import { expect, it } from "vitest";
import { guideLine, makeGuideBarcode } from "./guide.ts";

it("writes the line of a guide with the check digits that its third digit asks for", () => {
  expect(guideLine("84670000001435900240200240500024384221010811")).toBe(
    "84670000001-7 43590024020-9 02405000243-5 84221010811-9",
  );
  const barcode = makeGuideBarcode("0024", 5000, "1".repeat(25));
  expect(barcode).toMatch(/^858\d00000005000/);
  expect(guideLine(barcode)).toMatch(/^\d{11}-\d( \d{11}-\d){3}$/);
  expect(guideLine("123")).toBe("");
});
