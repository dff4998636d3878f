/*
 * Gives the sequence's prefix its caption, with the keys checked against the record's type.
 */
import type { SequencialJson } from "#schema/sequencial/sequencial_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const sequencialFields = {
  [OF]: "sequencial.Sequencial",
  prefix: { caption: "Prefixo" },
} satisfies Fields<SequencialJson>;
