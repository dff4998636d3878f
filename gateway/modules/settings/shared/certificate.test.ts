/*
 * Tests the reading of A1 certificates with files made on the spot: issue creates a certificate
 * and pack puts it into a file locked with a password. The current time is passed in as an
 * argument, so the results do not depend on the clock.
 */
import "../../../core/zone.ts";
import { generateKeyPairSync } from "node:crypto";
import forge from "node-forge";
import { expect, it } from "vitest";
import { readCertificate } from "./certificate.ts";
import { issue, pack } from "./certificateSamples.ts";

/**
 * The authority gets a public key from another pair, so the private key in the file does not match
 * its certificate and only `own` can be chosen.
 */
const stranger = generateKeyPairSync("rsa", { modulusLength: 1024 }).publicKey.export({ type: "spki", format: "pem" });
const authority = issue({ name: "AC Exemplo", publicKey: forge.pki.publicKeyFromPem(stranger.toString()) });
/**
 * Noon in UTC is morning in São Paulo, so messages show the same day, 10/01.
 */
const own = issue({ from: new Date("2026-01-10T12:00:00Z"), until: new Date("2027-01-10T12:00:00Z") });
const today = new Date("2026-06-01T12:00:00Z");

it.each([
  ["the old encryption", "3des"],
  ["today's encryption", "aes256"],
] as const)("reads owner and validity, whatever stands first in the file (%s)", (_, algorithm) => {
  expect(readCertificate(pack([authority, own], { algorithm }), "senha-a1", today)).toEqual({
    owner: "EMPORIO SERRA AZUL LTDA",
    ownerDocument: "12345678000195",
    validUntil: new Date("2027-01-10T12:00:00Z"),
  });
});

it("takes a password with accents", () => {
  // The password is stored as UTF-8, where "ã" takes two bytes, so the first try with the typed
  // text fails. There is no integrity check in the file because its failure would count as a wrong
  // password at once, without the second try.
  const file = pack([own], { algorithm: "aes256", useMac: false, password: forge.util.encodeUtf8("São João") });
  expect(readCertificate(file, "São João", today).ownerDocument).toBe("12345678000195");
});

// Dates are checked last, after the file has been opened and its key found. The cut file ends
// before the length that its header announces, so it fails before the password matters.
it.each([
  ["a wrong password", pack([own]), "errada", today, "senha do certificado está incorreta"],
  ["an expired one", pack([own]), "senha-a1", new Date("2027-02-01"), "venceu em 10/01/2027"],
  ["one that is not valid yet", pack([own]), "senha-a1", new Date("2026-01-01"), "só vale a partir de 10/01/2026"],
  ["one without its key", pack([own], { withKey: false }), "senha-a1", today, "chave privada"],
  ["another file", Buffer.from("%PDF-1.7 nota fiscal"), "senha-a1", today, "não é um certificado A1"],
  ["an empty file", Buffer.alloc(0), "senha-a1", today, "não é um certificado A1"],
  ["a cut file", pack([own]).subarray(0, 900), "senha-a1", today, "não é um certificado A1"],
] as const)("refuses %s", (_, file, password, now, reason) => {
  expect(() => readCertificate(file, password, now)).toThrow(reason);
});
