/** Tells whether a record is being signed, and must not change. */
import { EnvelopeSchema, type EnvelopeJson } from "#schema/esign/esign_pb.js";
import type { Context } from "../../../core/context.ts";

export const isOpen = ({ status }: EnvelopeJson): boolean =>
  status === "ENVELOPE_STATUS_SENT" || status === "ENVELOPE_STATUS_PARTIAL";

/** The envelope with its current state: it may have expired since it was stored. */
export const current = (envelope: EnvelopeJson): EnvelopeJson =>
  isOpen(envelope) && envelope.expiresAt && envelope.expiresAt < new Date().toISOString()
    ? { ...envelope, status: "ENVELOPE_STATUS_EXPIRED" }
    : envelope;

/** Whether the record is being signed, for records without a link to their envelope. */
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
