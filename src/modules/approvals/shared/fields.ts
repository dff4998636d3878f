import type { DecideRequestJson } from "#schema/approval/approval_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

export const decideFields = {
  [OF]: "approval.DecideRequest",
  note: { caption: "Observação" },
} satisfies Fields<DecideRequestJson>;
