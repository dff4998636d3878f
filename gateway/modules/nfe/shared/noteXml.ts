/** XML of a note, and names of its files. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { fileLabel, noteKind } from "../../../../src/modules/nfe/shared/noteKinds.ts";
import { nomeArquivoPorChave } from "../../../../src/modules/reports/shared/fileNames.ts";
import type { Context } from "../../../core/context.ts";
import { readXmlFile } from "./xmlFiles.ts";

/**
 * If the key yields no name, label and number form one; a missing number, or 0, gives the ending
 * "-rascunho".
 */
export const danfeName = ({ chave, tipo, numero }: NfeJson): string =>
  nomeArquivoPorChave(chave, fileLabel(tipo)) || `${fileLabel(tipo)}-${numero || "rascunho"}`;

/**
 * The note's kind alone chooses between "received" and "authorised", so a cancelled outgoing note
 * is still read as "authorised".
 */
export const xmlOf = ({ store, orgId }: Context, { chave = "", tipo }: NfeJson): string =>
  readXmlFile(store, orgId, noteKind(tipo).isIncoming ? "received" : "authorised", chave);
