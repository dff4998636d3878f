/** When a change of the header writes CFOP and taxes of all items anew: the editor asks before, and the gateway does it. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";

/** Whether a final consumer took the goods along from the counter or the pump: that is a sale within the state, wherever he lives. */
export const isTakenAlong = ({ tipo, reimpressao, presenca, localEntrega, pessoa, transpModFrete }: NfeJson): boolean =>
  tipo === "nfce" ||
  // The full note of a sale that a consumer note has taxed already.
  Boolean(reimpressao) ||
  (presenca === "1" && !localEntrega && !pessoa?.revenda && (!transpModFrete || transpModFrete === "sem"));

/** The state to which the goods go; empty: the company's own. */
export const destinationOf = (note: NfeJson): string =>
  isTakenAlong(note) ? "" : note.localEntrega?.uf || note.pessoa?.endUf || "";

/** Whether the goods go to another state than the one they leave from. */
export function isInterstate(note: NfeJson, ownUf = ""): boolean {
  const to = destinationOf(note);
  return Boolean(to) && to !== (note.localRetirada?.uf || ownUf);
}

export function redoesItems(note: NfeJson, before: NfeJson, ownUf = ""): boolean {
  const isOtherKind = (["finalidadeEmissao", "tipoNotaDebito", "tipoNotaCredito"] as const).some(
    (name) => (note[name] ?? "") !== (before[name] ?? ""),
  );
  if (isOtherKind) return true;
  if ((note.finalidadeEmissao || "nor") !== "nor") return false;
  return (
    Boolean(note.pessoa?.revenda) !== Boolean(before.pessoa?.revenda) ||
    isInterstate(note, ownUf) !== isInterstate(before, ownUf)
  );
}
