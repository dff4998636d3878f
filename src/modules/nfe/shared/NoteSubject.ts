import type { Permission } from "#schema/permissions.ts";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { TipoDocumento } from "./noteKinds";

/** What the commands of the notes' screens are about. */
export interface NoteSubject {
  tipo: TipoDocumento;
  /** The open note, or those selected in the list. */
  notas: NfeJson[];
  /** The form is open, not the list. */
  inDetail: boolean;
  can: (permission: Permission) => boolean;
}
