/** Envelopes: one document as it was sent, with who has signed it. Its files never change. */
import { createHash, randomInt } from "node:crypto";
import { EnvelopeSchema, type SignerJson, type SignerViewJson } from "#schema/esign/esign_pb.js";
import { onlyNumber } from "../../../src/core/format/text.ts";
import type { Context } from "../../core/context.ts";
import { notFound } from "../../core/errors.ts";
import type { Store } from "../../core/store.ts";
import { followRecords } from "../../core/records.ts";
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
const FOLDER = "esign";
const pathOf = (id: string, kind: FileKind) => `${FOLDER}/${id}.${kind}`;

export const keepFile = ({ store }: Context, id: string, kind: FileKind, content: Uint8Array): void =>
  store.files.write(pathOf(id, kind), content);

export function readFile({ store }: Context, id: string, kind: FileKind): Buffer {
  const content = store.files.read(pathOf(id, kind));
  if (!content?.length) throw notFound("O arquivo deste documento não existe mais.");
  return content;
}
export const hasFile = ({ store }: Context, id: string, kind: FileKind): boolean =>
  store.files.size(pathOf(id, kind)) > 0;

function dropFiles(store: Store, ids: readonly string[]): void {
  for (const name of store.files.namesIn(FOLDER))
    if (ids.some((id) => name.startsWith(`${FOLDER}/${id}`))) store.files.remove(name);
}

// The files of an envelope end with it.
followRecords((store, { typeName }, { id, action }) => {
  if (typeName === EnvelopeSchema.typeName && action === "REMOVE") dropFiles(store, [id]);
});

export const dropEnvelopes = (context: Context, orgId: string): void =>
  dropFiles(
    context.store,
    context
      .records(EnvelopeSchema, orgId)
      .listWithHidden()
      .map(({ id = "" }) => id),
  );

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
