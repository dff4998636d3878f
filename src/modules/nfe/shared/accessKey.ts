/** What the 44 characters of a fiscal document's access key tell. */
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { hasKeyForm } from "../../../core/brazil/accessKey.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../core/format/text.ts";
import { kindOfModel, noteKinds } from "./noteKinds.ts";

interface ChaveAcesso {
  /** IBGE code of the issuer's state. */
  uf: string;
  /** "05/2024". */
  competencia: string;
  cpfCnpj: string;
  modelo: string;
  modeloNome: string;
  serie: string;
  numero: string;
}

/** Names of models that this system has no records for. */
const models: Record<string, string> = {
  "04": "NF Produtor",
  "59": "CF-e",
  "67": "CT-e OS",
};

/** The key without blanks, punctuation and the "NFe" before it in XML; letters stay where a CNPJ may have them. */
export function cleanKey(text: string | null | undefined): string {
  const clean = (text ?? "").toUpperCase().replace(/[^0-9A-Z]/g, "");
  const key = clean.replace(/^[A-Z]+(?=\d)/, "");
  return hasKeyForm(key) ? key : onlyNumber(clean);
}

export function parseChaveAcesso(text: string | null | undefined): ChaveAcesso | null {
  const key = cleanKey(text);
  if (key.length !== 44) return null;
  const modelo = key.slice(20, 22);
  const kind = kindOfModel(modelo);
  return {
    uf: key.slice(0, 2),
    competencia: `${key.slice(4, 6)}/20${key.slice(2, 4)}`,
    cpfCnpj: key.slice(6, 20),
    modelo,
    modeloNome: (kind ? noteKinds[kind].nome : models[modelo]) ?? `Modelo ${modelo}`,
    serie: String(Number(key.slice(22, 25))),
    numero: String(Number(key.slice(25, 34))),
  };
}

/** The path segment of the family that the key belongs to; nothing for keys of other documents. */
export function tipoDocumentoPorChave(
  key: string | null | undefined,
  ownCnpj: string | null | undefined,
): "nfe" | "nfce" | "nfe-entrada" | null {
  const parts = parseChaveAcesso(key);
  if (parts?.modelo === noteKinds.nfce.model) return "nfce";
  if (parts?.modelo !== noteKinds.nfe.model) return null;
  return parts.cpfCnpj === onlyCpfCnpj(ownCnpj ?? "") ? "nfe" : "nfe-entrada";
}

/** Keys of the notes that this one names. */
export const keysNamed = ({ referencias = [] }: NfeJson): string[] => referencias.flatMap(({ chave }) => chave || []);
