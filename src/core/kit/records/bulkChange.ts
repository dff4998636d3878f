/** Texts of dialogs that change many records. */
import { countText } from "@/core/format/numbers";

/** The word for one record and for several, such as "produto" and "produtos". */
export interface Noun {
  one: string;
  many: string;
}

/** A listed record. */
export interface Listed {
  id: string;
  codigo: string;
  nome: string;
}
export type Given = { id?: string | null; codigo?: string | null; nome?: string | null } | null | undefined;

/** Adds rows to a list, without duplicates. */
export function withNew<Row extends { id: string }>(known: readonly Row[], rows: readonly Row[]) {
  const ids = new Set(known.map(({ id }) => id));
  const added = rows.filter(({ id }) => !ids.has(id) && ids.add(id));
  return {
    list: [...known, ...added],
    adicionados: added.length,
    ignorados: rows.length - added.length,
    totalRecebido: rows.length,
  };
}

/** Records as rows; those without an id are left out. */
export const toListed = (records: readonly Given[]): Listed[] =>
  records.flatMap((record) =>
    record?.id ? [{ id: record.id, codigo: record.codigo ?? "", nome: record.nome || record.id }] : [],
  );

export const bulkTitle = ({ many }: Noun): string => `Alteração conjunta de ${many}`;

/** Message after records were added; empty if there is nothing to say. */
export function additionNotice(noun: Noun, { adicionados, ignorados }: { adicionados: number; ignorados: number }) {
  const parts = [
    adicionados && countText(adicionados, `${noun.one} adicionado`, `${noun.many} adicionados`),
    ignorados && countText(ignorados, "ignorado por já estar na lista", "ignorados por já estarem na lista"),
  ].filter(Boolean);
  if (!parts.length) return undefined;
  return {
    title: bulkTitle(noun),
    type: adicionados ? ("success" as const) : ("warning" as const),
    message: parts.join(". "),
  };
}
