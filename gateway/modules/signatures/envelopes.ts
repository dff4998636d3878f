/** Envelopes: a document as sent, with its signers. The files never change. */
import { randomInt } from "node:crypto";
import { EnvelopeSchema, type SignerJson, type SignerViewJson } from "#schema/esign/esign_pb.js";
import type { Context } from "../../core/context.ts";
import { masked } from "./masked.ts";
import { current, isOpen } from "./shared/signing.ts";

export { current, isOpen };

export const envelopes = (context: Context) => context.records(EnvelopeSchema);

/** Characters of codes that people type, without similar ones. */
const LETTERS = "ABCDEFGHJKLMNPQRSTUVWXYZ23456789";
export const makeCode = (): string =>
  Array.from(
    { length: 12 },
    (_, index) => (index && index % 4 === 0 ? "-" : "") + LETTERS[randomInt(LETTERS.length)],
  ).join("");

export const shownSigner = ({ name, role, signedAt, cpf }: SignerJson): SignerViewJson => ({
  name,
  role,
  signedAt,
  cpf: masked(cpf),
});

/** Cancels open envelopes of a record; answers whether there were any. */
export function cancelEnvelopesOf(context: Context, recordId: string, reason: string): boolean {
  const open = envelopes(context).list({ match: { recordId } }).filter(isOpen);
  for (const envelope of open)
    envelopes(context).update(envelope.id!, { ...envelope, status: "ENVELOPE_STATUS_CANCELED", reason });
  return open.length > 0;
}
