/*
 * Binds the object type calls to the register of names, under the key "tipoObjeto" and its own
 * word.
 */
import { TipoObjetoService as calls } from "#schema/tipoObjeto/tipoObjeto_calls.js";
import type { TipoObjetoJson } from "#schema/tipoObjeto/tipoObjeto_pb.js";
import { NameService } from "./NameService";

export class TipoObjetoService extends NameService<TipoObjetoJson> {
  constructor() {
    super(calls, "tipoObjeto", "TipoObjeto");
  }
}
