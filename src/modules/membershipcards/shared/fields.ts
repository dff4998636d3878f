import type { SetFileApprovalRequestJson } from "#schema/pedido/service_pb.js";
import { type Fields, OF } from "../../../core/fields/fields.ts";

export const photoVerdictFields = {
  [OF]: "pedido.SetFileApprovalRequest",
  note: { caption: "Por que a foto foi recusada" },
} satisfies Fields<SetFileApprovalRequestJson>;
