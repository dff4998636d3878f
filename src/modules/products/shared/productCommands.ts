import type { Permission } from "#schema/permissions.ts";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { commandsFor } from "@/core/commands";
import type { ProdutoService } from "./ProdutoService";

/** What the commands of the products' screen are about. */
export interface ProductSubject {
  /** The open product, or the only one selected in the list. */
  product?: ProdutoJson;
  /** The open one, or all that are selected. */
  produtos: ProdutoJson[];
  /** Several are selected in the list. */
  isSelection: boolean;
  /** The form is there, not the list. */
  inDetail: boolean;
  service: ProdutoService;
  may: (permission: Permission) => boolean;
  /** The product with all that lists leave out. */
  whole: () => Promise<ProdutoJson>;
}

export const productCommands = commandsFor<ProductSubject>();

/** Of several products nobody can see one's stock. */
export const isOff = ({ isSelection }: ProductSubject): boolean => isSelection;
export const mayMove = ({ product, may }: ProductSubject): boolean =>
  may("estoque.produto.movimentoestoque") && Boolean(product?.id);

/** For windows of one product. */
export const itsProduct = async ({ whole, service }: ProductSubject) => ({ product: await whole(), service });
