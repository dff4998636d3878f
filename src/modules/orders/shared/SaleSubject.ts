import type { Permission } from "#schema/permissions.ts";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { SaleNote } from "@/modules/nfe/shared/noteKinds";
import type { DocumentType } from "./documentTypes";
import type { PedidoService } from "./PedidoService";

/** What the commands of the screens of sales documents are about. */
export interface SaleSubject {
  /** The one in the form. */
  order: PedidoJson;
  /** The one in the form, or all that are chosen in the list. */
  orders: PedidoJson[];
  /** The form is open, not the list. */
  inDetail: boolean;
  type: DocumentType;
  service: PedidoService;
  /** What the user may do with documents of this kind: "altera". */
  may: (action: string) => boolean;
  hasPermission: (permission: Permission) => boolean;
  mayOnNotes: (action: "cria" | "consulta") => boolean;
  /** The document can become a fiscal note now. */
  canHaveNote: boolean;
  printNote: (kind: SaleNote) => unknown;
  /** Reads the list or the open document anew. */
  reload: () => unknown;
  /** Reads anew like `reload`, but keeps what is being typed into the document. */
  renew: () => unknown;
}
