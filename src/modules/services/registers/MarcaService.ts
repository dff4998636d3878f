/*
 * Binds the brand calls to the register of names, with "Marca" in its failure texts.
 */
import { MarcaService as calls } from "#schema/marca/marca_calls.js";
import type { MarcaJson } from "#schema/marca/marca_pb.js";
import { NameService } from "./NameService";

export class MarcaService extends NameService<MarcaJson> {
  constructor() {
    super(calls, "marca", "Marca");
  }
}
