/** What the company has bought, for steps and sentences. */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import { openTitles } from "./sales.ts";
import { perTown, type ProductId, type Town } from "./town.ts";

export interface Purchase {
  id: string;
  /** Of the supplier's note. */
  key: string;
  item: string;
  product: ProductId;
  boxes: number;
  /** Pieces in a box, and what a box costs. */
  each: number;
  price: number;
  /** What the supplier adds for bringing all of it. */
  freight: number;
  /** Boxes that went back. */
  back: number;
  isUndone?: boolean;
  /** When its note was accepted first. */
  since: string;
}
export const purchases = perTown((): Purchase[] => []);
export const paidFor = ({ boxes, price, freight }: Purchase): number => boxes * price + freight;
/** The cost of one piece from which prices of a product are worked out, in cents. */
export const costForPrice = perTown(() => new Map<ProductId, number>());

/** Bills of the supplier that are open, the earliest due first. */
export const billsOf = async (town: Town): Promise<ContasJson[]> =>
  (await openTitles(town, { tipo: "pag", origem: "NFE_ENTRADA" })).toSorted((a, b) =>
    a.vencimento!.localeCompare(b.vencimento!),
  );

/** What he owes for goods that went back after they were paid. */
export const creditsOf = (town: Town): Promise<ContasJson[]> =>
  openTitles(town, { tipo: "rec", origem: "DEVOLUCAO_COMPRA" });
