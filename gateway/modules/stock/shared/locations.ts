/** The places in which a company keeps its goods. */
import { EstoqueSchema, type EstoqueJson } from "#schema/estoque/estoque_pb.js";
import type { Context } from "../../../core/context.ts";

type RenameFollower = (context: Context, before: string, after: string) => void;
const renameFollowers: RenameFollower[] = [];
/** For records that name a location: they take its new name along. */
export const followLocationNames = (follower: RenameFollower): void => void renameFollowers.push(follower);
export const tellNewName: RenameFollower = (context, before, after) => {
  for (const follow of before === after ? [] : renameFollowers) follow(context, before, after);
};

/** Name of the location that counts where a document names none. */
const STANDARD = "PADRAO";

/** Documents and production rely on its name. */
export const isStandard = ({ nome = "" }: EstoqueJson): boolean => nome.toUpperCase() === STANDARD;

export const isActive = ({ situacao }: EstoqueJson): boolean => situacao !== "ESTOQUE_SITUACAO_INATIVO";

/** Where documents of before want their goods. A location is empty when it is deleted, and what is sold or comes back later needs a place. */
export const standingLocation = (context: Context, id = ""): EstoqueJson =>
  stockLocation(context, context.records(EstoqueSchema).find(id)?.id);

/** The location with this id; without one the company's standard, which comes into being with its first movement. */
export function stockLocation(context: Context, id = ""): EstoqueJson {
  const records = context.records(EstoqueSchema);
  if (id) return records.get(id);
  const locations = records.list().filter(isActive);
  const standard = locations.find(isStandard);
  return (
    standard ??
    locations[0] ??
    records.create({ nome: STANDARD, descricao: "Local usado quando nenhum outro é escolhido" })
  );
}
