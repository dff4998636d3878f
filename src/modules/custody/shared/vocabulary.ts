/*
 * Gives a custody status the label and badge colour under which it is shown.
 */
import type { CustodiaStatusJson } from "#schema/custodia/custodia_pb.js";

/** Colours of badges, as the gateway can read them too. */
type Kind = "default" | "primary" | "info" | "success" | "warning" | "danger";

/**
 * Partial, since a status may have no entry: a lookup can yield undefined, which the caller has to
 * handle.
 */
export const situacaoCustodia: Partial<Record<CustodiaStatusJson, { text: string; kind: Kind }>> = {
  CUSTODIA_STATUS_ATIVA: { text: "Com o cliente", kind: "info" },
  CUSTODIA_STATUS_DEVOLVIDA: { text: "Devolvida", kind: "success" },
  CUSTODIA_STATUS_PERDIDA: { text: "Perdida", kind: "danger" },
  CUSTODIA_STATUS_DANIFICADA: { text: "Danificada", kind: "danger" },
  CUSTODIA_STATUS_SUBSTITUIDA: { text: "Substituída", kind: "default" },
};
