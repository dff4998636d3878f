/** When a change of the header writes CFOP and taxes of all items anew: the editor asks before, and the gateway does it. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";

/** The state to which the goods go. */
export const destinationOf = ({ localEntrega, pessoa }: NfeJson): string => localEntrega?.uf || pessoa?.endUf || "";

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
