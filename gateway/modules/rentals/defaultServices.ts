/** Services for a rental's car, extras and charges in documents and fiscal notes. */
import { ServicoSchema, type ServicoJson } from "#schema/servico/servico_pb.js";
import { chargeTypeOptions } from "../../../src/modules/rentals/shared/charges.ts";
import type { Context } from "../../core/context.ts";

export const RENTAL = "LOCACAO";
export const EXTRA = "LOCACAO-ADICIONAL";
export const chargeCode = (type: string): string => `LOCACAO-${type.replaceAll("_", "-")}`;

const defaults: readonly [code: string, name: string][] = [
  [RENTAL, "Locação de veículo"],
  [EXTRA, "Adicional de locação"],
  ...chargeTypeOptions.map(({ value, text }): [string, string] => [
    chargeCode(value),
    value === "OTHER" ? "Outras cobranças da locação" : `Locação: ${text.toLowerCase()}`,
  ]),
];

const find = (context: Context, codigo: string) => context.records(ServicoSchema).first({ match: { codigo } });

/** Creates a service without a price, which each rental sets itself. */
const make = (context: Context, codigo: string, nome: string): ServicoJson =>
  context
    .records(ServicoSchema)
    .create({ codigo, nome, un: "UN", situacao: "ATIVO", createdAt: new Date().toISOString() });

export function ensureDefaults(context: Context): { created: string[]; existing: string[] } {
  const [created, existing]: [string[], string[]] = [[], []];
  for (const [code, name] of defaults) {
    if (find(context, code)) existing.push(code);
    else created.push(make(context, code, name).codigo!);
  }
  return { created, existing };
}

export function defaultService(context: Context, code: string): ServicoJson {
  return find(context, code) ?? make(context, code, defaults.find(([known]) => known === code)![1]);
}
