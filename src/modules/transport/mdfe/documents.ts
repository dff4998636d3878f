/** The documents unloaded at one place. */
import type { CteJson, DescarregamentoJson, UnidadeTransporteJson } from "#schema/mdfe/mdfe_pb.js";
import { cleanKey } from "@/modules/nfe/shared/accessKey";

export type DocumentKind = "NF-e" | "CT-e";
export interface LinkedDocument {
  tipo: DocumentKind;
  chave: string;
}

export const documentsAt = (place: DescarregamentoJson): LinkedDocument[] => [
  ...(place.nfes ?? []).map(({ chave = "" }) => ({ tipo: "NF-e" as const, chave })),
  ...(place.ctes ?? []).map(({ chave = "" }) => ({ tipo: "CT-e" as const, chave })),
];

/** The document itself, with what its goods travel in. */
export const documentOf = (place: DescarregamentoJson, { tipo, chave }: LinkedDocument): CteJson | undefined =>
  (tipo === "NF-e" ? place.nfes : place.ctes)?.find((document) => document.chave === chave);

export const setUnits = (document: CteJson, units: UnidadeTransporteJson[]): void =>
  void (document.unidadesTransporte = units);

/** In groups of four, as it stands on paper. */
export const keyText = (chave: string): string => chave.replace(/(.{4})(?=.)/g, "$1 ");

/** What the key itself says; nothing for a key that is not whole yet. */
export const kindOfKey = (text: string): DocumentKind | undefined => {
  const key = cleanKey(text);
  return key.length === 44 ? ({ "55": "NF-e", "57": "CT-e", "67": "CT-e" } as const)[key.slice(20, 22)] : undefined;
};

/** Bare, so that the same key is known whichever way it was typed. False: it stands there already. */
export function linkDocument(place: DescarregamentoJson, tipo: DocumentKind, typed: string): boolean {
  const chave = cleanKey(typed) || typed.trim();
  if (documentsAt(place).some((document) => document.chave === chave)) return false;
  const document: CteJson = { id: null as unknown as string, chave, unidadesTransporte: [] };
  if (tipo === "NF-e") place.nfes = [...(place.nfes ?? []), document];
  else place.ctes = [...(place.ctes ?? []), document];
  return true;
}

export function unlinkDocument(place: DescarregamentoJson, { tipo, chave }: LinkedDocument): void {
  if (tipo === "NF-e") place.nfes = place.nfes?.filter((document) => document.chave !== chave);
  else place.ctes = place.ctes?.filter((document) => document.chave !== chave);
}
