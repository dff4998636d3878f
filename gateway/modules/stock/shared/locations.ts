/** The places in which a company keeps its goods. */
import { EstoqueSchema, type EstoqueJson } from "#schema/estoque/estoque_pb.js";
import { STANDARD, usualLocation } from "../../../../src/modules/stock/shared/locations.ts";
import type { Context } from "../../../core/context.ts";

type RenameFollower = (context: Context, before: string, after: string) => void;
const renameFollowers: RenameFollower[] = [];
/** Registers a function that updates copies of a location's name. */
export const followLocationNames = (follower: RenameFollower): void => void renameFollowers.push(follower);
export const tellNewName: RenameFollower = (context, before, after) => {
  for (const follow of before === after ? [] : renameFollowers) follow(context, before, after);
};

export const isActive = ({ situacao }: EstoqueJson): boolean => situacao !== "ESTOQUE_SITUACAO_INATIVO";

/** The location for goods of earlier documents; if it was deleted, the default one. */
export const standingLocation = (context: Context, id = ""): EstoqueJson =>
  stockLocation(context, context.records(EstoqueSchema).find(id)?.id);

/** Finds a location by id; without one the default, which is created with the first movement. */
export function stockLocation(context: Context, id = ""): EstoqueJson {
  const records = context.records(EstoqueSchema);
  if (id) return records.get(id);
  // Without a query, since each line of a sale asks for it.
  const known = context.store.live(EstoqueSchema.typeName, context.orgId) as EstoqueJson[];
  return (
    usualLocation(known.filter(isActive)) ??
    records.create({ nome: STANDARD, descricao: "Local usado quando nenhum outro é escolhido" })
  );
}
