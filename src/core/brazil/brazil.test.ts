import { getBoletoInfo } from "@brazilian-utils/brazilian-utils/get-boleto-info";
import { getPixPayloadInfo } from "@brazilian-utils/brazilian-utils/get-pix-payload-info";
import { isValidNfeKey } from "@brazilian-utils/brazilian-utils/is-valid-nfe-key";
import { expect, it } from "vitest";
import { isValidAccessKey, makeAccessKey } from "./accessKey.ts";
import { barcodeOfLine, makeBoleto } from "./boleto.ts";
import { cfops } from "./data/cfop.ts";
import { municipalities } from "./data/cities.ts";
import { isBusinessDay, nationalHoliday } from "./holidays.ts";
import { pixCode } from "./pix.ts";
import { isValidStateRegistration, registrationFault, registrationWarning } from "./stateRegistration.ts";

it("makes access keys that others accept, and takes letters of a CNPJ", () => {
  const parts = { ufCode: "31", issuedAt: "2026-07-31", model: "55", series: 1, number: 1234, code: "48210937" };
  const key = makeAccessKey({ ...parts, issuer: "12.345.678/0001-95" });
  expect(key).toMatch(/^3126071234567800019555001000001234148210937\d$/);
  expect([isValidNfeKey(key), isValidAccessKey(key), isValidAccessKey(key.replace("12345678", "12345679"))]).toEqual([
    true,
    true,
    false,
  ]);
  expect(isValidAccessKey(makeAccessKey({ ...parts, issuer: "12.ABC.345/01DE-35" }))).toBe(true);
});

it.each(["2025-02-21", "2025-02-22", "2027-01-05"])("makes a boleto that others read, due on %s", (dueDate) => {
  const { line, barcode } = makeBoleto("001", dueDate, 102_656, "0000001149718606852452211");
  expect(barcode).toHaveLength(44);
  expect(barcodeOfLine(line)).toBe(barcode);
  const read = getBoletoInfo(line, { referenceDate: new Date(`${dueDate}T12:00:00`) })!;
  expect([read.amount, read.bankCode, read.expirationDate!.toLocaleDateString("sv")]).toEqual([
    102_656,
    "001",
    dueDate,
  ]);
});

it("makes a Pix code that others read", () => {
  const code = pixCode({
    key: "12345678000195",
    merchant: "Empório São João",
    city: "Belo Horizonte",
    amount: 1990,
    txid: "PED123",
  });
  expect(getPixPayloadInfo(code)).toMatchObject({
    key: "12345678000195",
    amount: 19.9,
    txid: "PED123",
    merchantName: "Emporio Sao Joao",
  });
});

it("knows the days on which nobody pays", () => {
  const days = [
    "2026-02-13",
    "2026-02-16",
    "2026-02-17",
    "2026-02-18",
    "2026-06-04",
    "2026-11-20",
    "2026-11-21",
    "2026-12-30",
    "2026-12-31",
    "2028-12-29",
  ];
  expect(days.filter(isBusinessDay)).toEqual(["2026-02-13", "2026-02-18", "2026-12-30"]);
  expect([nationalHoliday("2026-04-03"), nationalHoliday("2026-02-17")]).toEqual(["Sexta-feira Santa", undefined]);
});

it.each([
  ["MG", "062.307.904/0081", true],
  ["mg", "0623079040082", false],
  ["SP", "110.042.490.114", true],
  ["SP", "isento", true],
  ["SP", "P-01100424.3/002", true],
  ["SP", "011004243002", true],
  ["SP", "011004244002", false],
  ["XX", "0623079040081", false],
])("%s: state registration %s", (uf, registration, valid) =>
  expect(isValidStateRegistration(uf, registration)).toBe(valid),
);

/** Numbers that the states themselves give as examples, or that companies of theirs have. */
const registrations = {
  ...{
    AC: "01.004.823/001-12",
    AL: "240000048",
    AM: "99.999.999-0",
    AP: "030123459",
    BA: "123456-63",
    CE: "06000001-5",
  },
  ...{ DF: "07300001001-09", ES: "082560676", GO: "10.987.654-7", MA: "120000385", MG: "062.307.904/0081" },
  ...{ MS: "283115947", MT: "0013000001-9", PA: "15-999999-5", PB: "06000001-5", PE: "0321418-40", PI: "012345679" },
  ...{ PR: "123.45678-50", RJ: "99.999.99-3", RN: "20.0.040.040-0", RO: "0000000062521-3", RR: "24006628-1" },
  ...{ RS: "224/3658792", SC: "251.040.852", SE: "27123456-3", SP: "110.042.490.114", TO: "29010227836" },
};

it.each(Object.entries(registrations))("%s: %s stops no note, and a slip is noticed", (uf, number) => {
  const withoutZeros = number.replace(/\D/g, "").replace(/^0+/, "");
  for (const written of [number, withoutZeros, "ISENTO", ""])
    expect([registrationWarning(uf, written), registrationFault("do cliente", uf, written)]).toEqual(["", false]);
  expect(registrationWarning(uf, "123")).toContain(uf);
});

it.each<[string, string, boolean]>([
  ["MG", "123456789", true],
  ["SP", "123", true],
  ["RJ", "110042490114", true],
  // The beginning is new, and the check digit right.
  ["PA", "240000048", false],
  ["GO", "109876546", true],
  // An earlier form, no published rule, no Brazilian state, and none yet.
  ["PE", "18.1.001.0000004-9", false],
  ["DF", "0830000100109", false],
  ["EX", "123", false],
  ["", "123", false],
])("%s: a note with %s is refused: %s", (uf, number, isRefused) =>
  expect(Boolean(registrationFault("do cliente", uf, number))).toBe(isRefused),
);

it("has the tables whole", () => {
  expect(municipalities()).toHaveLength(5571);
  expect(municipalities("MG").find(({ name }) => name === "Betim")?.code).toBe("3106705");
  expect(cfops().length).toBeGreaterThan(500);
});
