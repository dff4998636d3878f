/*
 * Captions the description of a privacy request; `satisfies` checks the object without widening
 * its type.
 */
import type { NotifyPrivacyRequestJson } from "#schema/privacy/privacy_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

export const privacyRequestFields = {
  [OF]: "privacy.NotifyPrivacyRequest",
  description: { caption: "Detalhes" },
} satisfies Fields<NotifyPrivacyRequestJson>;
