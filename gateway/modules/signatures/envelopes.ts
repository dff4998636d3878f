/** Envelopes: one document as it was sent, with who has signed it. Its files never change. */
import { createHash, randomInt } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { EnvelopeSchema, type SignerJson, type SignerViewJson } from "#schema/esign/esign_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import type { Context } from "../../core/context.ts";
import { notFound } from "../../core/errors.ts";
import { current, isOpen } from "./shared/signing.ts";

export { current, isOpen };

export const envelopes = (context: Context) => context.records(EnvelopeSchema);

export const digest = (content: Uint8Array | string): string => createHash("sha256").update(content).digest("hex");

/** Read aloud and typed by people: no letters that look alike. */
const LETTERS = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
export const makeCode = (): string =>
  Array.from(
    { length: 12 },
    (_, index) => (index && index % 4 === 0 ? "-" : "") + LETTERS[randomInt(LETTERS.length)],
  ).join("");

type FileKind = "pdf" | "signed.pdf" | `${string}.png`;
const pathOf = ({ store }: Context, id: string, kind: FileKind) => join(store.folder, "esign", `${id}.${kind}`);

export function keepFile(context: Context, id: string, kind: FileKind, content: Uint8Array): void {
  mkdirSync(join(context.store.folder, "esign"), { recursive: true, mode: 0o700 });
  writeFileSync(pathOf(context, id, kind), content, { mode: 0o600 });
}
export function readFile(context: Context, id: string, kind: FileKind): Buffer {
  const path = pathOf(context, id, kind);
  if (!existsSync(path)) throw notFound("O arquivo deste documento não existe mais.");
  return readFileSync(path);
}
export const hasFile = (context: Context, id: string, kind: FileKind): boolean => existsSync(pathOf(context, id, kind));

/** Of a CPF only the middle: enough to recognise one's own. */
export const masked = (cpf = ""): string => {
  const digits = onlyNumber(cpf);
  return digits.length === 11 ? `***.${digits.slice(3, 6)}.${digits.slice(6, 9)}-**` : digits ? "***" : "";
};
export const shownSigner = ({ name, role, signedAt, cpf }: SignerJson): SignerViewJson => ({
  name,
  role,
  signedAt,
  cpf: masked(cpf),
});

export function cancelEnvelopesOf(context: Context, recordId: string, reason: string): void {
  for (const envelope of envelopes(context).list({ match: { recordId } }))
    if (isOpen(envelope))
      envelopes(context).update(envelope.id!, { ...envelope, status: "ENVELOPE_STATUS_CANCELED", reason });
}
