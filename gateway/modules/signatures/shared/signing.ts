/** Whether a record waits for signatures: what people are signing must not change under their hands. */
import { EnvelopeSchema, type EnvelopeJson } from "#schema/esign/esign_pb.js";
import type { Context } from "../../../core/context.ts";

export const isOpen = ({ status }: EnvelopeJson): boolean =>
  status === "ENVELOPE_STATUS_SENT" || status === "ENVELOPE_STATUS_PARTIAL";

/** The envelope as it is now: its days may have passed since it was stored. */
export const current = (envelope: EnvelopeJson): EnvelopeJson =>
  isOpen(envelope) && envelope.expiresAt && envelope.expiresAt < new Date().toISOString()
    ? { ...envelope, status: "ENVELOPE_STATUS_EXPIRED" }
    : envelope;

/** The same, for records that do not name their envelope. */
export const isBeingSigned = (context: Context, recordId = ""): boolean =>
  Boolean(recordId) &&
  context
    .records(EnvelopeSchema)
    .list({ match: { recordId } })
    .some((envelope) => isOpen(current(envelope)));

export const isInSigning = (context: Context, envelopeId = ""): boolean => {
  const envelope = envelopeId ? context.records(EnvelopeSchema).find(envelopeId) : undefined;
  return Boolean(envelope) && isOpen(current(envelope!));
};
