import type { CustodiaJson } from "#schema/custodia/custodia_pb.js";
import { OF, type Fields } from "../../../core/fields/fields.ts";

export const custodiaFields = {
  [OF]: "custodia.Custodia",
  serialNumber: { caption: "Número de série" },
  obs: { caption: "Observações" },
} satisfies Fields<CustodiaJson>;
