import { CidadeSchema, type CidadeJson } from "#schema/endereco/cidade/cidade_pb.js";
import type { Context } from "../../../core/context.ts";
import { fold } from "../../../core/filter.ts";

const plain = (text = "") => fold(text).replace(/[^a-z0-9]/g, "");

/** Finds a city by name, regardless of case and accents. Fiscal notes need its code. */
export function cityCalled(context: Context, name = "", uf = ""): CidadeJson | undefined {
  if (!plain(name) || !uf) return undefined;
  const cities = context.records(CidadeSchema, "");
  return (
    cities.first({ match: { nome: name.trim(), uf } }) ??
    cities.list({ match: { uf } }).find(({ nome }) => plain(nome) === plain(name))
  );
}
