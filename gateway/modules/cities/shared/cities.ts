import { CidadeSchema, type CidadeJson } from "#schema/endereco/cidade/cidade_pb.js";
import type { Context } from "../../../core/context.ts";
import { unpunctuated } from "../../../core/filter.ts";

/** Finds a city by name, regardless of case and accents. Fiscal notes need its code. */
export function cityCalled(context: Context, name = "", uf = ""): CidadeJson | undefined {
  if (!unpunctuated(name) || !uf) return undefined;
  const cities = context.records(CidadeSchema, "");
  return (
    cities.first({ match: { nome: name.trim(), uf } }) ??
    cities.list({ match: { uf } }).find(({ nome }) => unpunctuated(nome) === unpunctuated(name))
  );
}
