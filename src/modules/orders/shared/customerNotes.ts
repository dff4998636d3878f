import type { PedidoJson } from "#schema/pedido/pedido_pb.js";

const OF_DEAL = "Gerado a partir da oportunidade: ";

/** With this sentence a document begins that was made from a deal. */
export const noteOfDeal = (title = ""): string => (title ? OF_DEAL + title : "");

/** A document's notes as its customer reads them: from which deal it came is the staff's business. */
export const customerNotes = ({ obs = "" }: PedidoJson): string =>
  obs
    .split("\n")
    .filter((line) => !line.startsWith(OF_DEAL))
    .join("\n")
    .trim();
