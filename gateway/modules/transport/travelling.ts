/** Finds documents that must not be on the road (cancelled, not authorised …), since the driver would be fined. */
import { CteSchema } from "#schema/cte/cte_pb.js";
import { NfeSchema } from "#schema/nfe/nfe_pb.js";
import { parseChaveAcesso } from "../../../src/modules/nfe/shared/accessKey.ts";
import { noteKinds } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { STATE } from "../../../src/modules/transport/shared/ladingCodes.ts";
import type { Context } from "../../core/context.ts";
import { isNoteBeingCancelled } from "../nfe/shared/cancellation.ts";
import { issuerOf } from "../nfe/shared/issuer.ts";
import { withSuccessors } from "./ladings.ts";

/** Series and number of an own document. They identify it, since its key changes if it is sent again in another month. */
function numberIn(context: Context, chave: string, kind: "nfe" | "cte") {
  const { cpfCnpj, modelo, serie, numero } = parseChaveAcesso(chave) ?? {};
  const isOwn = modelo === noteKinds[kind].model && cpfCnpj === issuerOf(context).cnpj;
  return isOwn ? { serie: Number(serie), numero: Number(numero) } : undefined;
}

interface Standing {
  isCancelled: boolean;
  isLeaving: boolean;
  isOpen: boolean;
  isRenamed: boolean;
  /** Number of the document that was issued in its place. */
  successor?: number;
}

/** `ending`: the gender ending of the participle, "a" or "o". */
function faultOf(
  name: string,
  ending: "a" | "o",
  place: string,
  { isCancelled, isLeaving, isOpen, isRenamed, successor }: Standing,
) {
  const remedy = `Tire o documento do ${place}`;
  if (isCancelled) return `${name} foi cancelad${ending} e não pode viajar. ${remedy}`;
  if (isLeaving) return `${name} está sendo cancelad${ending} e não pode viajar. ${remedy}`;
  if (isOpen)
    return `${name} ainda não foi autorizad${ending} e não pode viajar. Espere a autorização, ou tire o documento do ${place}`;
  if (isRenamed) return `${name} tem outra chave desde que foi transmitid${ending} de novo. Troque a chave no ${place}`;
  if (successor) return `${name} foi substituíd${ending} pelo ${successor}. Troque o documento no ${place}`;
  return "";
}

/** What is wrong with the notes of these keys. `place` names the document that lists them, such as "manifesto". */
export const unfitNotes = (context: Context, keys: readonly string[], place: string): string[] =>
  keys.flatMap((chave) => {
    const notes = context.records(NfeSchema);
    const number = numberIn(context, chave, "nfe");
    const note = notes.first({ match: { chave } }) ?? (number && notes.first({ match: { tipo: "nfe", ...number } }));
    if (!note) return [];
    const { id, numero, tipo, situacao = "" } = note;
    return (
      faultOf(`A NF-e ${numero}`, "a", place, {
        isCancelled: situacao === "CANCELADA",
        isLeaving: isNoteBeingCancelled(context, id),
        isOpen: tipo === "nfe" && Boolean(situacao) && situacao !== "AUTORIZADA",
        isRenamed: note.chave !== chave,
      }) || []
    );
  });

/** What is wrong with the bills of lading of these keys. */
export const unfitLadings = (
  context: Context,
  keys: readonly string[],
  place: string,
  isLeaving: (id?: string) => boolean,
): string[] =>
  keys.flatMap((chave) => {
    const ladings = context.records(CteSchema);
    const number = numberIn(context, chave, "cte");
    const lading = ladings.first({ match: { chave } }) ?? (number && ladings.first({ match: number }));
    if (!lading) return [];
    const { id, numero, situacao } = lading;
    return (
      faultOf(`O CT-e ${numero}`, "o", place, {
        isCancelled: situacao === STATE.cancelled,
        isLeaving: isLeaving(id),
        isOpen: situacao !== STATE.authorised,
        isRenamed: lading.chave !== chave,
        successor: withSuccessors(context, [lading])[0]!.substituidoPor,
      }) || []
    );
  });
