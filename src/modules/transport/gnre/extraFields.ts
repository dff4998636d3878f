/** The fields that a state asks for beyond the layout. */
import type { CampoExtraJson, ConfigUfCampoAdicionalJson, ConfigUfJson, GnreJson } from "#schema/gnre/gnre_pb.js";

export const valueOf = (fields: readonly CampoExtraJson[] | undefined, codigo?: string): string =>
  fields?.find((field) => field.codigo === codigo)?.valor ?? "";

export function withValue(fields: readonly CampoExtraJson[] = [], codigo: string, valor: string): CampoExtraJson[] {
  const others = fields.filter((field) => field.codigo !== codigo);
  return valor ? [...others, { codigo, valor }] : others;
}

/** Most states ask for the key of the note, which the guide knows. */
export function fillKnown(guide: GnreJson, { camposAdicionais = [] }: ConfigUfJson): void {
  for (const { codigo = "", titulo = "" } of camposAdicionais) {
    if (!guide.nfeChave || !/chave/i.test(titulo)) continue;
    for (const item of guide.itens ?? [])
      if (!valueOf(item.camposExtras, codigo)) item.camposExtras = withValue(item.camposExtras, codigo, guide.nfeChave);
  }
}

export const missingFields = (guide: GnreJson, { camposAdicionais = [] }: ConfigUfJson): ConfigUfCampoAdicionalJson[] =>
  camposAdicionais.filter(
    ({ codigo, obrigatorio }) => obrigatorio && guide.itens?.some((item) => !valueOf(item.camposExtras, codigo)),
  );

/** A link that came from outside: only addresses of the web become one. */
export const webLink = (text = ""): string => (/^https?:\/\//i.test(text) ? text : "");
