/** Shirts, which get sizes one day. On paper each size is a product of its own. */
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { perTown, type Town } from "./town.ts";

export const SHIRT = "camiseta";
export const sizes = ["P", "M", "G"] as const;
export type Size = (typeof sizes)[number];
export const shirt = (size: Size): string => `${SHIRT} ${size}`;

/** The product, once there is one. */
export const shirts = perTown((): { id?: string } => ({}));

export async function readShirt(town: Town): Promise<ProdutoJson> {
  const answer = await town.call<{ produto: ProdutoJson }>("Ana", "GET", `/produtos/${shirts(town).id}`);
  return answer.produto;
}
export const sizeOf = ({ variations = {} }: ProdutoJson, size: Size) =>
  Object.values(variations).find(({ attributes }) => attributes!.Tamanho === size)!;
