import type { Permission } from "#schema/permissions.ts";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import type { ProdutoService } from "./ProdutoService";

/** What the commands of the products' screen are about. */
export interface ProductSubject {
  /** The open product, or the only one selected in the list. */
  product?: ProdutoJson;
  /** The open one, or all that are selected. */
  produtos: ProdutoJson[];
  /** Several are selected in the list. */
  isSelection: boolean;
  /** The form is open, not the list. */
  inDetail: boolean;
  service: ProdutoService;
  may: (permission: Permission) => boolean;
  /** One product is chosen, and the user may see and move its stock. */
  mayMove: boolean;
  /** The product with all that lists leave out. */
  whole: () => Promise<ProdutoJson>;
}
